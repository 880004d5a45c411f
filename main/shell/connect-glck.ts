/*
 * Backs the glck containers with a `ContainerProcess` built on the script `dist/glck/process.js`
 * below the application folder.
 */
import { join } from 'node:path';
import { appPaths } from '../../platform/host';
import { ContainerProcess } from '../glck/container-process';
import { connectGlckContainers } from '../pki/glck-containers';

export function connectGlck(): void {
  connectGlckContainers(new ContainerProcess(join(appPaths.application, 'dist/glck/process.js')));
}
