/*
 * Joins the parts that handle plugin secrets into one set of operations. A call's slot and
 * selector become a coordinate, the caller's expectation is attached, and the resulting change
 * takes one of two roads: `write` stores it at once, while `stage` adds it to an open storage
 * transaction. Values come from typed text, imported files, captures or an older free key, and
 * byte values are wiped once used. Refs, drafts, captures, leases and reverts live in separate
 * holders, created once per call of the factory and cleared together by `forget`.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginSecretBindingWire } from '#contracts/plugin-api/secrets/binding-wires.ts';
import type {
  PluginLegacyAdoption,
  PluginSecretAdoption,
  PluginSecretChangeWire,
  PluginSecretDestination as Destination,
  PluginSecretsApplied,
  PluginSecretSelector,
  PluginSecretStaged,
  PluginSecretWritten,
} from '#contracts/plugin-api/secrets/changes.ts';
import type { CapturedSecretRef, SecretRef } from '#contracts/plugin-api/secrets/refs.ts';
import {
  isPluginSecretKey,
  pluginSecretSlotForKey,
  type PluginSecretKind,
} from '#contracts/plugin-api/secrets/slots.ts';
import type { SecretLocation } from '../../settings/secrets/secrets-store.ts';
import { createPluginScopePolicy } from '../storage/scope-policy.ts';
import type { PluginStorageEffects } from '../storage/transactions/effects.ts';
import { PluginCapturedSecrets } from './captured.ts';
import { wipe, type PluginSecretActor as Actor, type PluginSecretChange, type PluginSecretHolder } from './contract.ts';
import { namespacedSecretKey, PluginSecretCoordinates } from './coordinates.ts';
import { PluginSecretDirectWrites, type DirectWritePorts } from './direct-writes.ts';
import { PluginSecretError } from './errors.ts';
import { withPluginImportedSecret, type PluginSecretImportPorts } from './import.ts';
import { PluginImportedDrafts } from './imported-drafts.ts';
import { createHttpSlots, PluginSecretLeases } from './leases.ts';
import { PluginSecretRefs } from './refs.ts';

/**
 * `coordinates` is left out because the factory makes it and shares that one instance between
 * refs, staging and direct writes.
 */
export interface PluginSecretPorts extends Omit<DirectWritePorts, 'coordinates'> {
  readonly storage: Pick<PluginStorageEffects, 'run'>;
  readonly imports: PluginSecretImportPorts;
  readonly rootFolder: (ownerId: string, root: PluginRef) => string | null;
  readonly activeFolder: () => string | null;
  readonly isHostOwnedSecret: (key: string) => boolean;
}

export type PluginSecrets = ReturnType<typeof createPluginSecrets>;

/**
 * A direct write has been carried out by the time it answers, so the staged outcomes are renamed
 * to finished ones.
 */
const OUTCOMES = { 'staged-set': 'set', 'staged-unchanged': 'unchanged', 'staged-delete': 'deleted' } as const;

