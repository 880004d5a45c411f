import { reserveApiPorts } from './api-ports';
import { setUpKeyStore, signIn, submitRequest, welcomeNewcomer } from './newcomer';

/** Shows the dashboard of somebody who has some certificates, as it is in the running program. */
export async function takePicture(path: string): Promise<void> {
  process.env['LANGUAGE'] = 'en';
  process.env['HKW_API_PORT'] = String(await reserveApiPorts());
  const newcomer = await welcomeNewcomer();
  try {
    const { user } = newcomer;
    await setUpKeyStore(newcomer);
    await signIn(newcomer, 'mara');
    await user.openKeyStore();
    await user.sees('Mara Lindqvist');
    await user.navigate('Certificate profiles');
    await user.rowAction('Email encryption', 'Enroll');
    await submitRequest(newcomer.program, 'Certificate issued');
    await user.openKeyStore();
    await user.sees('Mara Lindqvist');
    // Twice as fine as the window, so that it stays sharp where it is shown.
    await user.page.setViewport({ width: 1000, height: 420, deviceScaleFactor: 2 });
    await user.page.screenshot({ path });
  } finally {
    await newcomer.stop();
  }
}
