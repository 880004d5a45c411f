/*
 * Opens a dialog from a link and, once it is confirmed, fetches the export and hands it to the
 * user as a JSON file.
 */
import { useContext, useState } from 'react';
import { AppContext } from '../../foundation/app-context';
import { download } from '../../foundation/download';
import { useScreenTools } from '../../foundation/use-screen-tools';
import { HKWModal, TextButton } from '../../foundation/widgets';
import { Button } from '../../kit';

/** Offers the settings as the file by which an administrator sets them on other computers. */
export function ExportLink({ isDisabled }: { isDisabled?: boolean }) {
  const { t, pushToast } = useScreenTools();
  const { exportConfig } = useContext(AppContext);
  const [isAsking, setAsking] = useState(false);

  // The order matters: an answer without data throws before a file is made or success is
  // announced. The settings test submits the same dialog a second time after such an error.
  const onClickExport = async () => {
    const { success, data } = await exportConfig();
    if (!success || !data) throw new Error(t('configsettings.proxy.error.exp-fetch'));
    // Indented by two spaces, which keeps the file readable.
    download('extra-conf.json', JSON.stringify(data, undefined, 2), 'application/json');
    pushToast({ type: 'Success', message: t('configsettings.proxy.success.export') });
    return true;
  };

  return (
    <>
      <TextButton onClick={() => setAsking(true)}>{t('configsettings.exp-title')}</TextButton>
      {isAsking && (
        <HKWModal
          title={t('configsettings.exp-modal')}
          body={t('configsettings.exp-helper')}
          closeAsCancel
          submitBtn={
            <Button type="submit" disabled={isDisabled}>
              {t('button.export')}
            </Button>
          }
          disableSubmit={() => Boolean(isDisabled)}
          onSubmit={onClickExport}
          onClose={() => setAsking(false)}
        />
      )}
    </>
  );
}
