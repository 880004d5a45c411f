import koffi, { type TypeObject } from 'koffi';
import { withIcon } from './icon';
import { findWindow } from './other-windows';
import { CoCreateInstance, CoInitializeEx, type Handle } from './system-calls';

const CLASS_TASKBAR_LIST = guid('56fdf344-fd6d-11d0-958a-006097c9a090');
const INTERFACE_TASKBAR_LIST_3 = guid('ea1afb91-9e28-4b86-90e9-9e9f8a5eefaf');
const APARTMENT_THREADED = 2;
const IN_PROCESS = 1;
/** The places of its methods in the interface. */
const HR_INIT = 3;
const SET_OVERLAY_ICON = 18;

const InitMethod = koffi.proto('int32_t HrInit(void *self)');
const OverlayMethod = koffi.proto(
  'int32_t SetOverlayIcon(void *self, void *window, void *icon, str16 description)',
);

/** The buttons on the taskbar, also those of other processes' windows. */
export class Taskbar {
  private list: Handle = null;

  /** Fails where the system does, and when the process has no window of this title. */
  setOverlay(processId: number, title: string, imagePath: string | undefined, description: string): void {
    const window = findWindow(processId, title);
    if (!window) throw new Error(`Process ${processId} has no window "${title}"`);
    const list = this.connect();
    const set = (icon: Handle) =>
      check('SetOverlayIcon', method(list, SET_OVERLAY_ICON, OverlayMethod)(list, window, icon, description));
    if (imagePath) withIcon(imagePath, set);
    else set(null);
  }

  private connect(): Handle {
    if (this.list) return this.list;
    CoInitializeEx(null, APARTMENT_THREADED);
    const instance: [Handle] = [null];
    check(
      'CoCreateInstance',
      CoCreateInstance(CLASS_TASKBAR_LIST, null, IN_PROCESS, INTERFACE_TASKBAR_LIST_3, instance),
    );
    const [list] = instance;
    check('HrInit', method(list, HR_INIT, InitMethod)(list));
    this.list = list;
    return list;
  }
}

/** An object's first member leads to the table of its methods. */
function method(object: Handle, index: number, type: TypeObject): (...args: unknown[]) => number {
  const table = koffi.decode(object, 'void *');
  return koffi.decode(koffi.decode(table, index * 8, 'void *'), type);
}

function check(name: string, result: number): void {
  if (result < 0) throw new Error(`${name} failed with 0x${(result >>> 0).toString(16)}`);
}

/** As it lies in memory: the first three numbers with their lowest byte first. */
function guid(text: string): Buffer {
  const [first, second, third, ...rest] = text.split('-');
  const turned = [first, second, third].map((part) => Buffer.from(part!, 'hex').reverse());
  return Buffer.concat([...turned, Buffer.from(rest.join(''), 'hex')]);
}
