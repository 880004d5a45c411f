import { connectProgram } from '../localapi/program';
import { AppContext } from './app-context';
import { askUser } from './question-dialog';

/** Gives the commands the program around them. */
export function connectLocalApi(): void {
  const context = AppContext.getInstance();
  connectProgram({
    version: context.version,
    get activated() {
      return context.activated;
    },
    reloadDashboard: () => context.reloadDashboard(),
    askUser,
  });
}
