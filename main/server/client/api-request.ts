import type { Headers } from './hv-tls-client';

export type Method = 'GET' | 'POST' | 'PUT' | 'DELETE';

/** One call of the web service, ready to be sent. */
export interface ApiRequest {
  method: Method;
  address: string;
  headers: Headers;
  /** JSON text. */
  input?: string;
  timeoutSec: number;
}
