import { connectGlckContainers } from '../pki/glck-containers';

/** The program has no GLCK containers yet: it reads none and offers none for an export. */
export function connectGlck(): void {
  connectGlckContainers(undefined);
}
