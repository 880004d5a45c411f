/*
 * Lets the user sign a file with the key of a certificate and copy the resulting signature. The
 * choices live in React state, and whether the dialog can be submitted is worked out from them on
 * each render. Submitting reads the file as base64, derives the signature format from the name of
 * the algorithm and hands both to the client. The signature it returns goes back into state, which
 * also locks the inputs, so one opening of the dialog yields at most one signature.
 */
import { useState } from 'react';
import { KeyTypeStr } from '../../../../common/enums';
import { isPostQuantum } from '../../../../common/key-family';
import { Misc } from '../../../foundation/misc';
import { SignFormat } from '../../../foundation/records/sign-format';
import { traced } from '../../../foundation/traced';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import {
  CertName,
  DropdownSelect,
  FileField,
  HKWModal,
  InfoTip,
  ResultField,
} from '../../../foundation/widgets';
import { Button, Input } from '../../../kit';
import type { CertDialogProps } from '../dialog-props';
import { getSupportedAlgos } from '../signature-algorithms';

/**
 * Counted in UTF-8 bytes, not characters: "é" takes two bytes, so 127 of them (254) fit and 128
 * (256) are too long.
 */
const MAX_CONTEXT_BYTES = 255;
/**
 * A key of another type gets no dropdown, so signAlgo stays empty and the dialog can't be
 * submitted.
 */
const SIGNING_KEYS = [KeyTypeStr.RSA, KeyTypeStr.ECDSA, KeyTypeStr.ML_DSA, KeyTypeStr.SLH_DSA];

/**
 * Works on the lower-cased name. The plain post-quantum names must match exactly, while the
 * pre-hash forms carry a digest behind the prefix: "HASH-ML-DSA-SHA3-256" gives HASH_ML_DSA. A
 * name that fits no test counts as ECDSA, so a new family needs its own line above that return.
 */
function getSignFormatName(algorithm: string): SignFormat {
  const name = algorithm.toLowerCase();
  if (name.includes('rsaencryption')) return SignFormat.RSASSA_PKCS1_V1_5;
  if (name.includes('rsassapss')) return SignFormat.RSASSA_PSS;
  if (name === 'ml-dsa') return SignFormat.ML_DSA;
  if (name === 'slh-dsa') return SignFormat.SLH_DSA;
  if (name.startsWith('hash-ml-dsa')) return SignFormat.HASH_ML_DSA;
  if (name.startsWith('hash-slh-dsa')) return SignFormat.HASH_SLH_DSA;
  return SignFormat.ECDSA;
}

/** Signs the bytes of a file with a certificate's private key, and shows the signature. */
export function SignModal({ token, cert, onClose }: CertDialogProps) {
  const { client, t, pushToast } = useScreenTools();
  const [file, setFile] = useState<File>();
  const [signAlgo, setSignAlgo] = useState('');
  const [context, setContext] = useState('');
  const [signature, setSignature] = useState('');
  // The signature doubles as the flag for being finished. That works because clickSign refuses an
  // empty result before storing it.
  const isDone = signature !== '';
  const isPqcKey = isPostQuantum(cert.keyType);
  const contextLength = new TextEncoder().encode(context).length;
  const isContextTooLong = contextLength > MAX_CONTEXT_BYTES;
  const isDisabled = isDone || !file || !signAlgo || isContextTooLong;

  // Gives true after a failure it has reported, and false after success or when the input isn't
  // ready.
  const clickSign = traced('SignModal.clickSign', async () => {
    if (isDisabled) return false;
    const title = t('gen-sign.title');
    const fail = (message: string) => {
      pushToast({ type: 'Error', title, message });
      return true;
    };
    // An empty file gets a message of its own here, before it is read.
    if (file.size === 0) return fail(t('gen-sign.msg.no-data'));
    const data = await Misc.readFileAsBase64(file);
    if (!data) return fail(t('gen-sign.msg.failed'));
    // A context goes along just for post-quantum keys, and an empty one is left out altogether
    // rather than sent as empty text.
    const options = isPqcKey && context ? { contextb64: Misc.utf8ToBase64(context) } : undefined;
    try {
      const format = getSignFormatName(signAlgo);
      const { datab64 } = await client.sign(token.id, cert.id, signAlgo, format, data, options);
      if (!datab64) return fail(t('gen-sign.msg.failed'));
      setSignature(datab64);
    } catch (error) {
      return fail(t('gen-sign.msg.error', { error: Misc.getErrMsg(error) }));
    }
    pushToast({ type: 'Success', title, message: t('gen-sign.msg.success') });
    return false;
  });

  return (
    <HKWModal
      title={t('gen-sign.title')}
      body={
        <>
          <CertName cert={cert} />
          <FileField disabled={isDone} onChoose={setFile}>
            <InfoTip text={t('gen-sign.label.file-select-tooltip')} />
          </FileField>
          {SIGNING_KEYS.includes(cert.keyType) && (
            <DropdownSelect
              isVerticalDropdown
              label={t('gen-sign.label.algorithm')}
              items={getSupportedAlgos(token, cert.keyType, 'genSign')}
              selectedValue={signAlgo || t('gen-sign.select')}
              selectDisabled={isDone || !file}
              onSelectOption={setSignAlgo}
            />
          )}
          {isPqcKey && (
            <Input
              label={
                <>
                  {t('gen-sign.label.context')}{' '}
                  <InfoTip text={t('gen-sign.label.context-tooltip', { max: MAX_CONTEXT_BYTES })} />
                </>
              }
              placeholder={t('gen-sign.label.context-placeholder')}
              value={context}
              disabled={isDone}
              validateChanges
              validate={() =>
                isContextTooLong
                  ? t('gen-sign.msg.context-too-long', { len: contextLength, max: MAX_CONTEXT_BYTES })
                  : ''
              }
              onChange={({ target }) => setContext(target.value)}
            />
          )}
          <ResultField label={t('gen-sign.label.result')} text={signature} />
        </>
      }
      copyData={signature}
      submitBtn={
        !isDone && (
          <Button type="submit" disabled={isDisabled}>
            {t('gen-sign.title')}
          </Button>
        )
      }
      disableSubmit={() => isDisabled}
      onSubmit={clickSign}
      onClose={onClose}
    />
  );
}
