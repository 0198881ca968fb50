/*
 * Binds the secret methods that a plugin may call to the services that carry them out, once for
 * immediate writes and once for writes inside a storage transaction. Both binders turn the calling
 * actor into a secret actor through `actorOf`, which throws when the plugin may not use secrets.
 * Where a change names a draft, `wireOf` first swaps it for its value, which needs a foreground
 * call. The two differ in what happens to the draft afterwards: an immediate write releases it on
 * success, while a transaction takes note of it and returns it on failure.
 */
import type { PluginSecretChangeWire, WorkerSecretChange } from '#contracts/plugin-api/secrets/changes.ts';
import { binderOf, type PluginMethodBinder } from '../resources/broker/binder.ts';
import type { PluginCallActor } from '../runtime/broker/contract.ts';
import type { PluginStorageSession } from '../storage/transactions/session.ts';
import type { PluginSecretActor } from './contract.ts';
import type { PluginSecrets } from './effects.ts';
import type { PluginSessionSecretDrafts } from './session-drafts.ts';

export interface PluginSecretMethodPorts {
  readonly secrets: PluginSecrets;
  readonly drafts: PluginSessionSecretDrafts;
  /** Throws for a plugin that may not use secrets now. */
  readonly actorOf: (actor: PluginCallActor) => PluginSecretActor;
}

/** A draft becomes its value only inside the person's action. */
function wireOf(actor: PluginCallActor, change: WorkerSecretChange, drafts: PluginSessionSecretDrafts) {
  const { value } = change;
  // Clearing uses no draft, so it passes without the foreground check.
  if ('clear' in value) return { ...change, value } satisfies PluginSecretChangeWire;
  // Must come before `drafts.wire`, so that a call outside the foreground throws before the draft
  // is read.
  actor.assertForeground();
  return { ...change, value: drafts.wire(value.draft) };
}

/** The methods on slots that write at once. */
export function bindMainPluginSecrets({ secrets, drafts, actorOf }: PluginSecretMethodPorts): PluginMethodBinder {
  return binderOf({
    'secrets.ref': (actor, args) => secrets.ref(actorOf(actor), ...args),
    async 'secrets.applyMany'(actor, [changes]) {
      // All drafts are turned into values before anything is applied. If the third of three
      // changes throws here, the first two have not been written either.
      const wires = changes.map((change) => wireOf(actor, change, drafts));
      const applied = await secrets.applyMany(actorOf(actor), wires);
      // Reached only when `applyMany` succeeded. After a failure the drafts are still held, so the
      // plugin can try again with the same ones.
      for (const { value } of changes) if ('draft' in value) drafts.release(value.draft);
      return applied;
    },
    'secrets.revertApply': (actor, [revision]) => secrets.revertApply(actorOf(actor), revision),
    'secrets.deleteRef': (actor, [ref]) => secrets.deleteRef(actorOf(actor), ref),
    'secrets.storeCaptured': (actor, args) => secrets.storeCaptured(actorOf(actor), ...args),
    'secrets.closeCaptured': (actor, [ref]) => secrets.captured.retireCaptured(actor, ref),
    'secrets.importResource'(actor, args) {
      // The permission is used up before the import starts, and nothing here gives it back if the
      // import fails.
      actor.consumePermission();
      return secrets.importResource(actorOf(actor), ...args);
    },
    'secrets.adoptLegacy': (actor, args) => secrets.adoptLegacy(actorOf(actor), ...args),
  });
}

/** The same inside a storage transaction. A gate that refuses leaves the transaction untouched. */
export function bindMainPluginStorageSecrets(
  { secrets: { staging }, drafts, actorOf }: PluginSecretMethodPorts,
  transactions: Pick<PluginStorageSession, 'under' | 'noteDraft' | 'returnDraft'>,
): PluginMethodBinder {
  // Runs a call within the transaction that `ref` names and hands it the secret actor and the
  // transaction's id. The methods below take that pair as `...tx` and put their own arguments
  // after it.
  const under = (actor: PluginCallActor, ref: unknown, call: (actor: PluginSecretActor, txId: string) => unknown) =>
    transactions.under(actor, ref, (_owner, txId) => call(actorOf(actor), txId));
  return binderOf({
    async 'storage.txSecretApply'(actor, [ref, change]) {
      // Comes before `noteDraft`: if the foreground check throws here, the transaction has not
      // heard of the draft and there is nothing to undo.
      const wire = wireOf(actor, change, drafts);
      const draft = 'draft' in change.value ? change.value.draft : null;
      if (draft !== null) transactions.noteDraft(actor, ref, draft);
      try {
        // The `await` keeps a rejected apply inside the `try`. Without it the promise would leave
        // the method and the draft would not be returned.
        return await under(actor, ref, (...tx) => staging.apply(...tx, wire));
      } catch (error) {
        if (draft !== null) transactions.returnDraft(ref, draft);
        throw error;
      }
    },
    'storage.txSecretDelete': (actor, [ref, secret]) => under(actor, ref, (...tx) => staging.delete(...tx, secret)),
    'storage.txSecretStoreCaptured': (actor, [ref, ...rest]) =>
      under(actor, ref, (...tx) => staging.storeCaptured(...tx, ...rest)),
    'storage.txSecretImportResource'(actor, [ref, ...rest]) {
      // Stands outside `under`, so a refused permission throws before the transaction is entered.
      actor.consumePermission();
      return under(actor, ref, (...tx) => staging.importResource(...tx, ...rest));
    },
  });
}
