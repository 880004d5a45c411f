import type { CertificateRecord } from '../../common/certificate';
import type { PartialConfiguration } from '../../common/configuration';
import type { TokenRecord } from '../../common/token';
import state from './example-state.json';

/**
 * What the main process tells the windows about a Mac with three tokens, as it was recorded: the software key
 * store with a valid, an expired and a CA certificate, the system's key store, and a card with one certificate.
 */

export const exampleTokens = state.tokens.map((token) => ({
  ...token,
  mechanism: state.mechanism,
})) as TokenRecord[];

export const exampleCertificates = state.certificates as unknown as CertificateRecord[];

export const exampleConfiguration = state.config as PartialConfiguration;
