import { randomBytes } from 'node:crypto';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';

/** Older ones are refused as unknown instead of as revoked. */
const MAX_REMEMBERED_REVOCATIONS = 1024;

export interface PrincipalRevocation {
  readonly pluginId: string;
  readonly reason: string;
  /** How often the bearer was presented since. */
  refusals: number;
}

interface WindowBearers {
  readonly byPlugin: Map<string, PluginPrincipal>;
  readonly live: Map<PluginPrincipal, string>;
  readonly revoked: Map<PluginPrincipal, PrincipalRevocation>;
}

/** The bearers by which windows name their plugins. Each stands for one plugin in one life of one window's page. */
export class PluginPrincipalRegistry {
  readonly #windows = new WeakMap<Page, WindowBearers>();

  /** A plugin keeps its live bearer. */
  issue(sender: Page, pluginId: string): PluginPrincipal {
    const bearers = this.#windows.get(sender) ?? { byPlugin: new Map(), live: new Map(), revoked: new Map() };
    this.#windows.set(sender, bearers);
    const bearer: PluginPrincipal = bearers.byPlugin.get(pluginId) ?? randomBytes(32).toString('base64url');
    bearers.byPlugin.set(pluginId, bearer);
    bearers.live.set(bearer, pluginId);
    return bearer;
  }

  resolve(owner: Page, bearer: PluginPrincipal): string | null {
    return this.#windows.get(owner)?.live.get(bearer) ?? null;
  }

  revocationOf(owner: Page, bearer: PluginPrincipal): PrincipalRevocation | null {
    return this.#windows.get(owner)?.revoked.get(bearer) ?? null;
  }

  /** Answers whether a bearer was live. */
  revoke(owner: Page, pluginId: string, reason: string): boolean {
    const bearers = this.#windows.get(owner);
    const bearer = bearers?.byPlugin.get(pluginId);
    if (!bearers || bearer === undefined) return false;
    const { byPlugin, live, revoked } = bearers;
    byPlugin.delete(pluginId);
    live.delete(bearer);
    if (revoked.size >= MAX_REMEMBERED_REVOCATIONS) revoked.delete(revoked.keys().next().value!);
    revoked.set(bearer, { pluginId, reason, refusals: 0 });
    return true;
  }

  /** Revokes the bearers of all other plugins, and answers their ids. */
  reconcile(sender: Page, eligible: ReadonlySet<string>): string[] {
    const dropped = this.activePluginIds(sender).filter((pluginId) => !eligible.has(pluginId));
    for (const pluginId of dropped) this.revoke(sender, pluginId, 'reconcile');
    return dropped;
  }

  activePluginIds(sender: Page): string[] {
    return [...(this.#windows.get(sender)?.byPlugin.keys() ?? [])];
  }

  /** Answers the plugins that had a bearer. */
  clear(sender: Page): string[] {
    const held = this.activePluginIds(sender);
    this.#windows.delete(sender);
    return held;
  }
}
