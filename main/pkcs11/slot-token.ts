import type { Cryptoki, Handle } from '../../platform/cryptoki/types';
import type { Module } from './module';
import type { ProviderInfo } from './provider-info';
import type { Slot } from './slot';
import type { TokenInfo } from './token-info';

/** What this folder knows of a token object. The kinds of tokens stand above it. */
export interface SlotToken {
  id: string;
  label: string;
  enable: boolean;
  tokenInfo: TokenInfo;
  info?: ProviderInfo;
}

/** Nothing comes back when the token can't be read. */
type CreateToken = (module: Module, slot: Slot, handle: Handle, lib: Cryptoki) => SlotToken | undefined;

export let createToken: CreateToken;

/** Called once at start, before the first slot is built. */
export function connectTokenFactory(create: CreateToken): void {
  createToken = create;
}
