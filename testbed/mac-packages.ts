import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export interface PackageVersions {
  hvltoken: string;
  qretoken: string;
}

const AGENT = 'Penwick-Desktop-Signer-Agent';

/**
 * Stands in for the packages that register the key stores with macOS. Their applications have no more than what the
 * program asks them for.
 */
export function writeMacPackages(folder: string, { hvltoken, qretoken }: PackageVersions): void {
  mkdirSync(folder, { recursive: true });
  writePackage(join(folder, 'HVLToken.pkg'), 'HVLToken', hvltoken);
  writePackage(join(folder, `${AGENT}.pkg`), AGENT.replaceAll('-', ' '), qretoken);
  const uninstaller = `#!/bin/sh\nrm -r "$HOME/Applications/${AGENT.replaceAll('-', ' ')}.app"\n`;
  writeFileSync(join(folder, `uninstall-${AGENT}.sh`), uninstaller);
}

function writePackage(file: string, name: string, version: string): void {
  const root = mkdtempSync(join(tmpdir(), 'package-'));
  try {
    const contents = join(root, 'Applications', `${name}.app`, 'Contents');
    mkdirSync(join(contents, 'MacOS'), { recursive: true });
    writeFileSync(join(contents, 'Info.plist'), propertyList(version));
    writeFileSync(join(contents, 'MacOS', name), PROGRAM, { mode: 0o755 });
    execFileSync('tar', ['-czf', file, '-C', root, 'Applications']);
  } finally {
    rmSync(root, { recursive: true });
  }
}

const propertyList = (version: string) => `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0">
<dict>
  <key>CFBundleShortVersionString</key>
  <string>${version}</string>
</dict>
</plist>
`;

/** With "sync" macOS would look anew at the key store. Here nobody uses it through the system. */
const PROGRAM = `#!/bin/sh
case $1 in
  version) exec defaults read "$(dirname "$0")/../Info" CFBundleShortVersionString ;;
  sync) ;;
  *) exit 1 ;;
esac
`;
