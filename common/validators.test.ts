/*
 * Runs the validators of network addresses, ports and URLs against tables of inputs, with one
 * group of tests per function. A table entry pairs a function with values that it takes and values
 * that it refuses, and two shared loops at the end make a test of each value. A new edge case
 * therefore needs just one more value in a list.
 */
import { describe, expect, it } from 'vitest';
import {
  isValidIP,
  isValidIPv6,
  isValidPort,
  isValidServer,
  isValidServerName,
  isValidURL,
} from './validators';

/**
 * The longest label that a host name may have: it passes before ".de", while one more "a" makes 64
 * characters and is refused.
 */
const label63 = 'a'.repeat(63);

describe.each([
  {
    test: isValidIP,
    accepts: ['192.168.0.1', '0.0.0.0', '255.255.255.255'],
    refuses: [
      '256.10.20.30',
      '01.2.3.4',
      '1.2.3',
      '1.2.3.4.',
      '1.2.3.4.5',
      ' 1.2.3.4',
      '1.2.3.4\n',
      '',
      undefined,
    ],
  },
  {
    test: isValidIPv6,
    accepts: ['1:2:3:4:5:6:7:8', '::', '::1', 'fe80::', 'FE80::a:1', '1:2:3:4:5:6:7::'],
    refuses: [
      '1:2:3:4:5:6:7',
      '1::2::3',
      ':::',
      '1:2:3:4:5:6:7:8::',
      '1:',
      '12345::',
      '::1.2.3.4',
      'fe80::1%eth0',
      '[::1]',
      '',
    ],
  },
  {
    test: isValidServerName,
    accepts: ['proxy.example-corp.local', 'localhost', '1.2.3', `${label63}.de`],
    refuses: [
      '-proxy.local',
      'proxy-.local',
      'proxy..local',
      'proxy.',
      `${label63}a`,
      '999.10.20.30',
      'a_b',
      '',
      undefined,
    ],
  },
  {
    test: isValidServer,
    accepts: ['::1', '10.0.0.1', 'proxy'],
    refuses: ['256.1.1.1', 'http://proxy', undefined],
  },
  {
    test: isValidPort,
    accepts: ['8080', '0080', 65535, '1'],
    refuses: ['0', '65536', 65536, '80 ', '+80', '80a', '', 80.5, -1, null],
  },
  {
    test: isValidURL,
    accepts: ['http://proxy.local/wpad.dat', 'file:///etc/proxy.pac'],
    refuses: ['proxy.local/wpad.dat', 'http://', '', undefined],
  },
])('$test.name', ({ test, accepts, refuses }) => {
  it.each(accepts)('accepts %j', (value) => expect(test(value)).toBe(true));
  // `toBe` wants exactly false, so a validator that handed back undefined or "" for such input
  // would fail here.
  it.each(refuses)('refuses %j', (value) => expect(test(value)).toBe(false));
});
