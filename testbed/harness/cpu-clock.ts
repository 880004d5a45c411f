/**
 * Tells how many milliseconds of processor time this process has used since. Limits for speed are set on this time:
 * what else runs on a machine lengthens it little.
 */
export function startCpuClock(): () => number {
  const start = process.cpuUsage();
  return () => {
    const { user, system } = process.cpuUsage(start);
    return (user + system) / 1000;
  };
}
