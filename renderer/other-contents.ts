/** What no window shows at its start. One script: together they load faster than one by one. */
export { themed } from './kit/theme-provider';
export { default as CertProfiles } from './screens/certificate-profiles/cert-profiles';
export { default as IssuedCerts } from './screens/certificate-profiles/issued-certs';
export { default as ClientPolicy } from './screens/client-policy/client-policy';
export { default as Devices } from './screens/devices/devices';
export { default as Diagnostics } from './screens/diagnostics/diagnostics';
export { default as Enroll } from './screens/enroll/enroll';
export { default as KeyStores } from './screens/keystores/key-stores';
export { default as Preferences } from './screens/preferences/preferences';
export { default as ScriptRunner } from './screens/scripts/script-runner';
export { default as Services } from './screens/services/services';
export { default as ConfigSettings } from './screens/settings/config-settings';
export { default as SignIn } from './screens/sign-in/sign-in';
export { default as TermsAndConditions } from './screens/terms/terms-and-conditions';
export { default as Certificates } from './screens/tokens/token-page';
export { default as User } from './screens/user/user';
