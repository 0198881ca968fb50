/*
 * Writes plugin secrets straight into one secrets file and can put such a write back for a limited
 * time. Reads of the present blobs and the choice of new ones both happen inside the store's
 * transaction, through `#transact`. `apply` answers an undo record beside its staged changes, but
 * that record counts for nothing until `remember` files it under a revision. `revert` then finds
 * it by that revision and restores the entries that still hold what the apply wrote.
 */
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { locationKey, type SecretLocation, type SecretsStore } from '../../settings/secrets/secrets-store.ts';
import { assertPluginCallCurrent } from '../runtime/broker/contract.ts';
import type { StagedSecretChange } from '../storage/transactions/contract.ts';
import type { PluginSecretActor, PluginSecretChange } from './contract.ts';
import type { PluginSecretCoordinates } from './coordinates.ts';
import { PluginSecretError } from './errors.ts';
import { SecretHoldings } from './holdings.ts';
import { MAX_REVERTS_PER_PLUGIN, PLUGIN_SECRET_REVERT_MS } from './limits.ts';

/**
 * One location serves all entries, so putting them back is again a single transaction on a single
 * file.
 */
interface Revert {
  readonly location: SecretLocation;
  /** Blobs; null where the key held nothing. */
  readonly entries: readonly { readonly key: string; readonly before: string | null; readonly after: string | null }[];
}

export interface DirectWritePorts {
  readonly store: SecretsStore;
  readonly coordinates: PluginSecretCoordinates;
  readonly clock: Clock;
  readonly manifestFor: (pluginId: string) => unknown;
  readonly onDispatchedEffect: (pluginId: string) => void;
}

/** Changes of slots outside a storage transaction. Each is planned and written under the lease of its one file. */
export class PluginSecretDirectWrites {
  readonly #ports: DirectWritePorts;
  readonly #reverts = new SecretHoldings<Revert>();

  constructor(ports: DirectWritePorts) {
    this.#ports = ports;
  }

  /** All or none. */
  async apply(actor: PluginSecretActor, changes: readonly PluginSecretChange[]) {
    const { store, coordinates, manifestFor } = this.#ports;
    const location = sharedLocation(changes);
    const staged: StagedSecretChange[] = [];
    const entries: Revert['entries'][number][] = [];
    await this.#transact(actor, location, () => {
      // `staged` is handed over while it grows, so each change is staged with the earlier ones of
      // this apply in view.
      for (const change of changes) staged.push(coordinates.stage(manifestFor(actor.pluginId), change, staged));
      for (const { key, blob: after } of staged) {
        // An absent key reads as null, the same mark that a deletion carries, so the two compare
        // as equal below.
        const before = store.storedBlob(location, key) ?? null;
        // An undefined blob means nothing to write. Deleting a key that is already absent gives
        // null against null and leaves no entry either, so the revert has nothing to do for it.
        if (after !== undefined && after !== before) entries.push({ key, before, after });
      }
      return entries.map(({ key, after }) => ({ key, blob: after }));
    });
    return { staged, revert: { location, entries } };
  }

  /** Answers the revision by which the apply can be put back. */
  remember(actor: PluginSecretActor, revert: Revert): string {
    const revision = mintPluginRefHandle();
    // Room is made before the add: with 8 held and a ceiling of 8, 8 + 1 - 8 = 1, so the oldest
    // one goes.
    this.#reverts.makeRoom(actor, MAX_REVERTS_PER_PLUGIN);
    this.#reverts.add(actor, revision, revert, { clock: this.#ports.clock, ms: PLUGIN_SECRET_REVERT_MS });
    return revision;
  }

  /** What somebody changed since stays, and the rest is put back all the same. */
  async revert(actor: PluginSecretActor, revision: string): Promise<'reverted' | 'conflict'> {
    const revert = this.#reverts.find(actor, revision);
    // An expired, displaced or used revision and one of another holder all end here alike.
    if (!revert) throw new PluginSecretError('secret_revision_conflict', 'that apply cannot be put back');
    const { location, entries } = revert;
    let untouched = entries;
    await this.#transact(actor, location, () => {
      // If A and B were applied and B has another blob by now, only A goes back and the answer is
      // 'conflict'.
      untouched = entries.filter(({ key, after }) => (this.#ports.store.storedBlob(location, key) ?? null) === after);
      return untouched.map(({ key, before }) => ({ key, blob: before }));
    });
    // Reached only when the transaction succeeded; after a failure the revision can be tried again
    // until its time runs out.
    this.#reverts.remove(actor, revision);
    return untouched.length === entries.length ? 'reverted' : 'conflict';
  }

  /** Removes a key unless it has another blob by now. */
  async removeIfSame(actor: PluginSecretActor, location: SecretLocation, key: string, blob: string): Promise<void> {
    const { store } = this.#ports;
    // The comparison runs inside the transaction, so a blob written since the caller read its own
    // is kept.
    await this.#transact(actor, location, () =>
      store.storedBlob(location, key) === blob ? [{ key, blob: null }] : [],
    );
  }

  forget(ownerId: string, pluginId?: string): void {
    this.#reverts.forget(ownerId, pluginId);
  }

  #transact(
    actor: PluginSecretActor,
    location: SecretLocation,
    decide: () => readonly { key: string; blob: string | null }[],
  ): Promise<void> {
    const { store, onDispatchedEffect } = this.#ports;
    return store.transactAt(
      location,
      (data) => store.putBlobs(data, location, decide()),
      () => {
        // This check stands first: when it throws, no effect is reported for the plugin.
        assertPluginCallCurrent(actor);
        onDispatchedEffect(actor.pluginId);
      },
    );
  }
}

function sharedLocation(changes: readonly PluginSecretChange[]): SecretLocation {
  const coordinates = changes.map(({ coordinate }) => coordinate);
  const [first] = coordinates;
  // An empty list has no first coordinate and is refused too. Two changes of one identity give a
  // set of size 1 against a length of 2.
  if (!first || new Set(coordinates.map(({ identity }) => identity)).size < coordinates.length) {
    throw new PluginSecretError('secret_write_unsupported', 'an apply changes each of its values once');
  }
  if (coordinates.every(({ location }) => locationKey(location) === locationKey(first.location))) return first.location;
  throw new PluginSecretError('secret_scope_mismatch', 'one apply stays in one scope; use a storage transaction');
}
