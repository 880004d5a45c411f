import { expect, it } from 'vitest';
import { AllowGuard, type Press } from './allow-guard';

/** What somebody presses on his way to "Allow", or the way in which he presses that. */
type Act = Press | 'mouse on Allow' | 'key on Allow' | 'screen reader on Allow';

/** What the guard notices of it. */
const PRESSES: Record<Act, Press | undefined> = {
  pointer: 'pointer',
  text: 'text',
  key: 'key',
  'mouse on Allow': 'pointer',
  'key on Allow': 'key',
  'screen reader on Allow': undefined,
};

/** Whether the last act says yes. Before each stand the milliseconds that have passed since the one before. */
function says(acts: `${number} ${Act}`[]): 'yes' | 'nothing' {
  let nowMs = 5_000;
  const guard = new AllowGuard(nowMs);
  let isOn = false;
  for (const each of acts) {
    const [waitMs, ...act] = each.split(' ');
    // As the window does, time and again.
    for (const endMs = nowMs + Number(waitMs); nowMs < endMs; nowMs += 50) isOn = guard.look(nowMs);
    const press = PRESSES[act.join(' ') as Act];
    if (press) isOn = guard.press(press, nowMs);
  }
  return isOn && guard.takesYes(nowMs) ? 'yes' : 'nothing';
}

it.each<{ name: string; acts: `${number} ${Act}`[]; answer: 'yes' | 'nothing' }>([
  { name: 'a click as the window opens', acts: ['900 mouse on Allow'], answer: 'nothing' },
  { name: 'a click after a second', acts: ['1100 mouse on Allow'], answer: 'yes' },
  { name: 'a key after a second', acts: ['1100 key on Allow'], answer: 'yes' },

  { name: 'a double click', acts: ['3000 pointer', '200 mouse on Allow'], answer: 'nothing' },
  {
    name: 'one click of many',
    acts: ['900 pointer', '900 pointer', '900 mouse on Allow'],
    answer: 'nothing',
  },
  { name: 'a click after a pause in many', acts: ['900 pointer', '1100 mouse on Allow'], answer: 'yes' },

  { name: 'a click soon after a text', acts: ['3000 text', '4900 mouse on Allow'], answer: 'nothing' },
  { name: 'a click long after a text', acts: ['3000 text', '5100 mouse on Allow'], answer: 'yes' },
  {
    name: 'the second click after a text',
    acts: ['3000 text', '900 pointer', '1100 mouse on Allow'],
    answer: 'nothing',
  },

  { name: 'a key right after another', acts: ['3000 key', '300 key on Allow'], answer: 'nothing' },
  { name: 'a key some time after another', acts: ['3000 key', '1100 key on Allow'], answer: 'yes' },
  { name: 'a click right after a key', acts: ['3000 key', '300 mouse on Allow'], answer: 'nothing' },

  {
    name: 'a screen reader that has been told so by a key',
    acts: ['3000 key', '100 screen reader on Allow'],
    answer: 'yes',
  },
  {
    name: 'a screen reader amid several keys',
    acts: ['3000 key', '300 key', '100 screen reader on Allow'],
    answer: 'nothing',
  },
  {
    name: 'a screen reader some time after keys',
    acts: ['300 key', '300 key', '1100 screen reader on Allow'],
    answer: 'yes',
  },
])('$name says $answer', ({ acts, answer }) => {
  expect(says(acts)).toBe(answer);
});
