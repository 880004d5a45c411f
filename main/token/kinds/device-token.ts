import { HVLToken } from './hvl-token';

/** The token on which the program keeps its own registrations. */
export class DeviceToken extends HVLToken {
  static override readonly LABEL = 'Halvern Device KeyStore';

  override areDuplicatesAllowed(): boolean {
    return false;
  }

  override canInstallCaCertsOnToken(): boolean {
    return false;
  }
}
