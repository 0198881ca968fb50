/*
 * Handles the two channels by which a plugin's scope gains an origin or loses it again. Both first
 * turn the caller's principal into a plugin id through the `http` capability, then work on grants
 * kept by plugin, partition, scope and origin. Granting goes through the manifest and a question
 * to the person, while revoking needs neither.
 */
import type { PluginOriginGranted, PluginOriginRevoked } from '#contracts/plugin-api/http/answers.ts';
import { pluginHttpUrlOrigin } from '#contracts/plugin-api/http/origins.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginHttpChannels as rows } from '#contracts/shared/channels/plugins/http.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { OriginGrantFacts } from '../../plugin-host/permissions/questions.ts';
import type { IpcPluginPrincipals } from '../../plugin-host/principals/principals.ts';
import { ScopedHttpError } from '../../plugin-host/transfers/http/errors.ts';
import type { PluginHttpOriginGrants } from '../../plugin-host/transfers/http/origins/grants.ts';
import { declaredOriginScope } from '../../plugin-host/transfers/http/scoped/prepare.ts';

export interface OriginGrantPorts {
  readonly assertCapability: IpcPluginPrincipals['assertCapability'];
  readonly originGrantPartition: (pluginId: string) => string;
  /**
   * A host may leave out the grants or the question. Granting then fails for an origin that is not
   * fixed, and revoking answers `unchanged`.
   */
  readonly originGrants?: Pick<PluginHttpOriginGrants, 'has' | 'grant' | 'revoke'>;
  /** Whether the person agreed. */
  readonly confirmOriginGrant?: (sender: Page, facts: OriginGrantFacts) => Promise<boolean>;
}

/** The person adds an origin to a scope of a plugin, and the plugin gives it up again. */
export function registerPluginOriginGrantIpc(
  channels: ChannelRegistrar,
  { assertCapability, originGrantPartition, originGrants, confirmOriginGrant }: OriginGrantPorts,
  manifest: (pluginId: string) => unknown,
): void {
  // The checks run from cheapest to dearest, and the person is asked only when the answer would
  // change something.
  async function grant(page: Page, pluginId: string, scopeId: string, url: string): Promise<PluginOriginGranted> {
    const partition = originGrantPartition(pluginId);
    const scope = declaredOriginScope(manifest(pluginId), scopeId);
    const origin = pluginHttpUrlOrigin(url);
    if (origin === null) throw new ScopedHttpError('http_origin_invalid', 'that is not one exact https origin');
    // An origin the manifest already fixes needs no grant, even in a scope that takes no others.
    if (scope.fixed?.includes(origin)) return { outcome: 'unchanged', origin };
    if (scope.allowUserOrigins !== true) {
      throw new ScopedHttpError('http_origin_not_granted', 'this scope takes no origin a person adds');
    }
    if (!originGrants || !confirmOriginGrant) {
      throw new ScopedHttpError('http_origin_not_granted', 'this host adds no origins');
    }
    // Without this, asking for the same origin twice would trouble the person twice.
    if (originGrants.has(pluginId, partition, scopeId, origin)) return { outcome: 'unchanged', origin };
    if (!(await confirmOriginGrant(page, { pluginId, scopeId, origin }))) return { outcome: 'declined', origin };
    // Reached only after a yes. A declined question stores nothing, so the plugin may ask again.
    originGrants.grant(pluginId, partition, scopeId, origin);
    return { outcome: 'granted', origin };
  }

  function revoke(pluginId: string, scopeId: string, url: string): PluginOriginRevoked {
    const partition = originGrantPartition(pluginId);
    const origin = pluginHttpUrlOrigin(url);
    // An invalid address, a missing store and a grant that never existed all come out as
    // `unchanged` instead of an error.
    const removed = origin !== null && originGrants?.revoke(pluginId, partition, scopeId, origin) === true;
    return { outcome: removed ? 'revoked' : 'unchanged' };
  }

  // The plugin id comes from the principal and not from an argument, so a plugin cannot name
  // another one.
  channels.handle(rows.pluginHttpGrantOrigin, ({ page }, principal, scopeId, url) =>
    grant(page, assertCapability(page, principal, 'http'), scopeId, url),
  );
  channels.handle(rows.pluginHttpRevokeOrigin, ({ page }, principal, scopeId, url) =>
    revoke(assertCapability(page, principal, 'http'), scopeId, url),
  );
}
