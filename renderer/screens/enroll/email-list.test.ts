import { expect, it } from 'vitest';
import { isEmailList } from './email-list';

it.each([
  { name: 'nothing', text: '', isList: true },
  { name: 'an address', text: "o'neil-b+x.y@mail-1.example.com", isList: true },
  { name: 'addresses on lines of their own', text: 'a@b.cd\r\ne@f.gh\ni@j.kl\r\n', isList: true },
  { name: 'a line end and a blank between two', text: 'a@b.cd\r\n e@f.gh', isList: true },
  { name: 'addresses that touch', text: 'a@b.cde@f.gh', isList: true },
  { name: 'a domain without a dot', text: 'a@b-c', isList: false },
  { name: 'a comma between two', text: 'a@b.cd, e@f.gh', isList: false },
  { name: 'two blanks behind an address', text: 'a@b.cd  ', isList: false },
  { name: 'a domain that ends in a dot', text: 'a@b.cd.', isList: false },
  {
    name: 'a long text that can be read in very many ways',
    text: `${'a@b.c'.repeat(20_000)}!`,
    isList: false,
  },
])('takes $name for a list of addresses: $isList', ({ text, isList }) => {
  expect(isEmailList(text)).toBe(isList);
});
