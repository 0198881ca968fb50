import type { ProtocolSession } from './protocol.ts';

/** Everything a page could ask the person for. */
const REFUSED = [
  'geolocation',
  'notifications',
  'camera',
  'microphone',
  'midi',
  'display-capture',
  'speaker-selection',
  'nfc',
  'clipboard-read',
  'local-fonts',
  'window-management',
  'idle-detection',
  'storage-access',
  'payment-handler',
  'top-level-storage-access',
  'background-sync',
  'periodic-background-sync',
  'background-fetch',
  'persistent-storage',
  'pointer-lock',
  'keyboard-lock',
  'captured-surface-control',
  'web-app-installation',
  'local-network',
];

/** Refuses permissions and downloads to all pages. */
export function refuseAll(browser: ProtocolSession): void {
  for (const name of REFUSED) {
    // An older or newer browser may not know a name, and then has nothing to refuse.
    browser.ask('Browser.setPermission', { permission: { name }, setting: 'denied' }).catch(() => null);
  }
  browser.tell('Browser.setDownloadBehavior', { behavior: 'deny' });
}

/** Lets pages of one origin reach the host's port, which browsers otherwise ask about. */
export function allowHost(browser: ProtocolSession, origin: string): void {
  const permission = { name: 'loopback-network' };
  browser.ask('Browser.setPermission', { permission, setting: 'granted', origin }).catch(() => null);
}