/** What plugins do with their slots, on either road. No answer but that of `bindingValue` holds a value. */
export function createPluginSecrets(ports: PluginSecretPorts) {
  const { store, storage, imports, manifestFor } = ports;
  const coordinates = new PluginSecretCoordinates(store);
  const refs = new PluginSecretRefs(coordinates);
  const imported = new PluginImportedDrafts();
  const captured = new PluginCapturedSecrets(ports.clock);
  const leases = new PluginSecretLeases();
  const writes = new PluginSecretDirectWrites({ ...ports, coordinates });

  // The owner id is bound into the folder lookup here, so a root ref is looked up for the calling
  // window. The manifest is asked for anew on each call.
  function targetOf({ ownerId, pluginId }: Actor, slotId: string, selector: PluginSecretSelector) {
    const rootFolder = (root: PluginRef) => ports.rootFolder(ownerId, root);
    return coordinates.resolve(pluginId, manifestFor(pluginId), slotId, selector, rootFolder);
  }

  function placeOf(actor: Actor, [slotId, selector, expected]: Destination): Omit<PluginSecretChange, 'value'> {
    const coordinate = targetOf(actor, slotId, selector);
    return { coordinate, expected: refs.pluginSecretExpected(actor, coordinate, expected) };
  }

  // The place is worked out first because an imported draft is accepted only for the same
  // coordinate and the same expectation. The value may be a fresh buffer, which the caller has to
  // wipe.
  function changeOf(actor: Actor, { slotId, selector, expected, value }: PluginSecretChangeWire): PluginSecretChange {
    const place = placeOf(actor, [slotId, selector, expected]);
    return { ...place, value: imported.pluginSecretChangeValue(actor, place.coordinate, place.expected, value) };
  }

  // The ref serves twice: it tells which slot to clear, and it is the state that the slot is
  // expected to be in.
  function removalOf(actor: Actor, ref: SecretRef): PluginSecretChange {
    const coordinate = refs.coordinateOf(actor, ref);
    return { coordinate, value: null, expected: refs.pluginSecretExpected(actor, coordinate, ref) };
  }

  // The capture is asked for with its purpose, naming the target slot and whether the write is
  // direct or staged.
  function captureOf(actor: Actor, ref: CapturedSecretRef, to: Destination, mode: 'direct' | 'tx'): PluginSecretChange {
    return { ...placeOf(actor, to), value: captured.textFor(actor, ref, { use: 'secret-slot', target: to[0], mode }) };
  }

  function importing<Answer>(
    actor: Actor,
    resource: PluginRef,
    to: Destination,
    use: (change: PluginSecretChange & { value: string | Buffer }) => Answer | Promise<Answer>,
  ): Promise<Answer> {
    // Resolved once before the file is read, so a bad slot or expectation fails without the person
    // being asked.
    const { coordinate } = placeOf(actor, to);
    // The root may have gone while the person was asked.
    return withPluginImportedSecret(actor, coordinate, resource, imports, (value) =>
      use({ ...placeOf(actor, to), value }),
    );
  }

  async function write(actor: Actor, changes: readonly PluginSecretChange[]) {
    const { staged, revert } = await writes.apply(actor, changes);
    // `apply` stages one entry per change in the same order, so an index finds the partner in the
    // other list.
    const results = changes.map(({ coordinate }, index): PluginSecretWritten => {
      const { outcome, blob } = staged[index]!;
      // Of what was written here, also when another process has written since.
      const ref = blob ? refs.mint(actor, coordinate, coordinates.generationOf(coordinate, blob)) : null;
      // Three cases: an undefined blob wrote nothing and answers the current ref, null was a
      // deletion and answers null, and a string answers the ref minted for that very blob.
      return { outcome: OUTCOMES[outcome], ref: blob === undefined ? refs.current(actor, coordinate) : ref };
    });
    return { results, revert };
  }

  async function writeOne(actor: Actor, change: PluginSecretChange): Promise<PluginSecretWritten> {
    // One change gives exactly one result. The undo record is dropped here, so single writes
    // cannot be put back with `revertApply`.
    return (await write(actor, [change])).results[0]!;
  }

  // The change is built inside the transaction's callback, so its coordinate and expectation are
  // worked out only once the transaction has been entered. The value is wiped whether staging
  // succeeds or throws.
  function stage(actor: Actor, txId: string, changeNow: () => PluginSecretChange): PluginSecretStaged {
    return storage.run(actor, txId, (transaction) => {
      const change = changeNow();
      try {
        const staged = coordinates.stage(manifestFor(actor.pluginId), change, transaction.secretChanges);
        transaction.stageSecret(staged);
        // No ref is answered, since nothing is stored before the commit.
        return { outcome: staged.outcome };
      } finally {
        wipe(change.value);
      }
    });
  }

  /** The slot is written before the free key goes: a crash between the two loses nothing. */
  async function adoptLegacy(
    actor: Actor,
    legacyKey: string,
    slotId: string,
    selector: PluginSecretSelector,
    { legacyScope }: PluginLegacyAdoption = {},
  ): Promise<PluginSecretAdoption> {
    const { pluginId } = actor;
    const coordinate = targetOf(actor, slotId, selector);
    const key = namespacedSecretKey(pluginId, legacyKey);
    // A legacy key that is the target slot's own key passes. One that belongs to a different
    // declared slot is refused, as adopting it would empty that slot.
    const isAnotherSlots = key !== coordinate.key && pluginSecretSlotForKey(manifestFor(pluginId), legacyKey);
    if (!isPluginSecretKey(legacyKey) || isAnotherSlots || ports.isHostOwnedSecret(key)) {
      throw new PluginSecretError('secret_write_unsupported', 'that key is not a free one');
    }
    const scope = createPluginScopePolicy(manifestFor).freeSecretScope(pluginId, legacyScope);
    const location: SecretLocation = scope === 'machine' ? { scope } : { scope, folder: ports.activeFolder() };
    const occupant = refs.current(actor, coordinate);
    // A filled slot wins: the legacy key is neither read nor removed.
    if (occupant) return { outcome: 'occupied', ref: occupant };
    const blob = store.storedBlob(location, key);
    if (blob === undefined) return { outcome: 'absent', ref: null };
    const value = store.openBlob(blob);
    // Thrown before anything is written, so the legacy key stays where it is.
    if (value === null) throw new PluginSecretError('secret_store_unavailable', 'that credential cannot be opened');
    // The look at the occupant ran outside the write's transaction, so the expectation of an empty
    // slot travels with the change.
    const { ref } = await writeOne(actor, { coordinate, value, expected: 'absent' });
    // The blob read earlier goes along, so a legacy key that was rewritten in the meantime is left
    // in place.
    await writes.removeIfSame(actor, location, key, blob);
    return { outcome: 'adopted', ref };
  }

  return {
    coordinates,
    refs,
    imported,
    captured,
    leases,
    takeHttpSlot: createHttpSlots(),

    ref: (actor: Actor, slotId: string, selector: PluginSecretSelector) =>
      refs.current(actor, targetOf(actor, slotId, selector)),
    applyMany: async (actor: Actor, wires: readonly PluginSecretChangeWire[]): Promise<PluginSecretsApplied> => {
      // Declared outside the `try` so that the cleanup sees a partly built list: if the third wire
      // is refused, the values of the first two are still wiped.
      const changes: PluginSecretChange[] = [];
      try {
        for (const wire of wires) changes.push(changeOf(actor, wire));
        const { results, revert } = await write(actor, changes);
        // The undo record is filed only after the whole write has succeeded.
        return { revision: writes.remember(actor, revert), results };
      } finally {
        for (const { value } of changes) wipe(value);
      }
    },
    revertApply: (actor: Actor, revision: string) => writes.revert(actor, revision),
    deleteRef: (actor: Actor, ref: SecretRef) => writeOne(actor, removalOf(actor, ref)),
    storeCaptured: async (actor: Actor, ref: CapturedSecretRef, ...to: Destination) => {
      const written = await writeOne(actor, captureOf(actor, ref, to, 'direct'));
      // Retired only after the write, so a failed one leaves the capture usable for another
      // attempt.
      captured.retireCaptured(actor, ref);
      return written;
    },
    // Nothing is stored in the slot yet. The draft keeps its own copy, because the imported bytes
    // are wiped as soon as this callback has settled.
    importDraft: (actor: Actor, resource: PluginRef, ...to: Destination) =>
      importing(actor, resource, to, (change) =>
        imported.hold(actor, change.coordinate, change.expected, change.value),
      ),
    importResource: (actor: Actor, resource: PluginRef, ...to: Destination) =>
      importing(actor, resource, to, (change) => writeOne(actor, change)),
    adoptLegacy,

    /** These write nothing: the transaction's commit does. A capture stays, since the commit may fail. */
    staging: {
      apply: (actor: Actor, txId: string, wire: PluginSecretChangeWire) =>
        stage(actor, txId, () => changeOf(actor, wire)),
      delete: (actor: Actor, txId: string, ref: SecretRef) => stage(actor, txId, () => removalOf(actor, ref)),
      storeCaptured: (actor: Actor, txId: string, ref: CapturedSecretRef, ...to: Destination) =>
        stage(actor, txId, () => captureOf(actor, ref, to, 'tx')),
      importResource: (actor: Actor, txId: string, resource: PluginRef, ...to: Destination) => {
        // Nobody is asked for a transaction that has ended.
        storage.run(actor, txId, () => {});
        // The change was made after the consent, and `stage` then enters the transaction again, as
        // it may have ended while the person was deciding.
        return importing(actor, resource, to, (change) => stage(actor, txId, () => change));
      },
    },

    /** The text behind a binding, for a sink of the host; bytes come as base64. Without a kind, any is taken. */
    bindingValue(
      holder: PluginSecretHolder,
      binding: PluginSecretBindingWire,
      sink: { readonly kind?: PluginSecretKind; readonly http?: { originScopeId: string; slotId: string } } = {},
    ): string {
      // Without a kind from the sink, the secret's own kind is passed, so the kinds cannot differ.
      if ('secret' in binding) return refs.secretValue(holder, binding.secret, sink.kind ?? binding.secret.kind);
      if ('imported' in binding) return imported.sinkValue(holder, binding.imported, sink.kind);
      // Typed text and captures remain at this point, and both are text. Imports are handled above
      // because a draft may hold bytes and checks its own kind.
      if (sink.kind === 'opaque-bytes') throw new PluginSecretError('secret_kind_mismatch', 'this sink takes bytes');
      if ('text' in binding) return binding.text;
      if (!sink.http) throw new PluginSecretError('captured_secret_use_unsupported', 'this sink takes no capture');
      return captured.textFor(holder, binding.captured, { use: 'http-binding', target: sink.http });
    },

    /** All that a window holds, or one plugin in it. */
    forget(ownerId: string, pluginId?: string): void {
      // HTTP slots are not among these holders; each is given back by its own release function.
      for (const holder of [refs, imported, captured, leases, writes]) holder.forget(ownerId, pluginId);
    },
  };
}
