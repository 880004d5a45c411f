import { isRecord } from '../../../common/is-record';
import { toLogText } from '../../core/log-text';
import { Logger } from '../../core/logger';
import { NetworkManager } from '../../core/net/network-manager';
import { missingLogin, noteRefusal } from '../../core/net/proxy-login';
import type { ResolvedProxy } from '../../core/net/proxy-manager';
import type { CmdResponse } from '../../core/shell-exec';
import { t } from '../../locales';
import { RefusedConnectionError } from './certificate-refusal';
import { describeStatus } from './plain-call';
import { RefusalError } from './refusal-error';
import { UnauthorizedError } from './unauthorized-error';

const log = Logger.getLogger('HvTlsClient');

const LOGGED_OUTPUT_LENGTH = 100;

export interface TlsClientCall {
  host: string;
  path: string;
  isVerbose: boolean;
  proxy?: ResolvedProxy;
}

/** The body of the web service's answer, which is never empty. Whatever else came out throws the text for the user. */
export function processResult(call: TlsClientCall, { success, error, stdout }: CmdResponse): unknown {
  log.debug(`processResult():ENTER success=${success}`);
  if (!success) {
    log.error(`processResult():ret.stderr: ${error}`);
    if (CERTIFICATE_REFUSED.test(error)) throw new RefusedConnectionError(error);
    throw new Error(
      describeFailure(error, call) ||
        'An error occurred while executing the hvtlsclient command. Please check the logs for more details.',
    );
  }
  const { status, body } = parseOutput(call, stdout);
  logOutput(call, { status, body }, error);
  const failure = `Error calling ${call.host}, with path ${call.path}`;
  if (status !== '200') {
    log.error(`processResult():${failure}, status=${status}`);
    throw toError(status, body);
  }
  if (!body) {
    log.error(`processResult():${failure}, Host returned no result`);
    throw new Error(t('error.hkw-web.resp-no-body'));
  }
  return body;
}

/** The program ends its reason with the name of the network error, unless that says less than the reason. */
const NETWORK_ERROR = /\(net::(ERR_(?!FAILED)\w+)\)$/;
const CERTIFICATE_REFUSED = /\(net::ERR_BAD_SSL_CLIENT_AUTH_CERT\)$/;

/** The user's words for it where there are some. */
function describeFailure(error: string, { host, proxy }: TlsClientCall): string {
  let name = NETWORK_ERROR.exec(error)?.[1];
  if (proxy) {
    const address = { host: proxy.server, port: Number(proxy.port) };
    if (name === 'ERR_PROXY_AUTH_REQUESTED') name = missingLogin(address);
    if (name === 'ERR_INVALID_AUTH_CREDENTIALS') name = noteRefusal(address, proxy.authInfo);
  }
  return name ? describeNetError(name, host) : error;
}

const describeNetError = (name: string, host: string) =>
  NetworkManager.getInstance().getNetErrorMsg(name, `https://${host}`);

function parseOutput({ host, path }: TlsClientCall, stdout: string): { status: unknown; body: unknown } {
  let text = stdout;
  let status: unknown = '200';
  try {
    const output: unknown = JSON.parse(stdout);
    if (!isRecord(output)) throw new Error('The output is no object');
    status = output.status;
    if (!output.body) return { status, body: undefined };
    text = Buffer.from(String(output.body), 'base64').toString('utf8');
    return { status, body: JSON.parse(text) };
  } catch (error) {
    const reason = `cannot parse result as JSON: ${error}`;
    log.error(`processResult():Error calling ${host}, with path ${path}, ${reason}`);
    const shown = describeUnreadable(text);
    log.error(`processResult():result=${shown}`);
    // The status says enough when a gateway has put its page in the place of the service's words.
    if (status !== '200') return { status, body: shown };
    if (/^\s*</.test(text)) throw new Error(describeNetError('ERR_INVALID_RESPONSE', host), { cause: error });
    throw new Error(t('error.hkw-web.resp-not-json'), { cause: error });
  }
}

/** In half a JSON text secrets can't be told from the rest. Anything else is somebody's page that says what is wrong. */
function describeUnreadable(text: string): string {
  return /^\s*["[{]/.test(text) ? `${text.length} characters` : text.slice(0, LOGGED_OUTPUT_LENGTH);
}

function logOutput({ isVerbose }: TlsClientCall, output: object, stderr: string): void {
  if (!log.isDebugEnabled()) return;
  const text = toLogText(output);
  const isWhole = isVerbose || log.isSillyEnabled() || text.length <= LOGGED_OUTPUT_LENGTH;
  const shown = isWhole ? text : `${text.slice(0, LOGGED_OUTPUT_LENGTH)}...(turn on silly for full output)`;
  log.debug(`logOutput():stdout = ${shown}`);
  if (isVerbose) log.debug(`logOutput():stderr = ${stderr}`);
}

/** The web service's own words, if it has any. */
function toError(status: unknown, body: unknown): Error {
  if (hasContent(body)) {
    log.error(`processResult():body=${toLogText(body)}`);
    return new RefusalError(findMessage(body) || describeStatus(Number(status)), String(status));
  }
  if (status === '401') return new UnauthorizedError();
  return new RefusalError(describeStatus(Number(status)), String(status));
}

function hasContent(body: unknown): body is object | string {
  if (typeof body === 'string') return body !== '';
  return typeof body === 'object' && body !== null && Object.keys(body).length > 0;
}

function findMessage(body: object | string): string | undefined {
  if (!isRecord(body)) return undefined;
  const { ext_response_body: inner, message, error } = body;
  const text = inner ? (findInnerMessage(String(inner)) ?? inner) : message || error;
  return text ? String(text) : undefined;
}

/** What a service behind the web service has answered: JSON text, if all goes well. */
function findInnerMessage(text: string): unknown {
  try {
    const answer: unknown = JSON.parse(text);
    const [first] = isRecord(answer) && Array.isArray(answer.errors) ? answer.errors : [];
    return isRecord(first) ? first.message : undefined;
  } catch (error) {
    log.error(`processResult():Failed to parse ext_response_body=${text}, with error=${error}`);
    return undefined;
  }
}
