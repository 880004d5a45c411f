import { randomBytes } from 'node:crypto';
import { pathToFileURL } from 'node:url';
import { NoticeType } from '../../../common/enums';
import { escapeXml } from '../../../platform/desktop/xml';
import { URI_SCHEME } from '../../core/build-settings';
import { BaseCache } from '../../core/cache';
import { Misc } from '../../core/misc';
import type { StoredNotice } from './notice-cache';

/** Outlives a restart, as the notifications do. */
const secrets = new BaseCache<{ text: string }>('noticeSecret');
const SECRET_ID = 'user';

/** Proves that an address of the program's scheme was made here, for the notice of this id. Any web page can open one. */
export function verifierOf(noticeId: string): string {
  return Misc.calcHash('sha256', secretOfUser() + noticeId);
}

function secretOfUser(): string {
  const known = secrets.get(SECRET_ID);
  if (known) return known.text;
  const text = randomBytes(32).toString('hex');
  secrets.set(SECRET_ID, { text });
  secrets.save();
  return text;
}

/** The document by which Windows shows a translated notice. A click comes back as an address of our scheme. */
export function toastXml(
  { id, type, title, message, actionTitle }: StoredNotice,
  imageFolder: string,
): string {
  const addressOf = (event: 'click' | 'action') =>
    escapeXml(`${URI_SCHEME}:/notification/?actionVerifier=${verifierOf(id)}&id=${id}&event=${event}`);
  const image = pathToFileURL(`${imageFolder}hv-blue-256.png`, { windows: true }).href;
  const button =
    type === NoticeType.ActionRequired
      ? `<actions><action content="${escapeXml(actionTitle ?? '')}" activationType="protocol" arguments="${addressOf('action')}"/></actions>`
      : '';
  return [
    `<toast launch="${addressOf('click')}" activationType="protocol">`,
    '<visual><binding template="ToastGeneric">',
    `<image placement="appLogoOverride" hint-crop="circle" src="${escapeXml(image)}"/>`,
    `<text id="1">${escapeXml(title)}</text>`,
    `<text id="2">${escapeXml(message)}</text>`,
    '</binding></visual>',
    button,
    '</toast>',
  ].join('');
}
