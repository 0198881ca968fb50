/*
 * Puts a check of the caller around each step of a storage transaction. Reads, writes and settings
 * go through one shared path that checks the caller, finds the live transaction, runs the step and
 * checks again. A caller that fails such a check loses its transaction, whereas an error from the
 * step itself passes through without an abort from that path.
 */
import { declaredSettings, readPluginSettingValue } from '#contracts/plugin-api/packages/contributions/settings.ts';
import { assertPluginCallCurrent } from '../../runtime/broker/contract.ts';
import { createPluginScopePolicy } from '../scope-policy.ts';
import { PluginStorageArgumentError, type PluginStorageActor as Actor, type PluginStorageOwner } from './contract.ts';
import type { PluginStorageTransaction } from './transaction.ts';
import type { PluginStorageTransactions } from './transactions.ts';

export type PluginStorageEffects = ReturnType<typeof createPluginStorageEffects>;

/** What every road to the transactions calls. A caller that is no longer current commits nothing and leaves nothing. */
export function createPluginStorageEffects(
  transactions: PluginStorageTransactions,
  manifestOf: (pluginId: string) => unknown,
) {
  const scopePolicy = createPluginScopePolicy(manifestOf);

  // Aborts before it rethrows, so whoever receives the error finds the transaction already ended
  // and can begin another.
  function orAbort<Answer>(actor: Actor, txId: string, step: () => Answer): Answer {
    try {
      return step();
    } catch (error) {
      transactions.abort(actor, txId);
      throw error;
    }
  }
  const guard = (actor: Actor, txId: string): void => orAbort(actor, txId, () => assertPluginCallCurrent(actor));

  // The second check matters because the step may have run code during which the caller ended; its
  // answer is then withheld and the transaction aborted.
  function run<Answer>(actor: Actor, txId: string, effect: (transaction: PluginStorageTransaction) => Answer): Answer {
    guard(actor, txId);
    const answer = effect(transactions.live(actor, txId));
    guard(actor, txId);
    return answer;
  }

  return {
    run,
    revision: (actor: Actor): string => {
      assertPluginCallCurrent(actor);
      return transactions.revision(actor.pluginId);
    },
    begin: (actor: Actor, expected: string): string => {
      assertPluginCallCurrent(actor);
      const txId = transactions.begin(actor, expected);
      // The transaction exists from here on, so a caller that has ended must have it aborted. The
      // check before it had nothing to abort yet.
      guard(actor, txId);
      return txId;
    },
    read: (actor: Actor, txId: string, path: string) => run(actor, txId, (open) => open.read(path)),
    list: (actor: Actor, txId: string, path: string) => run(actor, txId, (open) => open.list(path)),
    write: (actor: Actor, txId: string, path: string, text: string) =>
      run(actor, txId, (open) => open.write(path, text)),
    remove: (actor: Actor, txId: string, path: string) => run(actor, txId, (open) => open.remove(path)),
    setSetting: (actor: Actor, txId: string, key: string, value: unknown, requested?: unknown) =>
      run(actor, txId, (open) => {
        // A refused scope ends the transaction, unlike the refused value below, which throws
        // without aborting here.
        const scope = orAbort(actor, txId, () => scopePolicy.settingWriteScope(actor.pluginId, key, requested));
        const declared = declaredSettings(manifestOf(actor.pluginId)).find((setting) => setting.key === key);
        // The comparison is by identity: a value is refused as soon as the setting's reader hands
        // back anything else for it. A key that the manifest does not declare skips this check.
        if (declared && readPluginSettingValue(declared, { [key]: value }) !== value) {
          throw new PluginStorageArgumentError('that setting does not take this value');
        }
        open.setSetting({ key, value, scope });
      }),
    commit: (actor: Actor, txId: string) => {
      guard(actor, txId);
      // The check travels into the commit as a callback. None follows afterwards, because a commit
      // whose journal is written is owed in full and an abort could not take it back.
      return transactions.commit(actor, txId, () => assertPluginCallCurrent(actor));
    },
    /** Also for a caller that has ended. */
    abort: (owner: PluginStorageOwner, txId: string): void => transactions.abort(owner, txId),
  };
}
