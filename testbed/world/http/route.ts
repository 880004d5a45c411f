import type { World } from '../world';
import type { Call } from './call';

/** One line of a service's table. A handler answers with a JSON value, or with a whole `Reply`. */
export interface Route {
  method: 'GET' | 'POST' | 'PUT';
  /** Segments that begin with a colon are open. */
  path: string;
  handle: (world: World, call: Call) => unknown;
}

/** The open segments of the path when the route fits. */
export function match(route: Pick<Route, 'method' | 'path'>, method: string, pathname: string) {
  const wanted = route.path.split('/');
  const given = pathname.split('/');
  if (route.method !== method || wanted.length !== given.length) return undefined;
  const open: Record<string, string> = {};
  for (const [i, part] of wanted.entries()) {
    if (part.startsWith(':')) open[part.slice(1)] = decodeURIComponent(given[i]!);
    else if (part !== given[i]) return undefined;
  }
  return open;
}
