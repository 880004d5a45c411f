/** What a window's frame shows only after a click. One script: together they load faster than one by one. */
export { Tooltip } from '../kit';
export { OpenMenu } from './frame/open-menu';
export { NoticePanel } from './notices/notice-panel';
export { OpenLinkFailed } from './open-link-failed';
export { HKWModal } from './widgets/hkw-modal';
