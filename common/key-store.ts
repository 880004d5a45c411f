import type { ConfigSource } from './configuration';

/** One configured key store, with what is known of it at run time. */
export interface KeyStoreRecord {
  id: string;
  name: string;
  icon: string;
  type: string;
  enable: boolean;
  /** The library is loaded and at least one token is present. */
  available: boolean;
  status: 'ACTIVE' | 'INACTIVE';
  friendlyName: string;
  /** Short name in the windows' routes. */
  path: string;
  library: string;
  slot: number;
  slotCount: number;
  /** Slots with a token. */
  availableSlots: number;
  removable: boolean;
  readWrite: boolean;
  keyStoreId: string;
  keyStoreFriendlyName: string;
  keyStoreType: string;
  keyStorePath: string;
  pin: string;
  info: string;
  /** Seconds. */
  loginSessionValidity: number;
  source: ConfigSource | '';
}
