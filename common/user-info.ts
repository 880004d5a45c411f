/** The web service's record of a signed-in user. Members that it doesn't name stay on the object. */
export class UserInfo {
  id?: string;
  /** Version of the web service that the record comes from. */
  hksVersion = '1.2.0';
  userName?: string;
  name?: string;
  /** The registration of this computer through which the record was read. */
  deviceId?: string;
  accessScope = 'end_user';
  createdAccountId?: string;
  businessUnitId?: string;
  businessUnit?: string;
  systemType?: string;
  externalId?: string;
  email?: string;
  surname?: string;
  givenName?: string;
  title?: string;
  phone?: string;
  friendlyName?: string;
  description?: string;
  locale?: string;
  attributeMap: Record<string, string | string[]> = {};
  endDate?: string;
  createdAt?: string;
  createdBy?: string;
  cachedDate?: Date | string;

  static cast(record: object): UserInfo;
  static cast(record: object | null | undefined): UserInfo | undefined;
  static cast(record: object | null | undefined): UserInfo | undefined {
    return record ? Object.assign(new UserInfo(), record) : undefined;
  }

  static fromJson(text: string): UserInfo | undefined {
    return UserInfo.cast(JSON.parse(text));
  }

  /** What a certificate request takes from the user's record under this name. */
  getValue(key: string): string | string[] | undefined {
    if (['', 'attributeMap', 'endDate', 'cache'].includes(key)) {
      console.warn(`UserInfo.getValue(): unusable key specified=${key}, consider different key`);
      return undefined;
    }
    const own = Object.hasOwn(this, key) ? (this as unknown as Record<string, string>)[key] : undefined;
    if (own) return own;
    return Object.hasOwn(this.attributeMap ?? {}, key) ? this.attributeMap[key] : undefined;
  }
}
