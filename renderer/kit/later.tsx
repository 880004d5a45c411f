import { type ComponentType, useEffect, useState } from 'react';

/** A component that may have to load first. */
export type MaybeLater<Props = object> = ComponentType<Props> & { load?(): Promise<void> };

/**
 * A component whose script loads when it is first shown, or before that by `load`; from then on it is drawn at once.
 * React's own way holds back what comes later for a third of a second.
 */
export function later<Props extends object>(find: () => Promise<ComponentType<Props>>): MaybeLater<Props> {
  let Found: ComponentType<Props> | undefined;
  const load = async () => {
    Found ??= await find();
  };
  // biome-ignore lint/correctness/noComponentHookFactories: called once for each component, outside all others.
  function Later(props: Props) {
    const [Content, setContent] = useState(() => Found);
    useEffect(() => {
      void load().then(() => setContent(() => Found));
    }, []);
    return Content && <Content {...props} />;
  }
  return Object.assign(Later, { load });
}
