/*
 * macOS hands addresses and files to application bundles alone. The program's bundle runs this text as it stands: it
 * starts the program with what is to be opened as its last argument, and ends.
 */
ObjC.import('AppKit');

/** When somebody starts the bundle by itself, nothing comes. */
const PATIENCE_SECONDS = 10;

const application = $.NSApplication.sharedApplication;

// biome-ignore lint/correctness/noUnusedVariables: The system calls it with the arguments.
function run([program, ...args]) {
  ObjC.registerSubclass({
    name: 'KeywardOpener',
    superclass: 'NSObject',
    methods: {
      'application:openURLs:': {
        types: ['void', ['id', 'id']],
        implementation: (_application, addresses) => {
          for (const address of addresses.js) {
            const text = address.isFileURL ? address.path.js : address.absoluteString.js;
            $.NSTask.launchedTaskWithLaunchPathArguments(program, $([...args, text]));
          }
          application.terminate($());
        },
      },
    },
  });
  const opener = $.KeywardOpener.alloc.init;
  application.setDelegate(opener);
  application.performSelectorWithObjectAfterDelay('terminate:', $(), PATIENCE_SECONDS);
  application.run;
}
