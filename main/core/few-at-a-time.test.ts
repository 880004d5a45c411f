import { expect, it } from 'vitest';
import { runFor } from './caller';
import { fewAtATime } from './few-at-a-time';

it('keeps places free for the user, however much a page wants', async () => {
  const run = fewAtATime(2);
  const begun: string[] = [];
  let finish = () => {};
  const work = (name: string) => () => {
    begun.push(name);
    return new Promise<void>((resolve) => {
      finish = resolve;
    });
  };
  const ofPage = ['a', 'b', 'c'].map((name) => runFor({ kind: 'client' }, () => run(work(name))));
  const endPage = finish;
  const own = run(work('own'));
  expect(begun).toEqual(['a', 'own']);
  finish();
  await own;
  expect(begun).toEqual(['a', 'own']);
  endPage();
  await ofPage[0];
  await expect.poll(() => begun).toEqual(['a', 'own', 'b']);
  finish();
  await ofPage[1];
  await expect.poll(() => begun).toEqual(['a', 'own', 'b', 'c']);
});
