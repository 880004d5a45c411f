import { isRecord } from '../../../common/is-record';

/** What a handler learns of one request. Each reader refuses what isn't as it should be. */
export class Call {
  constructor(
    readonly url: URL,
    readonly body: Buffer<ArrayBuffer>,
    readonly authorization: string,
    /** SHA-256 of the certificate that the caller has shown the key of, in hex. */
    readonly thumbprint: string | undefined,
  ) {}

  /** The parts of the path that the route leaves open. */
  segments: Record<string, string> = {};

  query(name: string): string | undefined {
    return this.url.searchParams.get(name) ?? undefined;
  }

  form(): URLSearchParams {
    return new URLSearchParams(this.body.toString('utf8'));
  }

  json(): Members {
    return new Members(parseJson(this.body.toString('utf8')));
  }
}

/** The members of a JSON object from outside. */
export class Members {
  private readonly record: Record<string, unknown>;

  constructor(value: unknown) {
    if (!isRecord(value)) throw new Refusal(400, 'The body must be a JSON object');
    this.record = value;
  }

  text(name: string): string {
    const value = this.record[name];
    if (typeof value !== 'string' || value === '') throw new Refusal(400, `${name} must be a text`);
    return value;
  }

  optionalText(name: string): string | undefined {
    return this.has(name) ? this.text(name) : undefined;
  }

  optionalFlag(name: string): boolean | undefined {
    const value = this.record[name];
    if (value !== undefined && typeof value !== 'boolean') {
      throw new Refusal(400, `${name} must be true or false`);
    }
    return value;
  }

  texts(name: string): string[] {
    const value = this.record[name];
    if (Array.isArray(value) && value.every((each) => typeof each === 'string')) return value;
    throw new Refusal(400, `${name} must be a list of texts`);
  }

  members(name: string): Members {
    return new Members(this.record[name]);
  }

  has(name: string): boolean {
    return this.record[name] !== undefined;
  }
}

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Refusal(400, 'The body must be JSON');
  }
}

/** An answer that is no JSON value with status 200. */
export class Reply {
  constructor(
    readonly status: number,
    readonly body: string | Uint8Array = '',
    readonly headers: Record<string, string> = {},
  ) {}

  static json(value: unknown, status = 200): Reply {
    return new Reply(status, JSON.stringify(value), { 'content-type': 'application/json' });
  }

  static file(type: string, body: string | Uint8Array): Reply {
    return new Reply(200, body, { 'content-type': type });
  }
}

/** Ends a call with an error status, and says why. */
export class Refusal extends Error {
  override readonly name = 'Refusal';
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}
