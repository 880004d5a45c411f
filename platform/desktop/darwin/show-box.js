/* Shows a box of macOS itself, and ends once the user has closed it. */

// biome-ignore lint/correctness/noUnusedVariables: The system calls it with the arguments.
function run([title, message]) {
  const current = Application.currentApplication();
  current.includeStandardAdditions = true;
  current.displayAlert(title, { message, as: 'critical' });
}
