class ASN1Object {
  tag = '';
  value = '';
  length = 0;
}

/** An object identifier with the name that the system shows or matches for it. */
export class ASN1ObjectIdentifier extends ASN1Object {
  constructor(
    readonly name: string,
    readonly oid: string,
  ) {
    super();
  }
}
