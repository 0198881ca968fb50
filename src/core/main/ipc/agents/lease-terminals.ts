/*
 * Opens interactive terminals for leases and hands out a run token for each, which is later
 * exchanged for a prepared launch. Opening stores the page, plugin and lease under the token;
 * redeeming looks them up, compares them and removes the entry. The leases keep their own record
 * of tokens, and the map here adds which window and plugin each belongs to.
 */
import type { Page } from '#contracts/shared/shell/index.ts';
import type { AgentWorkspaceLeases } from '../../agents/workspace/contract.ts';
import type { PluginFileActor } from '../../plugin-host/resources/contract.ts';
import type { LaunchRedemption, PreparedLaunch } from '../../terminal/launch-contract.ts';

interface PendingTerminal {
  readonly page: Page;
  readonly pluginId: string;
  readonly leaseId: string;
}

/** Terminals in agents' workspaces: each starts in the window and for the plugin that it was opened by, and once. */
export class LeaseTerminals {
  readonly #leases: Pick<AgentWorkspaceLeases, 'status' | 'openInteractive' | 'consumeRunToken' | 'ownsRunToken'>;
  readonly #pending = new Map<string, PendingTerminal>();

  constructor(leases: AgentWorkspaceLeases) {
    this.#leases = leases;
  }

  async open(
    page: Page,
    actor: PluginFileActor,
    ...[leaseId, launch]: Parameters<AgentWorkspaceLeases['openInteractive']>
  ): Promise<string> {
    const { pluginId, installationId } = actor;
    // The status call is the one that takes the plugin's identity; openInteractive gets only the
    // lease id. It must therefore come first and succeed.
    const status = await this.#leases.status({ pluginId, installationId }, leaseId);
    const opened = status.ok ? await this.#leases.openInteractive(leaseId, launch) : status;
    if (!opened.ok) throw Object.assign(new Error(opened.detail), { code: opened.code });
    // The awaits above leave time for the actor to lapse, so it is checked before the token is
    // stored and given out.
    actor.assertCurrent();
    // Tokens that were never redeemed would stay in the map, so each opening drops those that the
    // leases no longer own.
    for (const token of this.#pending.keys()) if (!this.#leases.ownsRunToken(token)) this.#pending.delete(token);
    const { runToken } = opened.value;
    this.#pending.set(runToken, { page, pluginId, leaseId });
    return runToken;
  }

  async redeem({ page, runToken, pluginId }: LaunchRedemption): Promise<PreparedLaunch | null> {
    const pending = this.#pending.get(runToken);
    // An unknown token gives null like a mismatch does. A mismatch leaves the entry, so the
    // rightful window can still redeem it.
    if (pending?.page !== page || pending.pluginId !== pluginId) return null;
    // Removed before the await, so a second call with the same token finds nothing even while the
    // first is running.
    this.#pending.delete(runToken);
    return await this.#leases.consumeRunToken(runToken, pending.leaseId);
  }
}
