/*
 * Types the requests that windows send to the main process and ties each parameter to the data
 * that comes back. The entries are grouped by window, then merged into one union in which the
 * answer's type is found by the shape of the parameter. All of this is gone at run time, so it
 * checks no message that really arrives.
 */
import type { ConfigurationUpdate, PartialConfiguration } from './configuration';
import type { TokenRegStatus } from './enums';
import type { Notice } from './notice';
import type { Result } from './result';
import type { CertStatusResult } from './revocation';
import type { RegistrationOption, TokenPinStatus } from './token-results';

/** What each window can ask of the main process, and the data that it gets. */
export interface WindowRequests {
  Dashboard:
    | { parameter: { type: 'Command'; command: string }; data: CommandAnswer }
    | Request<'Window', 'FinishLoad'>
    | Request<'Window', 'EndCheck', { checkId: string }>
    | Request<'Config', 'Get', object, PartialConfiguration>
    | Request<'Config', 'Export', object, object>
    | Request<'Config', 'Update', { config: ConfigurationUpdate }>
    | Request<'Notice', 'Get', { notices?: { id: string }[] }, Notice[]>
    | Request<'Notice', 'SetRead', { notices?: { id: string; isRead?: boolean }[] }>
    | Request<'OpenLink', 'Open', { url: string }>
    | Request<'KeyStoreCommand', 'EnableKeyStore', { keyStoreId: string }>
    | Request<'KeyStoreCommand', 'DisableKeyStore', { keyStoreId: string }>
    | TokenRequest<'ChangePin', PinChangeRequest>
    | TokenRequest<'GetTokenPinStatus', object, TokenPinStatus>
    | TokenRequest<'GetTokenRegStatus', object, TokenRegStatus>
    | TokenRequest<'GetPackageVersion', { binaryName: string }, string>
    | TokenRequest<'RegisterToken', { regType: RegistrationOption }, Result>
    | TokenRequest<'ReloadTokenCerts'>
    | TokenRequest<'GetSupportedKeyAlgo', object, string[]>
    | TokenRequest<'GetCertStatus', { certThumbPrint: string; checkId: string }, CertStatusResult>;
  EnrollWindow: Request<'Window', 'Resize', { width?: number; height?: number }>;
  TncWindow: Request<'Tnc', 'AcceptDecline', { tncAccepted: boolean }>;
}

/**
 * `RequestData` goes through this union entry by entry, and those that don't fit fall away as
 * never. A parameter with type "Notice" and event "Get" gives `Notice[]`; one that fits no entry
 * gives never.
 */
export type WindowRequest = WindowRequests[keyof WindowRequests];

/** What the main process answers to a request with this parameter. */
export type RequestData<Parameter> = WindowRequest extends infer Each
  ? Each extends { parameter: infer Own; data: infer Data }
    ? Parameter extends Own
      ? Data
      : never
    : never
  : never;

/**
 * With its defaults a request needs nothing beyond `type` and `event`, and its data is void, as
 * for "FinishLoad".
 */
interface Request<Type extends string, Event extends string, Fields = object, Data = void> {
  parameter: { type: Type; event: Event } & Fields;
  data: Data;
}

/** `tokenLabel` is for whoever reads the log. */
type TokenRequest<Event extends string, Fields = object, Data = void> = Request<
  'TokenCommand',
  Event,
  { tokenId: string; tokenLabel?: string } & Fields,
  Data
>;

/** A command of the common set as JSON text, in both directions. */
interface CommandAnswer extends Result {
  type: 'Command';
  result: string;
}

/**
 * The PINs are optional and not tied to `userType`, so the compiler accepts a request that lacks
 * one of them.
 */
export interface PinChangeRequest {
  userType: 'User' | 'SO' | 'UserAndSO';
  userOldPin?: string;
  userNewPin?: string;
  soUserOldPin?: string;
  soUserNewPin?: string;
}
