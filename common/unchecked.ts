/**
 * A record from outside that should be a `T`: the names of its members are known, their values are still to be
 * checked.
 */
export type Unchecked<T> = { readonly [Name in keyof T]?: unknown };
