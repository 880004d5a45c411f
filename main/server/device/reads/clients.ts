import { HkwWebClient } from '../../client/hkw-web-client';
import { hksHealthCheck } from '../health';

/** The web service, as one registration reaches it. */
export interface Reader {
  client: HkwWebClient;
  deviceId: string;
}

/**
 * One for each usable registration, or only that of `deviceId`, each once its service has said that it works.
 * The first failure ends the whole read: a list without the records of one registration would look complete.
 */
export async function* readers(deviceId?: string): AsyncGenerator<Reader> {
  if (deviceId) {
    await hksHealthCheck(deviceId);
    const client = await HkwWebClient.fromDeviceId(deviceId);
    if (client) yield { client, deviceId };
    return;
  }
  for (const client of await HkwWebClient.getAll()) {
    if (!client.deviceId) continue;
    await hksHealthCheck(client.deviceId);
    yield { client, deviceId: client.deviceId };
  }
}

/** Through the first registration that offers the profile. */
export async function findProfileClient(profileId: string): Promise<HkwWebClient | undefined> {
  const client = await HkwWebClient.fromProfileId(profileId);
  if (!client?.deviceId) return undefined;
  await hksHealthCheck(client.deviceId);
  return client;
}

type Offered = { id: string; deviceIds?: string[] };

/** The record as the last registration that knows it has it, with the ids of all that do. */
export async function readOne<T extends Offered>(
  deviceId: string | undefined,
  read: (client: HkwWebClient) => Promise<T | undefined>,
): Promise<T | undefined> {
  const deviceIds: string[] = [];
  let found: T | undefined;
  for await (const reader of readers(deviceId)) {
    const answer = await read(reader.client);
    if (!answer?.id) continue;
    deviceIds.push(reader.deviceId);
    found = answer;
  }
  return found && { ...found, deviceIds };
}

/** Each record as the first registration has it, with the ids of all that offer it. */
export async function readMerged<T extends Offered>(
  read: (client: HkwWebClient) => Promise<T[]>,
): Promise<T[]> {
  const merged = new Map<string, T>();
  for await (const { client, deviceId } of readers()) {
    for (const record of await read(client)) {
      const kept = merged.get(record.id);
      merged.set(record.id, { ...(kept ?? record), deviceIds: [...(kept?.deviceIds ?? []), deviceId] });
    }
  }
  return [...merged.values()];
}
