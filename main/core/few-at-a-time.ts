import { currentCaller } from './caller';

type Run = <T>(work: () => Promise<T>) => Promise<T>;

/**
 * Gives a function that runs work, but never more than `most` at a time. Others wait in their order. The local API, which
 * can be any web page, gets half of the places.
 */
export function fewAtATime(most: number): Run {
  const [run, runForClient] = [inTurn(most), inTurn(Math.ceil(most / 2))];
  return (work) => (currentCaller().kind === 'client' ? runForClient(() => run(work)) : run(work));
}

function inTurn(most: number): Run {
  const waiting: (() => void)[] = [];
  let running = 0;
  return async (work) => {
    if (running === most) await new Promise<void>((begin) => waiting.push(begin));
    else running += 1;
    try {
      return await work();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else running -= 1;
    }
  };
}
