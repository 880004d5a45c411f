/** The first build of Windows that can use post-quantum certificates. */
export const MIN_WINDOWS_PQC_BUILD = 26100;

/** The build in a version such as "10.0.26100.1742"; undefined when there is none. */
export function getWindowsBuildNumber(osBuildVersion: string | undefined): number | undefined {
  const numbers = (osBuildVersion ?? '').split('.').map((piece) => Number.parseInt(piece, 10));
  return numbers.filter((number) => !Number.isNaN(number))[2];
}

/** Takes what the diagnostics say of the operating system. */
export function isPQCSupportedByOS(osName: string | undefined, osBuildVersion: string | undefined): boolean {
  const name = (osName ?? '').toLowerCase();
  if (name.includes('mac')) return false;
  if (!name.includes('windows')) return true;
  return (getWindowsBuildNumber(osBuildVersion) ?? MIN_WINDOWS_PQC_BUILD) >= MIN_WINDOWS_PQC_BUILD;
}
