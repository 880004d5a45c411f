/*
 * Turns what the parts of a page need into one window size and sends it as a resize message, with
 * width and height as the dependencies of the start hook.
 */
import { useContext } from 'react';
import { IPCMessage } from '../../../common/ipc-message';
import { IPCContext } from '../../foundation/ipc-context';
import { Misc } from '../../foundation/misc';
import { useStart } from '../../foundation/use-screen-tools';

/** What a part of the page adds to the window. */
export interface SizeNeed {
  width?: number;
  height: number;
}

const WIDTH = 480;
const HEIGHT = 400;

/** Keeps the window as large as its parts need it. */
export function useWindowSize(needs: readonly SizeNeed[]): void {
  const { ipcInvoke } = useContext(IPCContext);
  const width = Math.max(WIDTH, ...needs.map((need) => need.width ?? 0));
  const gaps = needs.length > 1 ? (Misc.isWin() ? 50 : 10) : 0;
  // Heights add up while only the largest width counts: needs of 100 and 60 make 400 + 50 + 160 =
  // 610 on Windows and 570 elsewhere.
  const height = needs.reduce((sum, need) => sum + need.height, HEIGHT + gaps);

  useStart(async () => {
    try {
      const message = IPCMessage.create('EnrollWindow', { type: 'Window', event: 'Resize', width, height });
      const { success } = await ipcInvoke(message);
      console.log('IssueSuccess.sendResize():', success);
    } catch (error) {
      console.error('IssueSuccess.sendResize():', error);
    }
  }, [width, height]);
}
