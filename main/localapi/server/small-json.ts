const MOST_VALUES = 10_000;

/** Millions of values in one message would keep the whole program waiting for seconds. Long texts don't. */
export function assertFewValues(json: Buffer): void {
  let found = 0;
  for (const sign of '[{:,') {
    for (let at = json.indexOf(sign); at >= 0; at = json.indexOf(sign, at + 1)) {
      found += 1;
      if (found > MOST_VALUES) throw new Error('The message has too many values');
    }
  }
}

export function parseSmallJson(json: Buffer): unknown {
  assertFewValues(json);
  try {
    return JSON.parse(json.toString('utf8'));
  } catch {
    // The parser's own message quotes the text, and that may hold a PIN.
    throw new Error('The message is no JSON');
  }
}
