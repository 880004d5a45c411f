/** What a window's frame shows only after a click. One script: together they load faster than one by one. */
export { Tooltip } from '../kit';
export { OpenMenu } from './frame/open-menu';
export { Notifications } from './notices/notifications';
export { OpenLinkFailed } from './open-link-failed';
export { HKWModal } from './widgets/hkw-modal';
