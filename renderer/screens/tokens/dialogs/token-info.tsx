/*
 * Shows what a token reports about its mechanisms, module, slot and itself, each in a dialog of
 * its own. The four exported dialogs only pick a record from the token and turn it into rows of
 * label and values. InfoDialog draws these as a table and offers the record behind them for
 * copying. Nothing is fetched or changed here.
 */
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { VersionRecord } from '../../../../common/token';
import { HKWModal } from '../../../foundation/widgets';
import type { TokenDialogProps } from '../dialog-props';
import './token-info.css';

/** The attribute names of these dialogs are those of PKCS#11 and stay English. */

export function MechanismModal(props: TokenDialogProps) {
  // The copied text is made from these records, so it holds the flags as plain numbers, while the
  // table shows them in hexadecimal.
  const { mechanism } = props.token;
  const rows = mechanism.map(({ name, minKeySize, maxKeySize, flags }) => [
    name,
    minKeySize,
    maxKeySize,
    hex(flags),
  ]);
  return (
    <InfoDialog
      {...props}
      title="token.modals.mech-title"
      data={mechanism}
      head={['Name', 'Min', 'Max', 'Flag']}
      rows={rows}
      isLong
    />
  );
}

export function ModuleInfoModal(props: TokenDialogProps) {
  const { module } = props.token;
  // The module can be absent. The rows are then undefined too, and InfoDialog falls back to an
  // empty table instead of failing on a missing field.
  const rows = module && [
    ['Manufacturer ID', module.manufacturerID],
    ['Description', module.libraryDescription],
    ['Cryptoki version', version(module.cryptokiVersion)],
    ['Library version', version(module.libraryVersion)],
    ['Library path', module.lib.libPath],
    ['Flags', hex(module.flags)],
  ];
  return <InfoDialog {...props} title="token.modals.module-title" data={module} rows={rows} />;
}

export function SlotInfoModal(props: TokenDialogProps) {
  const { slotInfo } = props.token;
  const rows = [
    ['Manufacturer ID', slotInfo.manufacturerID],
    ['Description', slotInfo.slotDescription],
    ['Hardware version', version(slotInfo.hardwareVersion)],
    ['Firmware version', version(slotInfo.firmwareVersion)],
    ['Flags', hex(slotInfo.flags)],
  ];
  return <InfoDialog {...props} title="token.modals.slot-title" data={slotInfo} rows={rows} />;
}

export function TokenInfoModal(props: TokenDialogProps) {
  const info = props.token.tokenInfo;
  // Both pairs read as current count, then maximum. One open session of ten, with none of five for
  // writing, shows as "[1,10], RW[0,5]".
  const sessions = `[${info.sessionCount},${info.maxSessionCount}]`;
  const writeSessions = `RW[${info.rwSessionCount},${info.maxRwSessionCount}]`;
  // The type is spelled out because one of the values is JSX, while the others are strings.
  const rows: [string, ReactNode][] = [
    ['Manufacturer ID', info.manufacturerID],
    ['Label', info.label],
    ['Model', info.model],
    ['Serial Number', info.serialNumber],
    ['Hardware version', version(info.hardwareVersion)],
    ['Firmware version', version(info.firmwareVersion)],
    ['PIN length', `Min: ${info.minPinLen}, Max: ${info.maxPinLen}`],
    ['Session count', `${sessions}, ${writeSessions}`],
    [
      'Memory Usage',
      <>
        {`Public: [${info.freePublicMemory},${info.totalPublicMemory}]`}
        <br />
        {`Private: [${info.freePrivateMemory},${info.totalPrivateMemory}]`}
      </>,
    ],
    ['Flags', hex(info.flags)],
  ];
  return <InfoDialog {...props} title="token.modals.info-title" data={info} rows={rows} />;
}

/**
 * The minor number isn't padded: major 2 with minor 40 gives "2.40", and with minor 5 it gives
 * "2.5".
 */
const version = ({ major, minor }: VersionRecord) => `${major}.${minor}`;
/**
 * For example, 1037 becomes "0x40d".
 */
const hex = (flags: number) => `0x${flags.toString(16)}`;

interface InfoDialogProps extends TokenDialogProps {
  /** Key of its text. */
  title: string;
  /** What the user can copy, as JSON text. */
  data: unknown;
  /**
   * Column titles serve as React keys, so they must differ from each other. Without them the table
   * has the two columns for attribute and value.
   */
  head?: string[];
  /**
   * The first cell of a row becomes its heading and its React key, so it must be unique within the
   * table. The cells after it fill the columns from the second on, and should be as many as the
   * remaining titles.
   */
  rows?: ReactNode[][];
  /** Scrolls by itself. */
  isLong?: boolean;
}

/**
 * The title is translated here, with the token's label filled in, so callers pass a key and not a
 * text.
 */
function InfoDialog({
  token,
  title,
  data,
  head = ['Attribute', 'Value'],
  rows = [],
  isLong,
  onClose,
}: InfoDialogProps) {
  const { t } = useTranslation();
  return (
    <HKWModal
      title={t(title, { tokenLabel: token.tokenInfo.label })}
      copyData={JSON.stringify(data, null, 2)}
      onClose={onClose}
      body={
        <div className={isLong ? 'info-table info-table-long' : 'info-table'}>
          <table>
            <thead>
              <tr>
                {head.map((name) => (
                  <th key={name} scope="col">
                    {name}
                  </th>
                ))}
              </tr>
            </thead>
            <tbody>
              {rows.map(([name, ...values]) => (
                <tr key={String(name)}>
                  <th scope="row">{name}</th>
                  {values.map((value, column) => (
                    // biome-ignore lint/suspicious/noArrayIndexKey: a cell is its column.
                    <td key={column}>{value}</td>
                  ))}
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      }
    />
  );
}
