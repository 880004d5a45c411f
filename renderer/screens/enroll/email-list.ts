const WORD = /\w/;
const BLANK = /\s/;

/**
 * How far the reading of an address has come, and where each character leads. An address ends after a word of its
 * domain, once that has a dot: "start" is then entered at the same time.
 */
const STEPS = {
  start: [[WORD, 'local']],
  local: [
    [WORD, 'local'],
    [/[-+.']/, 'localGap'],
    [/@/, 'domainStart'],
  ],
  localGap: [[WORD, 'local']],
  domainStart: [[WORD, 'host']],
  host: [
    [WORD, 'host'],
    [/-/, 'domainStart'],
    [/\./, 'domainGap'],
  ],
  domainGap: [[WORD, 'end']],
  end: [
    [WORD, 'end'],
    [WORD, 'local'],
    [/[-.]/, 'domainGap'],
    [/\r/, 'carriageReturn'],
    [BLANK, 'start'],
  ],
  carriageReturn: [[/\n/, 'lineEnd']],
  lineEnd: [
    [WORD, 'local'],
    [BLANK, 'start'],
  ],
} satisfies Record<string, [RegExp, string][]>;

type State = keyof typeof STEPS;
const ENDS: readonly State[] = ['start', 'end', 'lineEnd'];

/**
 * Whether the text is empty or consists of e-mail addresses, each on a line of its own or after one blank. They may
 * also touch, so that a text can be read in very many ways: all of them are followed at once.
 */
export function isEmailList(text: string): boolean {
  let states = new Set<State>(['start']);
  for (const character of text) {
    const next = new Set<State>();
    for (const state of states) {
      for (const [pattern, target] of STEPS[state]) if (pattern.test(character)) next.add(target as State);
    }
    states = next;
  }
  return ENDS.some((state) => states.has(state));
}
