import { waitUntil } from './wait-until';

/** What everybody may ask about the program's own run. */
export const program = {
  /** Its windows close. From here on a failure is nobody's refusal: the PIN window closes with all others. */
  isEnding: false,
};

const PATIENCE = { limitMs: 2_000, pollMs: 100 };

/**
 * Comes before a window that has closed without an answer counts as a refusal. At the end of a desktop session the system
 * may end the browser a moment before the program, and all that is seen of it is that the window has closed.
 */
export async function waitForEnd(): Promise<void> {
  await waitUntil(() => program.isEnding, PATIENCE);
}
