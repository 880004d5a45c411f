import { describe, expect, it } from 'vitest';
import { ASN1AttributeType, SDNOidNameMap } from './name-attributes';

describe('attribute types', () => {
  it('have their short names in upper case, and none outside the table', () => {
    expect(SDNOidNameMap.size).toBe(44);
    expect(SDNOidNameMap.get('2.5.4.20')).toBe('TELEPHONENUMBER');
    expect(SDNOidNameMap.get('0.9.2342.19200300.100.1.25')).toBe('DC');
    expect(SDNOidNameMap.has('2.5.4.97')).toBe(false);
  });

  it('are named after their member, the family information aside', () => {
    expect(ASN1AttributeType.CACertificate).toMatchObject({ name: 'id-at-cACertificate', oid: '2.5.4.37' });
    expect(ASN1AttributeType.FamilyInformation.name).toBe('id-at-family-information');
    expect(ASN1AttributeType.IntEmail.oid).toBe('2.5.4.104');
  });
});
