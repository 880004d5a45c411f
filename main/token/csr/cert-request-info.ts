/** What a certificate request asks for beside its key. */
export interface CertRequestInfo {
  /** In this order. */
  subject?: CertRequestRDN[];
  attributes?: RequestedExtension[];
}

export interface CertRequestRDN {
  oid: string;
  /** The name of an ASN.1 string type. */
  type: string;
  value: string;
}

export interface RequestedExtension {
  oid: string;
  critical: boolean;
  /** Base64 of the DER that extnValue holds. */
  value: string;
}
