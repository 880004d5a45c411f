import { createContext } from 'react';

export type ToastType = 'Info' | 'Success' | 'Warning' | 'Error';

export interface Toast {
  /** "Info" unless said otherwise. */
  type?: ToastType;
  /** Without one the message stands in its place. */
  title?: string;
  /** A text, or whatever was thrown. */
  message: unknown;
  /** Milliseconds; 10 seconds unless said otherwise, 0 or less until the user closes it. */
  delay?: number;
  /** Says what has begun or must be mended first, and gives way as soon as there is more to say. */
  isPassing?: boolean;
  /** For people who listen alone: the others see what has happened. */
  isUnseen?: boolean;
}

/** The toast in sight. */
export const ShownToastContext = createContext<Toast | undefined>(undefined);

export interface ToastContextValue {
  /** Shows the toast once those before it have gone. */
  pushToast(toast: Toast): void;
}

/** Outside a `ToastProvider`, as in the terms window, nothing is shown. */
export const ToastContext = createContext<ToastContextValue>({ pushToast() {} });
