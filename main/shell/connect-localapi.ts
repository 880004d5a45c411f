import { connectProgram } from '../localapi/program';
import { AppContext } from './app-context';

/** Gives the commands the program around them. */
export function connectLocalApi(): void {
  connectProgram(AppContext.getInstance());
}
