/*
 * Lays out the kit's buttons for viewing: one row per state, with one button per ButtonType value
 * in it, then a row of tooltips in both themes. The texts are chosen once, while the module loads,
 * so a change of language needs a reload of the page.
 */
import { faRotateRight } from '@fortawesome/free-solid-svg-icons';
import { Button, ButtonType, Icon, Tooltip } from '../../index';
import { say } from '../say';

export const title = 'Buttons';

/**
 * The Record type makes the compiler ask for a caption as soon as ButtonType gains a value.
 */
const captions: Record<ButtonType, string> = {
  [ButtonType.PRIMARY]: say('Renew', 'Erneuern', '更新'),
  [ButtonType.SECONDARY]: say('Cancel', 'Abbrechen', 'キャンセル'),
  [ButtonType.TERTIARY]: say('Check', 'Prüfen', '確認'),
  [ButtonType.DESTRUCTIVE]: say('Delete', 'Löschen', '削除'),
  [ButtonType.DESTRUCTIVEOUTLINE]: say('Remove', 'Entfernen', '取り外す'),
  [ButtonType.BORDERLESS]: say('Details', 'Einzelheiten', '詳細'),
  [ButtonType.SUCCESS]: say('Accept', 'Annehmen', '承諾'),
};

export default function Buttons() {
  // Each object is spread into the buttons of its row, and its property names become the row's
  // React key ('', 'disabled', 'small', 'icon'). A new state therefore needs a different set of
  // names.
  const rows = [{}, { disabled: true }, { small: true }, { icon: <Icon icon={faRotateRight} /> }];
  return (
    <>
      {rows.map((state) => (
        <div className="demo-row" key={Object.keys(state).join()}>
          {Object.values(ButtonType).map((type) => (
            <Button key={type} type="button" buttonType={type} {...state}>
              {captions[type]}
            </Button>
          ))}
        </div>
      ))}
      <div className="demo-row">
        {(['dark', 'light'] as const).map((theme) => (
          <Tooltip
            key={theme}
            theme={theme}
            title={say('Certificates and keys', 'Zertifikate und Schlüssel', '証明書と鍵')}
          >
            <Button type="button" buttonType="secondary">
              {theme}
            </Button>
          </Tooltip>
        ))}
      </div>
    </>
  );
}
