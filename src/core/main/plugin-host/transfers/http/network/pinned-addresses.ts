import { lookup } from 'node:dns/promises';
import { isIP } from 'node:net';
import { t } from '#contracts/shared/i18n/translation.ts';
import {
  allowsPrivateDestination,
  BLOCKED_HOSTS,
  blockedAddress,
  type HttpAddressPolicy,
  loopbackAddress,
  nonPublicAddress,
  normalizedHostname,
} from './addresses.ts';

export interface PinnedAddress {
  readonly address: string;
  readonly family: 4 | 6;
}

/** Answers all addresses of a name, in the system's order. */
export type ResolveName = (host: string) => Promise<readonly { readonly address: string; readonly family: number }[]>;

const resolveBySystem: ResolveName = (host) => lookup(host, { all: true, order: 'verbatim' });

/**
 * Where a URL's host is, once and for all: connect to nothing else, since the name may have another answer a moment
 * later. One forbidden address refuses the whole host.
 */
export async function pinnedAddresses(
  url: URL,
  policy: HttpAddressPolicy,
  resolve: ResolveName = resolveBySystem,
): Promise<readonly PinnedAddress[]> {
  const host = normalizedHostname(url);
  const isDeclared = allowsPrivateDestination(url, policy);
  const blocked = (): Error => new Error(t('ipcErrors.httpBlockedHost', { host }));
  const denied = (): Error => new Error(t('ipcErrors.httpPrivateNetworkDenied', { host }));

  const family = isIP(host);
  if (BLOCKED_HOSTS.has(host) || (family !== 0 && blockedAddress(host))) throw blocked();
  if (family !== 0) {
    if (!isDeclared && nonPublicAddress(host)) throw denied();
    return [{ address: host, family: family === 4 ? 4 : 6 }];
  }
  const found = await resolve(host);
  if (found.length === 0) throw new Error(`No address found for ${host}`);
  const addresses = found.map(({ address }) => address);
  if (addresses.some(blockedAddress)) throw blocked();
  if (host === 'localhost' && !addresses.every(loopbackAddress)) throw denied();
  if (!isDeclared && addresses.some(nonPublicAddress)) throw denied();
  return found.map(({ address, family: version }) => ({ address, family: version === 6 ? 6 : 4 }));
}
