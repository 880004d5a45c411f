import { type ComponentType, lazy } from 'react';

type Module<Props> = { default: ComponentType<Props> };

export type LateComponent<Props = object> = ComponentType<Props> & {
  /** Loads the code now, so that the component appears at once when it is needed. */
  preload?(): Promise<void>;
};

/** A component whose code loads when it is first shown, or before through `preload`. */
export function later<Props extends object>(load: () => Promise<Module<Props>>): LateComponent<Props> {
  let loaded: Module<Props> | undefined;
  // A promise never answers at once: React would show a spinner, and then for a third of a second.
  // biome-ignore lint/suspicious/noThenProperty: this is the part of a promise that React asks.
  const takeLoaded = { then: (take: (module: Module<Props>) => unknown) => take(loaded!) };
  const component = lazy(() => (loaded ? (takeLoaded as Promise<Module<Props>>) : load()));
  return Object.assign(component as unknown as ComponentType<Props>, {
    async preload() {
      loaded ??= await load();
    },
  });
}
