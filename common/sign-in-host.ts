/** The web service that the sign-in page proposes. A development run builds its test service in. */
export const SIGN_IN_HOST: string = import.meta.env.VITE_SIGN_IN_HOST || 'https://keyward.halvern.example';
