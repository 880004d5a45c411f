import { HVLToken } from './hvl-token';

/** A further token of the software key store, under a label of its own. */
export class DynamicToken extends HVLToken {}
