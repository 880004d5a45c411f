export { ConfigManager, getConfig, getPartial, getProxySettings } from './config-manager';
