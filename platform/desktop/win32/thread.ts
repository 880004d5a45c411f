import { parentPort, receiveMessageOnPort, workerData } from 'node:worker_threads';
import koffi from 'koffi';
import { letOthersToFront } from './foreground';
import { keepAbove } from './other-windows';
import { chooseFromMenu } from './popup-menu';
import {
  CreateWindowEx,
  DefWindowProc,
  DispatchMessage,
  EndMenu,
  GetMessage,
  type Handle,
  RegisterWindowMessage,
  SetCurrentProcessExplicitAppUserModelID,
  SetProcessDPIAware,
  SetWindowLongPtr,
} from './system-calls';
import { Taskbar } from './taskbar';
import {
  CLOSED,
  CLOSING,
  type ThreadData,
  type ThreadMessage,
  type ThreadRequest,
  WINDOW,
  WM_CLOSE,
  WM_REQUEST,
} from './thread-messages';
import { TrayIcon } from './tray-icon';

/**
 * A thread that does nothing but wait for Windows, which reports to a window, and to its own thread alone. The main
 * thread never waits for the system this way.
 */

const WM_ENDSESSION = 0x0016;
const WM_LBUTTONUP = 0x0202;
const WM_RBUTTONUP = 0x0205;
const WM_TRAY = WM_REQUEST + 1;
const NIN_BALLOONUSERCLICK = 0x0405;
const CLICKS = [WM_LBUTTONUP, WM_RBUTTONUP, NIN_BALLOONUSERCLICK];
const GWLP_WNDPROC = -4;
const WS_POPUP = 0x80000000;
/** Windows gives programs no longer to end in order. */
const SESSION_END_MS = 5_000;

const port = parentPort!;
const { name, appId, state }: ThreadData = workerData;
const tell = (message: ThreadMessage) => port.postMessage(message);

SetCurrentProcessExplicitAppUserModelID(appId);
// On a screen with a larger scale, Windows would draw icon and menu small and stretch the picture.
SetProcessDPIAware();
/** Every window hears of it when the taskbar has started, or started again. */
const taskbarCreated: number = RegisterWindowMessage('TaskbarCreated');
const window: bigint = CreateWindowEx(0, 'STATIC', name, WS_POPUP, 0, 0, 0, 0, null, null, null, null);
const trayIcon = new TrayIcon(window, WM_TRAY);
const taskbar = new Taskbar();

function answer(request: ThreadRequest): number {
  switch (request.kind) {
    case 'tray':
      return Number(trayIcon.show(request.imagePath, request.toolTip));
    case 'balloon':
      return Number(trayIcon.showBalloon(request.title, request.body));
    case 'menu':
      return chooseFromMenu(window, request.entries);
    case 'overlay':
      taskbar.setOverlay(request.processId, request.title, request.imagePath, request.description);
      return 0;
    case 'above':
      return Number(keepAbove(request.processId, request.title, request.isAbove));
  }
}

function takeRequests(): void {
  for (;;) {
    const received = receiveMessageOnPort(port);
    if (!received) return;
    const { id, request } = received.message as { id: number; request: ThreadRequest };
    try {
      tell({ kind: 'answer', id, value: answer(request) });
    } catch (error) {
      tell({ kind: 'failure', id, error: (error as Error).message });
    }
  }
}

/** While a menu is open, the system calls this from within the call that shows it. */
function onMessage(target: Handle, message: number, wParam: number, lParam: number): number {
  switch (message) {
    case WM_REQUEST:
      takeRequests();
      return 0;
    case WM_TRAY:
      if (CLICKS.includes(lParam)) letOthersToFront();
      if (lParam === WM_LBUTTONUP) tell({ kind: 'event', name: 'click' });
      if (lParam === WM_RBUTTONUP) tell({ kind: 'event', name: 'context-menu' });
      if (lParam === NIN_BALLOONUSERCLICK) tell({ kind: 'event', name: 'balloon-click' });
      return 0;
    case taskbarCreated:
      tell({ kind: 'event', name: 'taskbar' });
      return 0;
    case WM_ENDSESSION:
      if (wParam === 0) return 0;
      tell({ kind: 'event', name: 'session-end' });
      // The process may be ended as soon as this returns.
      Atomics.wait(state, CLOSING, 0n, SESSION_END_MS);
      return 0;
    case WM_CLOSE:
      EndMenu();
      return 0;
    default:
      return DefWindowProc(target, message, wParam, lParam);
  }
}

const Procedure = koffi.proto(
  'intptr_t WindowProcedure(void *window, uint32_t message, uintptr_t wParam, intptr_t lParam)',
);
const formerProcedure: Handle = SetWindowLongPtr(
  window,
  GWLP_WNDPROC,
  koffi.register(onMessage, koffi.pointer(Procedure)),
);

Atomics.store(state, WINDOW, window);
takeRequests();
const message = {};
while (Atomics.load(state, CLOSING) === 0n && GetMessage(message, null, 0, 0) > 0) DispatchMessage(message);
trayIcon.remove();
// Windows still has a message for it when the thread ends. Nobody would answer here any more, and the process could hang.
SetWindowLongPtr(window, GWLP_WNDPROC, formerProcedure);
Atomics.store(state, CLOSED, 1n);
Atomics.notify(state, CLOSED);
