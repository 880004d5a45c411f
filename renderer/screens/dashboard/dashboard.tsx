/*
 * Draws a card for each token in the context, one that refreshes the tokens, and a memory chart if
 * there are tokens that call for it. A token card navigates to the token's page. Refreshing sends
 * the command and reports the outcome, while the tokens themselves are read from the context and
 * not from its answer. A spinner replaces the content meanwhile, which takes the clicked card out
 * of the page; useKeptFocus is there for that.
 */
import { faCloud, faDesktop, faRepeat } from '@fortawesome/free-solid-svg-icons';
import { useContext, useState } from 'react';
import { ContextPath } from '../../../common/context-path';
import { AppContext } from '../../foundation/app-context';
import type { TokenDto } from '../../foundation/records/token-dto';
import { traced } from '../../foundation/traced';
import { useKeptFocus } from '../../foundation/use-kept-focus';
import { useScreenTools } from '../../foundation/use-screen-tools';
import { HKWSpinner } from '../../foundation/widgets';
import { Card, CardSizeTypes, HoverTooltip, Icon } from '../../kit';
import { later } from '../../kit/later';
import type { MemoryUsageProps } from './memory-usage';
import { usbDrive } from './usb-drive';
import './dashboard.css';

/** Its charts take long to load, and most users have no such token. */
const MemoryUsage = later<MemoryUsageProps>(async () => (await import('./memory-usage')).default);

/**
 * Looked up by the icon name of a token; a name that isn't listed gets the USB drive.
 */
const ICONS = new Map([
  ['CloudHSM', faCloud],
  ['Desktop', faDesktop],
]);

/** The start page: a card for each token, and how full the hardware tokens are. */
export default function Dashboard() {
  const { tokens, navi } = useContext(AppContext);
  const { client, t, pushToast } = useScreenTools();
  const [isRefreshing, setRefreshing] = useState(false);
  useKeptFocus(isRefreshing);

  const clickRefreshToken = traced('Dashboard.clickRefreshToken', async () => {
    setRefreshing(true);
    try {
      await client.refreshTokens();
      pushToast({ type: 'Success', message: t('dashboard.token-refreshed') });
    } catch (error) {
      pushToast({ type: 'Error', message: error });
    }
    // Reached after success and failure alike, as the catch doesn't throw again. Without it the
    // spinner would never give way to the cards.
    setRefreshing(false);
  });
  // The path "mycomputer" and the id "MACOS-0" lead to /tokens/mycomputer/MACOS-0.
  const clickKeyStore = ({ keyStorePath, id }: TokenDto) =>
    navi(`${ContextPath.TOKENS}/${keyStorePath}/${id}`);

  // If none qualifies, MemoryUsage isn't rendered at all. Its key below joins the ids of all
  // tokens, so adding or removing one mounts it anew and the choice returns to the first. Without
  // the key, the chart would vanish when the chosen token is removed.
  const hardwareTokens = tokens.filter((token) => token.showPieChart());
  return (
    <div className="dashboard">
      <h1>{t('dashboard.title')}</h1>
      {isRefreshing ? (
        <HKWSpinner />
      ) : (
        <>
          <div>
            <h2>{t('dashboard.cert-where')}</h2>
            <p>{t('dashboard.token-select')}</p>
          </div>
          <div className="dashboard-cards">
            {tokens.map((token) => (
              <Card key={token.id} size={CardSizeTypes.SMALL} onClick={() => clickKeyStore(token)}>
                <Icon icon={ICONS.get(token.icon) ?? usbDrive} size="2x" />
                <span>{token.tokenInfo.label}</span>
              </Card>
            ))}
            <HoverTooltip title={t('dashboard.token-refresh-msg')} placement="bottom">
              <Card size={CardSizeTypes.SMALL} onClick={() => void clickRefreshToken()}>
                <Icon icon={faRepeat} size="2x" />
                <span>{t('dashboard.token-refresh')}</span>
              </Card>
            </HoverTooltip>
          </div>
          {hardwareTokens.length > 0 && (
            <MemoryUsage key={tokens.map(({ id }) => id).join()} tokens={hardwareTokens} />
          )}
        </>
      )}
    </div>
  );
}
