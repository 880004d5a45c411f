import { readFileSync } from 'node:fs';
import { CreateIconFromResourceEx, DestroyIcon, GetSystemMetrics, type Handle } from './system-calls';

const SM_CXSMICON = 49;
const ICON_VERSION = 0x00030000;

/** An image file in the size of small icons, for as long as `work` runs: the system makes its own copy. */
export function withIcon<T>(path: string, work: (icon: Handle) => T): T {
  const bytes = readFileSync(path);
  const size = GetSystemMetrics(SM_CXSMICON);
  // Windows takes a PNG file as it is.
  const icon: Handle = CreateIconFromResourceEx(bytes, bytes.length, true, ICON_VERSION, size, size, 0);
  if (!icon) throw new Error(`Windows can't read the image ${path}`);
  try {
    return work(icon);
  } finally {
    DestroyIcon(icon);
  }
}
