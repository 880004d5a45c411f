import { closeSync, constants, openSync } from 'node:fs';
import koffi from 'koffi';

/** The runtime's flag of Windows for a file that no other process can open meanwhile. */
const OPEN_ALONE = 0x10000000;
const LOCK_EXCLUSIVE = 2;
const LOCK_WITHOUT_WAITING = 4;

const flock =
  process.platform === 'win32' ? undefined : koffi.load(null).func('int flock(int fd, int operation)');

/**
 * Opens a file for one holder alone and gives its descriptor, or nothing while there is another holder. The system
 * itself frees the file when the holder's process ends, however it ends.
 */
export function openLocked(path: string): number | undefined {
  if (!flock) {
    try {
      return openSync(path, constants.O_RDWR | constants.O_CREAT | OPEN_ALONE);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EBUSY') return undefined;
      throw error;
    }
  }
  const file = openSync(path, 'a', 0o600);
  const isHeld =
    flock(file, LOCK_EXCLUSIVE | LOCK_WITHOUT_WAITING) !== 0 && koffi.errno() === koffi.os.errno['EAGAIN'];
  if (!isHeld) return file;
  closeSync(file);
  return undefined;
}
