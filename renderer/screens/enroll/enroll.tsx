import { useContext, useState } from 'react';
import { AppContext } from '../../foundation/app-context';
import { SmallWindow } from '../../foundation/frame/small-window';
import { Misc } from '../../foundation/misc';
import type { CertProfile, HksCert } from '../../foundation/records/cert-profile';
import type { TokenDto } from '../../foundation/records/token-dto';
import { traced } from '../../foundation/traced';
import { useLatest } from '../../foundation/use-latest';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import { HKWSpinner } from '../../foundation/widgets';
import { explainNoToken, findAllowedTokens } from './allowed-tokens';
import { EnrollForm } from './enroll-form';
import { isOperationType } from './operation';

interface Loaded {
  /** Those of the window's address. The first one is used. */
  profiles: CertProfile[];
  allowedTokens: TokenDto[];
  hksCert?: HksCert;
}

/** The window in which the user enrolls, renews, recovers or resumes a certificate. */
export default function Enroll() {
  const { client, t, pushToast } = useScreenTools();
  const { tokens } = useContext(AppContext);
  const [loaded, setLoaded] = useState<Loaded>();
  const beginLoad = useLatest();

  const query = new URLSearchParams(window.location.search);
  const type = query.get('type') ?? 'enroll';
  const pushError = (message: string) => pushToast({ type: 'Error', message });

  const getProfile = async (profileId: string): Promise<CertProfile> => {
    const profile = await client.certProfile(profileId);
    if (!profile) throw new Error(t('error.profile-not-found'));
    return profile;
  };

  const load = traced('Enroll.load', async (profileIds: string[], hksCertId: string | null) => {
    const isLatest = beginLoad();
    try {
      const profiles: CertProfile[] = [];
      for (const id of profileIds) profiles.push(await getProfile(id));
      // The tokens have changed again meanwhile.
      if (!isLatest()) return;
      const allowedKeyStores = profiles[0]!.policy.allowedKeyStores ?? [];
      const allowedTokens = findAllowedTokens(tokens, allowedKeyStores);
      if (allowedTokens.length === 0) pushError(explainNoToken(allowedKeyStores, t));
      const hksCert = profiles.flatMap(({ hksCerts = [] }) => hksCerts).find(({ id }) => id === hksCertId);
      setLoaded({ profiles, allowedTokens, hksCert });
      if (hksCertId && !hksCert) throw new Error(t('error.not-found'));
    } catch (error) {
      if (isLatest()) pushError(`Error: ${Misc.getErrMsg(error)}`);
    }
  });

  useStart(() => {
    const profileIds = query.get('profileIds');
    if (!profileIds) pushError(t('error.id-not-found'));
    else if (!isOperationType(type)) pushError(t('enroll.invalid-type', { type }));
    else if (tokens.length > 0) void load(profileIds.split(','), query.get('hksCertId'));
  }, [tokens]);

  return (
    <SmallWindow>
      {loaded && isOperationType(type) ? (
        <EnrollForm type={type} {...loaded} isOpenedByPage={query.get('opener') === 'page'} />
      ) : (
        <HKWSpinner />
      )}
    </SmallWindow>
  );
}
