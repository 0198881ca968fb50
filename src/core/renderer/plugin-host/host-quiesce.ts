import type { PluginQuiesceNotice, PluginWindowReport } from '#contracts/plugin-api/updates/quiesce.ts';
import type { DeferredActivation } from './activation/deferred/deferred-activation.ts';
import type { PluginFailures } from './activation/contract.ts';
import type { PluginActivationPasses } from './activation/passes/passes.ts';
import type { PluginRuntimeManager } from './activation/runtimes/runtime-manager.ts';

export interface PluginQuiescePorts {
  readonly runtimes: PluginRuntimeManager;
  readonly passes: PluginActivationPasses;
  readonly deferred: DeferredActivation;
  readonly failures: PluginFailures;
}

/** Brings plugins to rest while the host changes them, and starts those again that were running. */
export function createPluginQuiesce({ runtimes, passes, deferred, failures }: PluginQuiescePorts) {
  /** By operation: the plugins that it holds, and whether each was running. */
  const drained = new Map<string, Map<string, boolean>>();

  function presence(order: readonly string[]): PluginWindowReport {
    const present = order.flatMap((id) => runtimes.workers.get(id) ?? []);
    return Object.fromEntries(
      present.map(({ id, actions, refs }) => [
        id,
        { dialogs: Number(actions.hasOpenDialog), drafts: refs.count('SecretDraftRef') },
      ]),
    );
  }

  async function drain({ opId, order }: PluginQuiesceNotice): Promise<PluginWindowReport> {
    const report = presence(order);
    drained.set(opId, drained.get(opId) ?? new Map(order.map((id) => [id, runtimes.workers.has(id)])));
    for (const id of order) runtimes.quiesced.add(id);
    for (const id of order) await runtimes.deactivate(id);
    return report;
  }

  async function release(notice: PluginQuiesceNotice, isListed: boolean): Promise<PluginWindowReport> {
    const { opId, order, committed } = notice;
    const held = drained.get(opId) ?? new Map<string, boolean>();
    drained.delete(opId);
    for (const id of held.keys()) {
      if (![...drained.values()].some((other) => other.has(id))) runtimes.quiesced.delete(id);
      // What has failed was another package, or had other permissions.
      if (committed) failures.delete(id);
    }
    if (!isListed || order.some((id) => deferred.plan.entry(id))) await passes.syncEnabled();
    const resumed = order.filter((id) => held.get(id) && deferred.plan.entry(id));
    await deferred.activateForEvent(resumed);
    // One that was switched off or drained meanwhile has not failed: the host would bring its old package back.
    const cameBack = (id: string): boolean => resumed.includes(id) && deferred.plan.entry(id) !== undefined;
    const reported = order.filter(
      (id) => !runtimes.quiesced.has(id) && (cameBack(id) || runtimes.hasActive(id) || failures.has(id)),
    );
    return Object.fromEntries(reported.map((id) => [id, runtimes.isSound(id) ? 'ready' : 'failed'] as const));
  }

  /** `isListed`: the change has listed the plugins, so only one that may still run needs another plan. */
  return async (notice: PluginQuiesceNotice, isListed = false): Promise<PluginWindowReport> => {
    if (notice.phase === 'presence') return presence(notice.order);
    return notice.phase === 'draining' ? drain(notice) : release(notice, isListed);
  };
}
