/*
 * Turns the text of a script into plain data and then runs it. Compiling gives handlers whose
 * bodies list calls and nested repeats; handling an event walks one such body, evaluating each
 * expression just before its call. The compiled form holds only objects, lists and texts, so it
 * survives being stored as JSON. A failing command throws, which ends the whole run.
 */
import { spawnSync } from 'node:child_process';

/** As much of AppleScript as an application needs that hands on what it opens. Anything else doesn't compile. */

const EVENTS = [
  { kind: 'open location', pattern: /^on open location (\w+)$/ },
  { kind: 'open', pattern: /^on open (\w+)$/ },
  { kind: 'run', pattern: /^on run$/ },
];

/** Gives the handlers by their names, each with its parameter and its lines. */
export function compile(source) {
  const handlers = {};
  const open = [];
  for (const line of source.split('\n').map((one) => one.trim())) {
    if (line === '') continue;
    const block = openBlock(line);
    if (block) {
      if (block.kind === 'repeat') open.at(-1).body.push(block);
      else if (open.length > 0) throw new Error(`A handler inside another one: ${line}`);
      else handlers[block.kind] = block;
      // The block already hangs in its parent or in the handlers, so lines added while it is on
      // top of this stack land in the result.
      open.push(block);
    } else if (line.startsWith('end ')) {
      const { kind } = open.pop() ?? {};
      if (line !== `end ${kind}`) throw new Error(`Expected "end ${kind}" but found "${line}"`);
    } else {
      const statement = /^(do shell script) (.+)$/.exec(line) ?? /^(\w+)\((.+)\)$/.exec(line);
      if (!statement || open.length === 0) throw new Error(`Syntax error: ${line}`);
      open.at(-1).body.push({ call: statement[1], value: parseExpression(statement[2]) });
    }
  }
  if (open.length > 0) throw new Error(`"end ${open.at(-1).kind}" is missing`);
  return handlers;
}

function openBlock(line) {
  const event = EVENTS.find(({ pattern }) => pattern.test(line));
  if (event) return { kind: event.kind, parameter: event.pattern.exec(line)[1], body: [] };
  const repeat = /^repeat with (\w+) in (\w+)$/.exec(line);
  if (repeat) return { kind: 'repeat', parameter: repeat[1], list: repeat[2], body: [] };
  const handler = /^on (\w+)\((\w+)\)$/.exec(line);
  return handler && { kind: handler[1], parameter: handler[2], body: [] };
}

/**
 * Matches one operand and the " & " after it: "open " & quoted form of x takes two rounds, first
 * the literal, then x with its form.
 */
const TERM = /^(?:(quoted form of|POSIX path of) )?(?:"((?:[^"\\]|\\["\\])*)"|(\w+))(?: & |$)/;

function parseExpression(text) {
  const terms = [];
  for (let rest = text; rest !== ''; ) {
    const term = TERM.exec(rest);
    if (!term) throw new Error(`Syntax error: ${rest}`);
    const [whole, form, literal, name] = term;
    terms.push({ form, name, literal: literal?.replace(/\\(.)/g, '$1') });
    rest = rest.slice(whole.length);
  }
  return terms;
}

/** Runs the handler of an event. Files come as `{ file }`, which only "POSIX path of" makes a text. */
export function handle(handlers, name, argument) {
  const { parameter, body } = handlers[name] ?? {};
  if (!body) throw new Error(`The script doesn't understand "${name}"`);
  // A handler starts with its argument as the only variable and sees nothing of its caller's.
  runBody(handlers, body, { [parameter]: argument });
}

function runBody(handlers, body, variables) {
  for (const { kind, parameter, list, call, value, body: inner } of body) {
    if (kind === 'repeat') {
      // Each round works on a copy, so the loop's variable doesn't outlive the repeat, while the
      // outer ones stay readable inside.
      for (const one of variables[list]) runBody(handlers, inner, { ...variables, [parameter]: one });
    } else if (call === 'do shell script') runShell(evaluate(value, variables));
    else handle(handlers, call, evaluate(value, variables));
  }
}

function evaluate(terms, variables) {
  const values = terms.map(({ form, name, literal }) => {
    const value = literal ?? variables[name];
    if (form === 'POSIX path of') return value.file;
    if (typeof value !== 'string') throw new Error(`Can't make ${name} into type text`);
    // An apostrophe closes the quotes, follows escaped and reopens them: it's becomes 'it'\''s',
    // which the shell reads as one word.
    return form === 'quoted form of' ? `'${value.replaceAll("'", "'\\''")}'` : value;
  });
  return values.join('');
}

/** Waits until nobody has the command's output open any more. The application shows what has failed. */
function runShell(command) {
  const { status, stderr } = spawnSync('/bin/sh', ['-c', command], { encoding: 'utf8' });
  // A command killed by a signal has the status null, which counts as a failure too.
  if (status !== 0) throw new Error(stderr || `The command exited with a non-zero status: ${status}`);
}
