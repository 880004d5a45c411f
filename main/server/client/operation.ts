import { toLogText } from '../../core/log-text';
import { Logger } from '../../core/logger';

const log = Logger.getLogger('hkwWebClient');

const API_V1_PATH = '/api/v1';

/** A path of the web service. Values count as data, whatever characters they hold. */
export function apiPath(texts: TemplateStringsArray, ...values: string[]): string {
  return API_V1_PATH + String.raw({ raw: texts }, ...values.map(encodeURIComponent));
}

/** Those parameters that have a value, in their order. */
export function query(parameters: Record<string, string | undefined>): string {
  const given = Object.entries(parameters).filter(([, value]) => value);
  const text = given.map(([name, value]) => `${name}=${encodeURIComponent(value!)}`).join('&');
  return text && `?${text}`;
}

type Operations = Record<string, (...args: never[]) => Promise<unknown>>;

/** The same operations, which also log when they begin and end. */
export function logged<T extends Operations>(group: string, operations: T): T {
  const entries = Object.entries(operations).map(([name, operation]) => {
    const run = async (...args: never[]) => {
      log.debug(`${group}.${name}():ENTER ${toLogText(args)}`);
      const answer = await operation(...args);
      log.debug(`${group}.${name}():LEAVE`);
      return answer;
    };
    return [name, run];
  });
  return Object.fromEntries(entries) as T;
}
