import { readFile } from 'node:fs/promises';
import { extname, format, parse } from 'node:path';
import type { Entry, FileEntry } from '@zip.js/zip.js';
import { Misc } from '../../core/misc';
import { writeWholeFile } from '../../core/whole-file';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import { type ParsedEnvelopedData, parseEnvelopedData, type Recipient } from '../../pki/cms-enveloped';
import { X509 } from '../../pki/x509';

/** A bundle is a zip of the recipient's certificate and a CMS EnvelopedData, which holds a zip in its turn. */
export interface Bundle {
  certificate: Certificate;
  data: ParsedEnvelopedData;
}

export interface SavedZip {
  path: string;
  filecount: number;
}

/** A small archive can hold gigabytes. No more of a CMS message would be read anyway. */
const LONGEST_FILE = 256 * 1024 * 1024;
/** It holds one certificate. */
const LONGEST_PEM = 1024 * 1024;

/** The end record alone, which an empty archive consists of. */
const SMALLEST_ZIP_BYTES = 22;

export async function readBundle(path: string): Promise<Bundle> {
  const { pem, p7m } = await withZip(await readFile(path), extractPemAndP7m);
  if (!pem || !p7m) throw invalid('Missing required PEM or P7M file in SMPB');
  return { data: parseP7m(p7m), certificate: await parsePem(pem) };
}

export function findMatchingRecipient(
  certificate: Certificate,
  { recipients }: ParsedEnvelopedData,
): Recipient {
  const { issuer, serial } = certificate;
  const keyIdentifier = certificate.getSubjectKeyIdentifier();
  const recipient = recipients.find((each) =>
    each.ski === undefined
      ? each.issuer === issuer && each.serial === serial
      : keyIdentifier !== '' && each.ski === keyIdentifier,
  );
  if (recipient) return recipient;
  const subject = certificate.getSubjectStr();
  throw invalid(
    `No matching recipient found in P7M for the provided PEM certificate with subject [${subject}]`,
  );
}

/** Puts the archive beside its bundle. An earlier file of that name goes only when the new one is sound. */
export async function saveDecryptedZip(smpbPath: string, content: Buffer): Promise<SavedZip> {
  if (content.length < SMALLEST_ZIP_BYTES) throw new Error('ZIP file too small or corrupted');
  const filecount = await withZip(content, async (entries) => entries.filter(isFile).length);
  const { dir, name } = parse(smpbPath);
  const path = format({ dir, name, ext: '.zip' });
  writeWholeFile(path, content);
  return { path, filecount };
}

/** Both as base64. */
async function extractPemAndP7m(entries: Entry[]): Promise<{ pem?: string; p7m?: string }> {
  const found: { pem?: string; p7m?: string } = {};
  for (const entry of entries) {
    const extension = extname(entry.filename).toLowerCase();
    if (!isFile(entry) || !['.pem', '.p7m', '.txt'].includes(extension)) {
      throw invalid(`Unknown file type in SMPB:${entry.filename}`);
    }
    if (extension === '.txt') continue;
    const isPem = extension === '.pem';
    const content = await unpack(entry, isPem ? LONGEST_PEM : LONGEST_FILE);
    found[isPem ? 'pem' : 'p7m'] = content.toString('base64');
  }
  return found;
}

/** Counts for itself: the size that an archive states can be a lie. */
async function unpack(entry: FileEntry, longest: number): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  const content = new WritableStream<Uint8Array>({
    write(chunk) {
      length += chunk.length;
      if (length > longest) throw invalid(`File too long in SMPB:${entry.filename}`);
      chunks.push(chunk);
    },
  });
  await entry.getData(content, { checkSignature: true });
  return Buffer.concat(chunks);
}

function parseP7m(datab64: string): ParsedEnvelopedData {
  try {
    return parseEnvelopedData(datab64);
  } catch (error) {
    throw invalid(`Failed to parse P7M content in SMPB: ${Misc.getErrMsg(error)}`);
  }
}

async function parsePem(datab64: string): Promise<Certificate> {
  const { certs, error } = await X509.parse(datab64);
  const [certificate] = certs;
  if (!certificate || certs.length > 1) throw invalid(`Failed to parse PEM certificate in SMPB: ${error}`);
  return certificate;
}

const invalid = (errorReason: string) => new Error(t('dialog.smpb.error.invalid-smpb', { errorReason }));

const isFile = (entry: Entry): entry is FileEntry => !entry.directory;

async function withZip<T>(content: Uint8Array, work: (entries: Entry[]) => Promise<T>): Promise<T> {
  const { Uint8ArrayReader, ZipReader } = await import('@zip.js/zip.js');
  const zip = new ZipReader(new Uint8ArrayReader(content));
  try {
    return await work(await zip.getEntries());
  } finally {
    await zip.close();
  }
}
