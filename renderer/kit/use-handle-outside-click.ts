import { useWindowEvent } from './use-window-event';

/** Hands every click in the document to `handler`, which decides itself whether it lies outside. */
export function useHandleOutsideClick(handler: (event: MouseEvent) => void): void {
  useWindowEvent(['mousedown'], handler);
}
