/** Loaded before a program, lets it take this machine for a Mac. Native libraries have to be this machine's own. */
import 'koffi';

Object.defineProperty(process, 'platform', { value: 'darwin' });
