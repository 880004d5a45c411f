import { useContext, useEffect, useState } from 'react';
import { AppContext } from '../../foundation/app-context';
import { useIPCMessage } from '../../foundation/ipc-context';
import type { CertProfile } from '../../foundation/records/cert-profile';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';

export interface Terms {
  /** Also for a profile without terms. */
  isAccepted: boolean;
  isDeclined: boolean;
  /** Shows them in a window of their own. */
  show(): void;
}

/** The terms that some profiles demand to be accepted. They come up by themselves once. */
export function useTerms({ id, policy }: CertProfile): Terms {
  const { client, pushToast } = useScreenTools();
  const { isOverlay, setIsOverlay } = useContext(AppContext);
  const isRequired = policy.requireAdobeTnc === true;
  const [choice, setChoice] = useState<'accepted' | 'declined'>();
  const [isShowing, setShowing] = useState(false);

  const show = async () => {
    // Set before the answer: the user's choice may be faster.
    setShowing(true);
    try {
      await client.enroll('openTnc', id);
    } catch (error) {
      setShowing(false);
      pushToast({ type: 'Error', message: error });
    }
  };
  useStart(() => isRequired && show(), [isRequired]);

  useIPCMessage(({ from, parameter }) => {
    // Terms also come up for automatic enrollments, which are none of this form's business.
    if (from !== 'TncManager' || !isShowing) return;
    setChoice(parameter.tncAccepted ? 'accepted' : 'declined');
    setShowing(false);
  });

  useEffect(() => {
    if (isOverlay !== isShowing) setIsOverlay(isShowing);
  }, [isOverlay, isShowing, setIsOverlay]);

  return {
    isAccepted: !isRequired || choice === 'accepted',
    isDeclined: choice === 'declined',
    show: () => void show(),
  };
}
