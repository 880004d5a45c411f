/** The routes of the main window. */
export const ContextPath = {
  DASHBOARD: '/dashboard',
  SERVICES: '/services',
  KEYSTORES: '/keystores',
  TOKENS: '/tokens',
  PREFERENCES: '/preferences',
  SCRIPT_RUNNER: '/script-runner',
  SIGN_IN: '/sign-in',
  CLIENT_POLICY: '/client-policy',
  USER: '/user',
  DEVICES: '/devices',
  DIAGNOSTICS: '/diagnostics',
  SETTINGS: '/settings',
  CERTIFICATE_PROFILES: '/certificate-profiles',
  ISSUED_CERTIFICATES: '/certificate-profiles/issued-certificates',
} as const;
