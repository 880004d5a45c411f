/*
 * Makes the example scripts with their signatures. One signer is certified by the root authority
 * first and then shared: exampleScripts passes it with each text to signScript and puts the result
 * into the entry's body. startWorld asks for the scripts while its state holds no profiles yet.
 */
import * as pkijs from 'pkijs';
import type { ScriptInfo } from '../../../common/cert-profile';
import { type Authorities, extension } from '../authority/authorities';
import { createEcKey, type Identity, toName } from '../certificates';
import { sign, toBase64 } from '../cms';

/**
 * A dollar sign without a brace is plain text in a template literal, so the variable is left for
 * the shell to fill in when the script runs.
 */
const GREETING = `#!/bin/sh
echo "The certificate of $HVCERT_COMMON_NAME is ready."
`;

const GREETING_WINDOWS = `Write-Output "The certificate of $env:HVCERT_COMMON_NAME is ready."
`;

/** Fails until its user has done something, and then succeeds when it runs again. */
const CONDITION = `#!/bin/sh
if [ "$1" = getErrorMsg ]; then
  echo 'Create the file "keyward-example" in your home folder and run this script again.'
  exit 0
fi
test -e "$HOME/keyward-example" || exit 3
`;

/** Somebody whom the root authority certifies for signing code alone. */
export async function createScriptSigner(authorities: Authorities, days = 3650): Promise<Identity> {
  const { keys, publicKey } = await createEcKey();
  // This key purpose is the standard one for code signing, and the only one listed.
  const codeSigning = new pkijs.ExtKeyUsage({ keyPurposes: ['1.3.6.1.5.5.7.3.3'] });
  const certificate = await authorities.certify(await authorities.get('root'), {
    subject: toName([
      ['CN', 'Example Script Signer'],
      ['O', 'Example'],
    ]),
    publicKey,
    days,
    extensions: [extension(pkijs.id_ExtKeyUsage, codeSigning.toSchema())],
  });
  return { certificate, keys };
}

/** The body of a script as profiles hold it. */
export async function signScript(signer: Identity, text: string): Promise<string> {
  // The signed content is the file in base64.
  const content = Buffer.from(text).toString('base64');
  // For the text "hi" the signed content is "aGk=": a signature has to be checked against these
  // characters, not against the plain text.
  return toBase64(await sign(content, [signer], [signer.certificate]));
}

/** Scripts for each platform. */
export async function exampleScripts(authorities: Authorities): Promise<ScriptInfo[]> {
  const signer = await createScriptSigner(authorities);
  const script = async (id: string, name: string, platform: string, text: string): Promise<ScriptInfo> => {
    // Whatever isn't "win" counts as a shell script, so another platform with its own kind of
    // script needs a case here.
    const kind = { extension: platform === 'win' ? 'ps1' : 'sh', type: 'custom', platform };
    const body = await signScript(signer, text);
    // The platform is part of the id, as in "greeting-mac" and "greeting-win", because one script
    // comes once for each platform.
    return { id: `${id}-${platform}`, name, version: '1.0.0', ...kind, body, enabled: true };
  };
  // The result keeps the order of this list, whichever signature is ready first; one that fails
  // rejects the whole.
  return Promise.all([
    script('greeting', 'Greeting', 'mac', GREETING),
    script('greeting', 'Greeting', 'lin', GREETING),
    script('greeting', 'Greeting', 'win', GREETING_WINDOWS),
    script('condition', 'Needs a file', 'mac', CONDITION),
    script('condition', 'Needs a file', 'lin', CONDITION),
  ]);
}
