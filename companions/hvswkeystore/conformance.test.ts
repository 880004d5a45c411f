import { describeCryptoki } from '../../platform/cryptoki/conformance';
import { createCryptoki } from '.';

describeCryptoki('The software key store', () => createCryptoki('hvswkeystore.dylib'));
