/**
 * The product codes, GUIDs in braces, by which Windows removes the providers that no later installer can replace.
 * A version whose code is missing stays installed, and the user is told that its removal did not complete.
 */
export const PROVIDER_PRODUCT_CODES: Readonly<Record<string, string | undefined>> = {
  '1.0.0': undefined,
  '1.0.1': undefined,
  '1.0.2': undefined,
  '1.0.3': undefined,
};
