import { expect, it } from 'vitest';
import { type CertificateRequest, issue } from '../../testbed/world/certificates';
import { Certificate } from '../pki/certificate';
import { findAuthorities } from './find-authorities';

const make = async (name: string, request: Partial<CertificateRequest> = {}) => {
  const identity = await issue({ subject: [['CN', name]], serial: 1, isCA: true, ...request });
  return { identity, record: Certificate.convert(identity.certificate) };
};

it('takes the chosen authorities along, where all of them count from 1', async () => {
  const root = await make('Root');
  const policy = await make('Policy', { issuer: root.identity, serial: 2 });
  const issuer = await make('Issuer', { issuer: policy.identity, serial: 2 });
  const stranger = await make('Stranger');
  const alice = (await make('Alice', { issuer: issuer.identity, isCA: false })).record;
  const bob = (await make('Bob', { issuer: stranger.identity, isCA: false, serial: 2 })).record;
  const copy = Certificate.convert(issuer.identity.certificate);
  const all = [bob, stranger.record, alice, issuer.record, copy, policy.record, root.record];
  const find = (...chosen: string[]) =>
    findAuthorities(alice, chosen, all).map((found) => found.getSubjectStr());

  expect(find('02', '01', '03')).toEqual(['CN=Issuer', 'CN=Root']);
  expect(find('02', '02', '02')).toEqual(['CN=Issuer', 'CN=Policy']);
  expect(find(root.record.thumbprintSha256)).toEqual(['CN=Root']);
  expect(find(stranger.record.thumbprintSha256, bob.thumbprintSha256)).toEqual(['CN=Stranger']);
  expect(find()).toEqual([]);
});
