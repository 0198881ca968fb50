/**
 * All of this is said to the browser itself: it takes back whatever it was told through a page once that page is gone,
 * and with it what others had said.
 */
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

/** Refuses permissions and downloads to all pages of a context; without one, to those of the windows. */
export function refuseAll(browser: ProtocolSession, browserContextId?: string): void {
  for (const name of REFUSED) {
    // An older or newer browser may not know a name, and then has nothing to refuse.
    browser
      .ask('Browser.setPermission', { permission: { name }, setting: 'denied', browserContextId })
      .catch(() => null);
  }
  browser.tell('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId });
}

/** Whether pages of one origin may reach this machine's ports, which browsers otherwise ask about. */
export async function setHostPermission(
  browser: ProtocolSession,
  origin: string,
  setting: 'granted' | 'denied',
  browserContextId?: string,
): Promise<void> {
  const permission = { name: 'loopback-network' };
  await browser.ask('Browser.setPermission', { permission, setting, origin, browserContextId }).catch(() => null);
}

/** Lets the frames of an origin's pages show servers of the local network. The pages' own requests stay refused. */
export function allowLocalNetwork(browser: ProtocolSession, origin: string): void {
  const permission = { name: 'local-network' };
  browser.ask('Browser.setPermission', { permission, setting: 'granted', origin }).catch(() => null);
}
