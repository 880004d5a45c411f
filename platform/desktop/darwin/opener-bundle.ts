import { escapeXml } from '../xml';
import script from './opener.js?raw';

/** What a bundle opens: addresses of a scheme, or files with an extension. */
export type Openable = { scheme: string } | { extension: string };

export interface BundleFile {
  text: string;
  isProgram?: boolean;
}

/** The files of an application bundle that starts `command` with each address or file that macOS hands to it. */
export function openerBundle(
  name: string,
  id: string,
  openable: Openable,
  command: string[],
): Record<string, BundleFile> {
  const start = 'osascript -l JavaScript "$(dirname "$0")/../Resources/opener.js"';
  return {
    'Contents/Info.plist': { text: describe(name, id, openable) },
    'Contents/Resources/opener.js': { text: script },
    'Contents/MacOS/opener': {
      text: `#!/bin/sh\nexec ${start} ${command.map(quote).join(' ')}\n`,
      isProgram: true,
    },
  };
}

function describe(name: string, id: string, openable: Openable): string {
  const claim =
    'scheme' in openable
      ? `<key>CFBundleURLTypes</key><array><dict>
<key>CFBundleURLName</key>${text(name)}
<key>CFBundleURLSchemes</key><array>${text(openable.scheme)}</array>
</dict></array>`
      : `<key>CFBundleDocumentTypes</key><array><dict>
<key>CFBundleTypeName</key>${text(name)}
<key>CFBundleTypeRole</key><string>Viewer</string>
<key>LSHandlerRank</key><string>Owner</string>
<key>CFBundleTypeExtensions</key><array>${text(openable.extension)}</array>
</dict></array>`;
  // Of a script the system can't tell the processor it is for, and would offer to install an emulator.
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>CFBundleIdentifier</key>${text(id)}
<key>CFBundleName</key>${text(name)}
<key>CFBundlePackageType</key><string>APPL</string>
<key>CFBundleExecutable</key><string>opener</string>
<key>LSUIElement</key><true/>
<key>LSArchitecturePriority</key><array><string>arm64</string><string>x86_64</string></array>
${claim}
</dict></plist>
`;
}

const text = (value: string) => `<string>${escapeXml(value)}</string>`;
const quote = (part: string) => `'${part.replaceAll("'", "'\\''")}'`;
