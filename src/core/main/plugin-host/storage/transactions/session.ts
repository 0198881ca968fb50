/*
 * Lets one plugin session use storage transactions through opaque refs, while the transaction id
 * stays with the host. A begin checks the caller, opens the transaction through the effects port
 * and files ref, id, deadline timer and staged drafts in one map. Later calls check the actor,
 * find the record behind the ref and pass the id on to the effects. Commit, abort, deadline, a
 * stale caller, a discarded result and dispose all end in the same release step, which takes the
 * record out of the map first, so that a second release of it does nothing.
 */
import { isPluginOpaqueRef, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import {
  PLUGIN_STORAGE_TX_LIMITS as LIMITS,
  PluginStorageTxError,
  pluginStorageTxError,
} from '#contracts/plugin-api/storage/transactions.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import { binderOf } from '../../resources/broker/binder.ts';
import { mintRef } from '../../resources/ref-table.ts';
import { assertPluginCallCurrent, type PluginCallActor } from '../../runtime/broker/contract.ts';
import type { PluginSessionSecretDrafts } from '../../secrets/session-drafts.ts';
import { PluginScopeError } from '../scope-policy.ts';
import type { PluginStorageActor } from './contract.ts';
import type { PluginStorageEffects } from './effects.ts';

export interface PluginStorageSessionPorts extends Pick<PluginCallActor, 'pluginId' | 'installationId' | 'ownerId'> {
  readonly senderId: number;
  readonly effects: PluginStorageEffects;
  readonly drafts: Pick<PluginSessionSecretDrafts, 'markStaged' | 'unmarkStaged' | 'release'>;
  readonly clock: Clock;
  readonly assertCurrent: () => void;
  readonly onSettingsCommitted: () => void;
  readonly reportFailure: (error: unknown) => void;
}

interface Held {
  readonly dto: PluginRef;
  readonly txId: string;
  readonly timer: CancelTimer;
  /** The handles of the drafts that it staged. */
  readonly drafts: Set<string>;
}

export type PluginStorageSession = ReturnType<typeof createMainPluginStorageSession>;

/** The transactions of one container session, each of which its plugin knows by a ref alone. */
export function createMainPluginStorageSession(ports: PluginStorageSessionPorts) {
  const { pluginId, senderId, effects, drafts } = ports;
  const held = new Map<string, Held>();
  let disposed = false;

  // Says only whose call it is, not whether it is still current, so an abort can pass with this
  // check alone. Once the session is disposed it refuses the session's own actor too.
  function ownsActor(actor: PluginCallActor): void {
    const isOwn = (['pluginId', 'installationId', 'ownerId'] as const).every((name) => actor[name] === ports[name]);
    if (disposed || !isOwn) {
      throw pluginStorageTxError('invalid_storage_tx_ref', 'the transaction belongs to another session');
    }
  }

  function identity(actor: PluginCallActor): void {
    ownsActor(actor);
    assertPluginCallCurrent(actor);
    ports.assertCurrent();
  }

  function owner(actor: PluginCallActor): PluginStorageActor {
    // The check is handed on as a closure, so that the effects can repeat it later in the call.
    return { pluginId, senderId, signal: actor.signal, assertCurrent: () => identity(actor) };
  }

  // Takes any value and answers undefined for what is no ref, an unknown handle or another
  // revision of a known handle. Callers that must not throw can therefore use it directly.
  function find(ref: unknown): Held | undefined {
    if (!isPluginOpaqueRef(ref)) return undefined;
    const record = held.get(ref.handle);
    return record?.dto.revision === ref.revision ? record : undefined;
  }

  function release(record: Held | undefined, committed = false): void {
    // The result of the delete is the guard against a double release. A commit releases as
    // committed and then again in its `finally`; without the guard the second pass would unmark
    // drafts that the first had released.
    if (!record || !held.delete(record.dto.handle)) return;
    record.timer();
    // This runs after a commit as well, so the effects must accept an id that is already closed.
    effects.abort(ports, record.txId);
    for (const handle of record.drafts) {
      // Each draft has its own try, so that one failure is reported and the remaining drafts are
      // still settled.
      try {
        if (committed) drafts.release(handle);
        else drafts.unmarkStaged(handle);
      } catch (error) {
        ports.reportFailure(error);
      }
    }
  }

  // A caller that is no longer current loses the transaction, and gets the error of the identity
  // check.
  function releaseIfStale(actor: PluginCallActor, record: Held): void {
    try {
      identity(actor);
    } catch (error) {
      release(record);
      throw error;
    }
  }

  function resolve(actor: PluginCallActor, ref: unknown): Held {
    // Ownership comes before the lookup, so an actor of another session is refused with the record
    // untouched. Only the session's own actor gets as far as the stale check, which may end the
    // transaction.
    ownsActor(actor);
    const record = find(ref);
    if (!record) throw pluginStorageTxError('invalid_storage_tx_ref', 'no open transaction behind this session handle');
    releaseIfStale(actor, record);
    return record;
  }

  /** A refusal of a current caller leaves the transaction open. */
  async function under<Answer>(
    actor: PluginCallActor,
    ref: unknown,
    call: (owner: PluginStorageActor, txId: string) => Answer | Promise<Answer>,
  ): Promise<Answer> {
    const record = resolve(actor, ref);
    try {
      // Without the `await` a rejected promise would leave this function past the catch below.
      return await call(owner(actor), record.txId);
    } catch (error) {
      // The effects no longer know the id, so keeping the record would only fill a place in the
      // session.
      if (error instanceof PluginStorageTxError && error.code === 'invalid_storage_tx_ref') release(record);
      try {
        // The caller may have gone stale while the call was awaited, which the check in `resolve`
        // could not see.
        releaseIfStale(actor, record);
      } catch {
        // The call's own failure says more.
      }
      throw error;
    }
  }

  const bind = binderOf({
    'storage.revision': (actor) => effects.revision(owner(actor)),
    'storage.txBegin'(actor, [expected]) {
      identity(actor);
      if (held.size >= LIMITS.perSession) {
        throw pluginStorageTxError('storage_transaction_busy', 'a transaction is already open in this plugin session');
      }
      // If this throws, nothing has been filed yet, so a refused begin takes no place in the
      // session.
      const txId = effects.begin(owner(actor), expected);
      const dto = mintRef();
      // The deadline looks the record up by its ref when it fires, because the record is only
      // built on the next line.
      const timer = ports.clock.after(LIMITS.deadlineMs, () => release(find(dto)), { background: true });
      held.set(dto.handle, { dto, txId, timer, drafts: new Set() });
      return dto;
    },
    'storage.txRead': (actor, [ref, path]) => under(actor, ref, (...tx) => effects.read(...tx, path)),
    'storage.txList': (actor, [ref, path]) => under(actor, ref, (...tx) => effects.list(...tx, path)),
    'storage.txWrite': (actor, [ref, path, text]) => under(actor, ref, (...tx) => effects.write(...tx, path, text)),
    'storage.txRemove': (actor, [ref, path]) => under(actor, ref, (...tx) => effects.remove(...tx, path)),
    'storage.txSetSetting': (actor, [ref, key, value, scope]) =>
      under(actor, ref, (...tx) => {
        try {
          effects.setSetting(...tx, key, value, scope);
        } catch (error) {
          // That refusal ends the transaction, and the session must be free to begin another.
          if (error instanceof PluginScopeError) release(find(ref));
          throw error;
        }
      }),
    'storage.txCommit'(actor, [ref]) {
      const record = resolve(actor, ref);
      try {
        const committed = effects.commit(owner(actor), record.txId);
        // Released as committed before the settings callback, so a throw from that callback cannot
        // turn the drafts back into unstaged ones.
        release(record, true);
        if (committed.settings > 0) ports.onSettingsCommitted();
        return committed;
      } finally {
        // Has an effect only when the commit threw: the transaction is over then too, and its
        // drafts are given back.
        release(record);
      }
    },
    'storage.txAbort'(actor, [ref]) {
      // No check that the call is current: a stale caller may still abort. An unknown ref answers
      // false instead of throwing.
      ownsActor(actor);
      const record = find(ref);
      release(record);
      return record !== undefined;
    },
  });

  return {
    bind,
    under,
    /** The draft ends with a commit, and is given back at any other end. */
    noteDraft(actor: PluginCallActor, ref: unknown, handle: string): void {
      // Throws for a closed transaction before the draft is marked as staged.
      resolve(actor, ref).drafts.add(handle);
      drafts.markStaged(handle);
    },
    returnDraft(ref: unknown, handle: string): void {
      // Unmarks only a draft that this transaction still lists, so a repeated return does nothing.
      if (find(ref)?.drafts.delete(handle)) drafts.unmarkStaged(handle);
    },
    /** A begin whose answer never arrived must not use up the session's one transaction. */
    discardResult: (value: unknown): void => release(find(value)),
    dispose(): void {
      // Set before the releases, so that from here on `ownsActor` refuses every call.
      disposed = true;
      for (const record of held.values()) release(record);
    },
  };
}
