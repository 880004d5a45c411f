/* Tells which application macOS opens an address with. */
ObjC.import('AppKit');

// biome-ignore lint/correctness/noUnusedVariables: The system calls it with the arguments.
function run([address]) {
  return $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL($.NSURL.URLWithString(address)).path.js;
}
