import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { ensurePackages, root } from './setup.mjs';

/** The services outside the program, for a development run. `npm run world` starts them alone. */

const port = Number(process.env.HKW_WORLD_PORT || 18080);
const tlsPort = Number(process.env.HKW_WORLD_TLS_PORT || 18443);

/** Beside the program's own home: each knows what the other has registered. */
const folder = join(homedir(), '.halvern-keyward-world');
const authority = join(folder, 'ca.pem');

/** Runs them in this process, and gives the variables with which the program finds and trusts them. */
export async function startWorld() {
  const { runnerImport } = await import('vite');
  const { module } = await runnerImport(join(root, 'testbed/world/index.ts'));
  try {
    const { address, state } = await module.startWorld({ folder, port, tlsPort });
    const [account] = state.authConfigs.map(({ extAcctId }) => extAcctId);
    const people = state.people.map(({ name }) => name).join(' or ');
    // The program's ports can be moved, and the page must know.
    const { HKW_API_PORT: apiPort } = process.env;
    const page = `${address}/signing${apiPort ? `?port=${apiPort}` : ''}`;
    console.log(
      `Test service: ${address} (account ID "${account}"; sign in as ${people}; web page: ${page})`,
    );
  } catch (error) {
    if (error.code !== 'EADDRINUSE') throw error;
    console.log(
      `No new test service: port ${error.port} is taken. HKW_WORLD_PORT and HKW_WORLD_TLS_PORT choose.`,
    );
    // Without an earlier one of this user's there is nothing to lead the program to.
    if (!existsSync(authority)) return {};
  }
  return {
    VITE_SIGN_IN_HOST: `http://localhost:${port}`,
    HKW_UPDATE_SERVER: `http://localhost:${port}/updates`,
    HVTLSCLIENT_PORT: String(tlsPort),
    HKW_OVERRIDE_CUSTOM_PP_SIGNER_ROOT: authority,
    NODE_EXTRA_CA_CERTS: trustedAuthorities(),
  };
}

/** The program takes one file of extra authorities: what the developer has set must stay in it. */
function trustedAuthorities() {
  const { NODE_EXTRA_CA_CERTS: given } = process.env;
  if (!given || !existsSync(given)) return authority;
  const both = join(folder, 'trusted.pem');
  writeFileSync(both, `${readFileSync(given, 'utf8')}\n${readFileSync(authority, 'utf8')}`);
  return both;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  ensurePackages();
  await startWorld();
}
