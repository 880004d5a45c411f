/*
 * Offers a button whose pop-up shows how to call an API: the method, the way to sign in, the
 * address and the headers. The chosen way to sign in selects the address and headers that are
 * drawn, while the method is common to all. Addresses, header names and given values each get a
 * copy button, and a successful copy is reported up through one callback. Without data the pop-up
 * holds just its heading.
 */
import { faCopy } from '@fortawesome/free-solid-svg-icons';
import { useState } from 'react';
import { controlLocale } from '../control-locales';
import { Button } from '../display/button';
import { Select } from '../form/select';
import { t } from '../i18n';
import { Icon } from '../icon';
import { BarMenu } from '../table/bar-menu';
import { TableFrame } from '../table/table-frame';
import { FormSize, type TableColumn } from '../types';
import { ApiIcon } from './report-icons';
import './reports.css';

export interface ApiHeader {
  /**
   * Also the key of the table's row, so it must be unique within one way to sign in.
   */
  header: string;
  /**
   * When absent or empty, the table shows a hint to insert one's own value, without a copy button.
   */
  value?: string;
}

export interface ApiAuthentication {
  /**
   * Lowered in case before its label is looked up, so API_KEY and api_key both read "API Token".
   */
  authentication_type: string;
  base_url: string;
  headers: ApiHeader[];
}

export interface ApiData {
  method: string;
  authentications: ApiAuthentication[];
}

export interface ApiHelperButtonProps {
  apiData?: ApiData;
  /** Called after a value was copied. Without it the copy buttons do nothing. */
  handleShowNotification?(): void;
}

export function ApiHelperButton({ apiData, handleShowNotification }: ApiHelperButtonProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <BarMenu
      tip={t('table.apiHelper.title', 'API request builder')}
      icon={<ApiIcon />}
      isOpen={isOpen}
      onClick={() => setOpen(!isOpen)}
      onClose={() => setOpen(false)}
    >
      <div className="kit-api-panel">
        <strong>{t('table.apiHelper.header', 'API endpoint')}</strong>
        {apiData && <ApiRequest apiData={apiData} onCopied={handleShowNotification} />}
      </div>
    </BarMenu>
  );
}

/**
 * Expects the type in lower case, as the caller passes it; other spellings get the label for an
 * unknown type.
 */
export function getAuthenticationTypeLabel(type: string): string {
  switch (type) {
    case 'api_key':
      return t('table.apiHelper.authenticationType.api_key', 'API Token');
    case 'client_auth':
      return t('table.apiHelper.authenticationType.client_auth', 'Authentication certificate');
    case 'passcode':
      return t('table.apiHelper.authenticationType.passcode', 'Passcode');
    default:
      return t('table.apiHelper.authenticationType.unknown', 'Unknown Authentication Type');
  }
}

function ApiRequest({ apiData, onCopied }: { apiData: ApiData; onCopied?(): void }) {
  // The index is stored together with the data it was chosen for. After index 2 was picked, a new
  // `apiData` object no longer equals the stored one, so index 0 applies in the same drawing,
  // without an effect to reset it.
  const [choice, setChoice] = useState({ apiData, index: 0 });
  // Other data start again at their first way to sign in.
  const index = choice.apiData === apiData ? choice.index : 0;
  // With no ways to sign in there is nothing at index 0, and the defaults give an empty address
  // and an empty table.
  const { base_url = '', headers = [] } = apiData.authentications[index] ?? {};
  return (
    <dl>
      <dt>{t('table.apiHelper.menuItems.method', 'Method')}</dt>
      <dd>{apiData.method}</dd>
      <dt>{t('table.apiHelper.menuItems.authenticationType', 'Authentication type')}</dt>
      <dd>
        <Select
          size={FormSize.M}
          aria-label={t('table.apiHelper.menuItems.authenticationType', 'Authentication type')}
          value={index}
          options={apiData.authentications.map(({ authentication_type }, value) => ({
            value,
            label: getAuthenticationTypeLabel(authentication_type.toLowerCase()),
          }))}
          onChange={(value: number) => setChoice({ apiData, index: value })}
        />
      </dd>
      <dt>{t('table.apiHelper.menuItems.requestURL', 'Request URL')}</dt>
      <dd>
        <Copyable text={base_url} onCopied={onCopied} />
      </dd>
      <dt>{t('table.apiHelper.menuItems.header', 'Header')}</dt>
      <dd>
        <TableFrame
          columns={getColumns(onCopied)}
          items={headers}
          getRowKey={({ header }) => header}
          meta={{ currentPage: 1, pageSize: headers.length, totalItems: headers.length }}
          onChange={() => {}}
          disableCheckBoxes
          hideSettingsToggle
        />
      </dd>
    </dl>
  );
}

/**
 * Both columns need the callback for their copy buttons, so they are built anew at each drawing.
 */
function getColumns(onCopied?: () => void): TableColumn<ApiHeader>[] {
  return [
    {
      key: 'header',
      title: t('table.apiHelper.tableColumns.key', 'Key'),
      render: ({ header }) => <Copyable text={header} onCopied={onCopied} />,
    },
    {
      key: 'value',
      title: t('table.apiHelper.tableColumns.value', 'Value'),
      render: ({ value }) =>
        value ? (
          <Copyable text={value} onCopied={onCopied} />
        ) : (
          t('table.apiHelper.insertCustomValue', 'Insert custom value')
        ),
    },
  ];
}

function Copyable({ text, onCopied }: { text: string; onCopied?(): void }) {
  const copy = async () => {
    if (!onCopied) return;
    // Writing fails when the browser refuses access, and `navigator.clipboard` is absent outside a
    // secure context; both end in the catch.
    try {
      await navigator.clipboard.writeText(text);
    } catch {
      // Leaving here keeps the owner from announcing a copy that did not take place.
      return;
    }
    onCopied();
  };
  return (
    <>
      {text}{' '}
      <Button
        type="button"
        className="kit-icon-button"
        aria-label={`${controlLocale.Text?.copy} ${text}`}
        onClick={copy}
      >
        <Icon icon={faCopy} />
      </Button>
    </>
  );
}
