import { faDownload } from '@fortawesome/free-solid-svg-icons';
import { useContext } from 'react';
import { Icon } from '../../kit';
import { AppContext } from '../app-context';
import type { CertProfile } from '../records/cert-profile';
import { TextButton } from './text-button';

/** Offers each instruction of the profile as a download. */
export function InstructionLinks({ profile }: { profile: CertProfile }) {
  const { dlInstruction } = useContext(AppContext);
  return (
    <ul className="instruction-links">
      {profile.instructions?.map(({ externalId, instructionFileName }) => (
        <li key={externalId}>
          <TextButton onClick={() => void dlInstruction(profile.id, externalId)}>
            <Icon icon={faDownload} /> {String(instructionFileName)}
          </TextButton>
        </li>
      ))}
    </ul>
  );
}
