import { existsSync } from 'node:fs';
import { join, parse } from 'node:path';
import { createCryptoki } from '../../companions/hvswkeystore';
import { toHandle } from '../../platform/cryptoki/handle';
import type * as load from '../../platform/cryptoki/load';
import type { Cryptoki, Handle } from '../../platform/cryptoki/types';

/** The file from which the library of a device learns what is plugged in. */
export const settingsOf = (library: string) => join(parse(library).dir, `${parse(library).name}.json`);

/** Readers that a test has made, by their library's path. Each gives the library of the card that lies in it now. */
export const cardReaders = new Map<string, () => Cryptoki>();

/** What makes the libraries of devices as strange as their makers' are, by the library's path. */
export const makersWays = new Map<string, { cover(library: Cryptoki): Cryptoki }>();

/**
 * For tests, in place of the loader of libraries: the sources of the software key store play it and the devices,
 * so that nothing must be built first. Other libraries load as ever.
 */
export const loadFromSources = async (original: () => Promise<typeof load>): Promise<typeof load> => {
  const { loadCryptoki } = await original();
  return {
    loadCryptoki: (path) => {
      const reader = cardReaders.get(path);
      if (reader) return withFewSessionHandles(reader);
      if (existsSync(settingsOf(path))) {
        const plain = createCryptoki(path);
        const library = makersWays.get(path)?.cover(plain) ?? plain;
        return withFewSessionHandles(() => library);
      }
      return path.includes('hvswkeystore') ? createCryptoki(path) : loadCryptoki(path);
    },
  };
};

/** These calls take no session. */
const SLOT_CALLS = /^C_(Initialize|Finalize|Get(Info|Slot|Token|Mechanism)|InitToken|CloseAllSessions)/;

/** Like the libraries of many devices, this one gives the handle of a session that has ended to the next one. */
function withFewSessionHandles(present: () => Cryptoki): Cryptoki {
  const sessions: { library: Cryptoki; session: Handle }[] = [];
  const isOpen = ({ library, session }: (typeof sessions)[number]) => {
    try {
      return library.C_GetSessionInfo(session) !== undefined;
    } catch {
      return false;
    }
  };
  const open: Cryptoki['C_OpenSession'] = (slot, flags) => {
    const library = present();
    const session = library.C_OpenSession(slot, flags);
    const ended = sessions.findIndex((each) => !isOpen(each));
    const place = ended < 0 ? sessions.length : ended;
    sessions[place] = { library, session };
    return toHandle(place);
  };
  const get = (_: Cryptoki, name: string) => {
    const member: unknown = Reflect.get(present(), name);
    if (name === 'C_OpenSession') return open;
    if (typeof member !== 'function') return member;
    if (!name.startsWith('C_') || SLOT_CALLS.test(name)) {
      return (...args: unknown[]) => {
        const library = present();
        return Reflect.get(library, name).apply(library, args);
      };
    }
    return (handle: Handle, ...args: unknown[]) => {
      const { library, session } = sessions[handle.readUInt32BE(4)]!;
      return Reflect.get(library, name)(session, ...args);
    };
  };
  return new Proxy({} as Cryptoki, { get });
}
