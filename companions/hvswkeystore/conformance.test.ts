/*
 * Runs the shared Cryptoki conformance tests against the software key store.
 */
import { describeCryptoki } from '../../platform/cryptoki/conformance.fixture';
import { createCryptoki } from '.';

describeCryptoki('The software key store', () => createCryptoki('hvswkeystore.dylib'));
