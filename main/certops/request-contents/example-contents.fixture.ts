/** What the user types for the profiles of the test service. */
export const inputs = new Map([
  ['title', 'Engineer'],
  ['organizational-unit', 'Visitors'],
  ['description', 'one\r\ntwo'],
  ['email-address', 'tomas@example.com'],
  ['san-1', 'tomas@example.com'],
  ['san-2', 'a.example.com\nb.example.com'],
  ['badge-number', '31'],
  ['badge-color', 'blue'],
  ['sidext-1', 'S-1-5-21-1-2-3-1001'],
  ['lei-1', '5493001KJTIIGC8Y1R12'],
  ['leirole-1', 'Engineer'],
]);

/**
 * Stands in for profiles without a text of their own in `EXPECTED`, so a newly added example
 * profile is compared with this one first.
 */
const SIMPLE = `CN=Tomas Okafor
  X509v3 Key Usage: critical Digital Signature
  X509v3 Extended Key Usage: TLS Web Client Authentication`;
/**
 * Attributes and extensions stand in the order in which openssl prints them, which is part of the
 * comparison. Line breaks and indentation are free, since `contentsOf` shrinks them. Typed lines
 * show up as separate values: "one\r\ntwo" becomes two descriptions, and `san-2` two DNS names.
 * For extensions that openssl doesn't know it prints the raw bytes, with a dot for an unprintable
 * one: the two dots before the LEI are the tag 0x13 and the length 0x14, which is 20. A change to
 * such a value's length can therefore change the characters before it.
 */
const EXPECTED: Record<string, string> = {
  'Sign-in': `CN=Tomas Okafor,emailAddress=tomas@example.com,O=Example
    X509v3 Key Usage: critical Digital Signature, Key Encipherment
    X509v3 Extended Key Usage: TLS Web Client Authentication, E-mail Protection
    X509v3 Subject Alternative Name: email:tomas@example.com, othername: UPN::tomas@corp.example.com`,
  'Email encryption': `CN=Tomas Okafor,emailAddress=tomas@example.com,O=Example
    X509v3 Key Usage: critical Key Encipherment
    X509v3 Extended Key Usage: E-mail Protection`,
  Documents: `CN=Tomas Okafor,title=Engineer
    X509v3 Key Usage: critical Digital Signature, Non Repudiation`,
  'Visitor network': SIMPLE.replace('Okafor', 'Okafor,OU=Visitors'),
  'All fields': `CN=Tomas Okafor,O=Example,OU=Engineering,OU=Quality,description=one,description=two,emailAddress=tomas@example.com
    X509v3 Key Usage: critical Digital Signature, Key Agreement
    X509v3 Extended Key Usage: TLS Web Client Authentication, Code Signing
    X509v3 Basic Constraints: critical CA:FALSE
    X509v3 Subject Alternative Name: email:tomas@example.com, DNS:a.example.com, DNS:b.example.com,
      IP Address:192.0.2.10, URI:https://www.example.com/, DirName:/CN=Example/O=Example, Inc.,
      Registered ID:1.3.6.1.4.1.99999.7, othername: UPN::tomas@corp.example.com,
      othername: 1.3.6.1.4.1.99999.8::<unsupported>
    X509v3 Issuer Alternative Name: DNS:ca.example.com
    1.3.6.1.4.1.311.25.2: 0%.#. +.....7.......S-1-5-21-1-2-3-1001
    1.3.6.1.4.1.52266.1: ..5493001KJTIIGC8Y1R12
    1.3.6.1.4.1.52266.2: ..Engineer`,
};

/** What openssl reads in the requests for a profile: the subject, then the extensions. */
export const contentsOf = (profile: string) => (EXPECTED[profile] ?? SIMPLE).replace(/\s+/g, ' ');
