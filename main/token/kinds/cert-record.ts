/** What the device token remembers of an issued certificate. Times are ISO 8601 texts in UTC. */
export class CertRecord {
  id = '';
  /** `id` of a `DeviceSetting`. */
  devId = '';
  issuedAt = new Date().toISOString();
  issuerCA = '';
  profileId = '';
  keyStoreId = '';
  tokenId = '';
  accountId = '';
  enrollmentId = '';
  status = '';
  systemType = '';
  extAcctId = '';
  certSerial = '';
  autoEnrolled = false;
  userInput: Record<string, unknown> = {};
  createdAt = new Date().toISOString();

  static fromJSON(json: Partial<CertRecord>): CertRecord {
    return Object.assign(new CertRecord(), json);
  }
}
