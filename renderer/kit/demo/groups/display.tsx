/*
 * Shows the kit's display controls: banners, tags, spinners, cards, the copy button, a pie chart
 * and accordions. Where a control can be clicked, its handler changes local state which is printed
 * in an output element, so the effect of a click can be read from the page. The sample texts are
 * built once at load and shared between the controls. The accordions have a component of their
 * own, so their event log is apart from the count of card clicks.
 */
import { faFileLines, faRotateRight } from '@fortawesome/free-solid-svg-icons';
import { useState } from 'react';
import {
  Accordion,
  type AccordionPanel,
  AccordionTypes,
  Card,
  CardSizeTypes,
  CopyToClipboard,
  Icon,
  PageLevelBanner,
  PageLevelBannerType,
  PieChart,
  Spinner,
  SpinnerColorTypes,
  Tag,
  TagType,
} from '../../index';
import { tokens } from '../../theme';
import { say } from '../say';

export const title = 'Display';

const message = say(
  'Change the PIN of this token before its first use.',
  'Ändern Sie die PIN dieses Tokens vor der ersten Verwendung.',
  '最初に使用する前に、このトークンの PIN を変更してください。',
);
const heading = say('A new PIN is needed', 'Eine neue PIN ist nötig', '新しい PIN が必要です');
/**
 * Keyed by the enum's values, so a new TagType doesn't compile without a text. The panels below
 * borrow some of these texts as headlines.
 */
const states: Record<TagType, string> = {
  [TagType.ACTIVE]: say('Valid', 'Gültig', '有効'),
  [TagType.INFO]: say('Pending', 'Ausstehend', '保留中'),
  [TagType.WARNING]: say('Expires soon', 'Läuft bald ab', 'まもなく期限切れ'),
  [TagType.INACTIVE]: say('Inactive', 'Inaktiv', '無効'),
  [TagType.DANGER]: say('Revoked', 'Widerrufen', '失効'),
};

/**
 * The accordion puts an action's icon into a button without adding a label. The hidden text inside
 * the icon is what gives that button a name for screen readers.
 */
const renew = (
  <>
    <Icon icon={faRotateRight} />
    <span className="kit-visually-hidden">{say('Renew', 'Erneuern', '更新')}</span>
  </>
);

/**
 * Uses one list of panels for three accordions, which therefore write to the same event log. The
 * standard one gets the whole list; the bordered and tiled ones get the first two panels and open
 * one at a time.
 */
function Panels() {
  const [events, setEvents] = useState<string[]>([]);
  // Called while the panels are built, it returns the handler that later appends the name. The
  // updater form adds to the latest list, so clicking edit and then the headline gives
  // 'edit,headline' even if both handlers come from the same render.
  const note = (name: string) => () => setEvents((all) => [...all, name]);
  // The key '1' matches the accordion's default open key, so the first panel starts open. Panels 3
  // and 4 can't be toggled, one being disabled and the other not collapsible, and since their keys
  // aren't open at the start, their view stays closed.
  const panels: AccordionPanel[] = [
    {
      key: '1',
      anchorId: 'first',
      headline: say('Certificate', 'Zertifikat', '証明書'),
      managerIcon: <Icon icon={faFileLines} />,
      tag: <Tag>{states.active}</Tag>,
      description: say('Issued to Kim Sato', 'Ausgestellt für Kim Sato', '佐藤キム宛に発行'),
      onEdit: note('edit'),
      view: <p>{message}</p>,
    },
    {
      key: '2',
      anchorId: 'second',
      headline: say('Keys', 'Schlüssel', '鍵'),
      headlineUrl: '#keys',
      onHeadlineClick: note('headline'),
      onEdit: note('edit 2'),
      actions: [{ icon: renew, onClick: note('action') }],
      overflowMenu: [
        { key: 'export', label: say('Export', 'Exportieren', 'エクスポート'), onClick: note('menu') },
      ],
      view: <p>{heading}</p>,
    },
    { key: '3', anchorId: 'third', headline: states.inactive, disablePanel: true, view: message },
    { key: '4', anchorId: 'fourth', headline: states.info, notCollapsible: true, view: message },
  ];
  // The copies drop anchorId because it becomes an element id: with it, 'first' and 'second' would
  // occur three times in the page.
  return (
    <>
      <div id="accordion">
        <Accordion accordionData={panels} />
      </div>
      <output id="accordion-events">{events.join()}</output>
      {[AccordionTypes.BORDERED, AccordionTypes.TILED].map((type) => (
        <div id={`accordion-${type}`} key={type}>
          <Accordion
            accordionData={panels.slice(0, 2).map((panel) => ({ ...panel, anchorId: undefined }))}
            type={type}
            oneByOne
          />
        </div>
      ))}
    </>
  );
}

export default function Display() {
  // Counts clicks on the cards together. The large card gets no onClick, which shows a card that
  // can't be clicked next to those that can.
  const [clicks, setClicks] = useState(0);
  // Banners, tags, spinners and cards are drawn from the enums' values, so a new value appears
  // here by itself. White spinners get a shaded background, as they would not stand out on a white
  // page. The second slice of the chart names no colour, to show what the chart picks itself.
  return (
    <>
      {Object.values(PageLevelBannerType).map((type) => (
        <PageLevelBanner key={type} bannerType={type} title={heading} description={message} showDismissIcon />
      ))}
      <div className="demo-row">
        {Object.values(TagType).map((type) => (
          <Tag key={type} type={type}>
            {states[type]}
          </Tag>
        ))}
        {Object.values(SpinnerColorTypes).map((color) => (
          <div
            key={color}
            style={{ padding: 8, background: color === 'white' ? 'var(--color-shade)' : undefined }}
          >
            <Spinner color={color} /> <Spinner color={color} size="sm" alignment="left" />
          </div>
        ))}
      </div>
      <div className="demo-row">
        {Object.values(CardSizeTypes).map((size) => (
          <Card
            key={size}
            size={size}
            header={
              <h3>{say('Software key store', 'Software-Schlüsselspeicher', 'ソフトウェア鍵ストア')}</h3>
            }
            content={<p>{states.active}</p>}
            onClick={size === CardSizeTypes.LARGE ? undefined : () => setClicks((count) => count + 1)}
          />
        ))}
        <output id="card-clicks">{clicks}</output>
      </div>
      <div style={{ maxWidth: 450 }}>
        <CopyToClipboard
          valueToBeCopied={4711}
          toolTipMessage={say('Click to copy', 'Zum Kopieren klicken', 'クリックしてコピー')}
          copiedToolTipMessage={say('Copied', 'Kopiert', 'コピーしました')}
        />
      </div>
      <div id="chart" style={{ width: 500, height: 280 }}>
        <PieChart
          data={[
            { name: say('Used', 'Belegt', '使用中'), value: 30, color: tokens.color.blue },
            { name: say('Free', 'Frei', '空き'), value: 70 },
          ]}
          radius={90}
        />
      </div>
      <Panels />
    </>
  );
}
