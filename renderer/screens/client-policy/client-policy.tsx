/*
 * Requests the client policies when the page opens and shows the first of them as labelled values.
 * The answer goes into the state, and the next render builds from it the map that MapData draws; a
 * failed request is reported as a toast.
 */
import { useState } from 'react';
import type { ClientPolicyRecord } from '../../../common/commands/accounts';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import { HKWSpinner, MapData } from '../../foundation/widgets';

/** Shows the first client policy of the user's account. */
export default function ClientPolicy() {
  const { client, pushToast } = useScreenTools();
  const [policy, setPolicy] = useState<ClientPolicyRecord>();

  useStart(async () => {
    try {
      setPolicy((await client.clientPolicies())[0]);
    } catch (error) {
      pushToast({ type: 'Error', message: error });
    }
  });

  // Stands below the hooks, because React needs the same hooks to run in each render.
  if (!policy) return <HKWSpinner />;
  // The values go in unconverted, hence unknown; showing them is left to MapData.
  const details = new Map<string, unknown>([
    ['Id', policy.id],
    ['Name', policy.name],
    ['Version', policy.version],
    ['Status', policy.valid],
    ['Account Id', policy.accountId],
    ['Auto update', policy.autoUpdate],
    ['Created at', policy.createdAt],
    ['Updated at', policy.updatedAt],
  ]);
  return (
    <>
      <h1>Client policy</h1>
      <MapData data={details} />
    </>
  );
}
