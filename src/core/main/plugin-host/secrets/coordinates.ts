/*
 * Turns a plugin's slot and selector into a fixed place in the secrets store, and reads or
 * prepares the value there. `resolve` makes the coordinate that the other methods take. Reading
 * needs the generation from `generation`, a keyed digest of the stored blob, and fails once that
 * blob has changed. `stage` checks a change against the planner and the plugin's other values,
 * then returns a sealed record for others to publish.
 */
import { createHmac, randomBytes } from 'node:crypto';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginSecretSelector } from '#contracts/plugin-api/secrets/changes.ts';
import { pluginSecretSelectorIssue } from '#contracts/plugin-api/secrets/refs.ts';
import { planPluginSecretWrite } from '#contracts/plugin-api/secrets/secret-write.ts';
import {
  admittedPluginSecretSlotById,
  pluginSecretSlotForKey,
  pluginSecretSlotStoreKey,
  type PluginSecretSlot,
} from '#contracts/plugin-api/secrets/slots.ts';
import { assertSecretKey } from '../../settings/secrets/secret-errors.ts';
import { locationKey, type SecretLocation, type SecretsStore } from '../../settings/secrets/secrets-store.ts';
import type { StagedSecretChange } from '../storage/transactions/contract.ts';
import { digestOf } from '../storage/transactions/namespace.ts';
import { wipe, type PluginSecretChange, type PluginSecretCoordinate, type PluginSecretValue } from './contract.ts';
import { PluginSecretError } from './errors.ts';

/**
 * Put before the base64 of byte values, so that the kind of a stored value can be told from its
 * string alone.
 */
const OPAQUE_MARK = '\0bytes:';
/** For the planner, which could mint a ref that nobody here wants. */
const PLACEHOLDER = '0'.repeat(43);

/**
 * The local key is checked alone and again with its prefix, since a key that passes by itself
 * could break the store's rules once the plugin's id is added. Plugin `a` and key `b` give `a:b`.
 */
export function namespacedSecretKey(pluginId: string, key: string): string {
  assertSecretKey(key);
  assertSecretKey(`${pluginId}:${key}`);
  return `${pluginId}:${key}`;
}

/**
 * The value's type must fit the slot's kind; nothing is converted. The bytes 1, 2, 3 for an
 * `opaque-bytes` slot become the mark followed by `AQID`.
 */
function encodeSlotValue({ kind }: PluginSecretSlot, value: PluginSecretValue): string {
  if (typeof value === 'string') {
    if (kind === 'utf8-text') return value;
    throw new PluginSecretError('secret_kind_mismatch', 'that slot holds bytes, not text');
  }
  if (kind === 'opaque-bytes') return OPAQUE_MARK + value.toString('base64');
  throw new PluginSecretError('secret_kind_mismatch', 'that slot holds text, not bytes');
}

function decodeSlotBytes({ kind }: PluginSecretSlot, stored: string | null): Buffer | undefined {
  // Undefined means nothing stored, or a mark that does not fit the slot's kind. An empty text
  // still gives a buffer, of length 0, so callers can tell the two apart.
  if (stored === null || stored.startsWith(OPAQUE_MARK) !== (kind === 'opaque-bytes')) return undefined;
  return kind === 'utf8-text' ? Buffer.from(stored) : Buffer.from(stored.slice(OPAQUE_MARK.length), 'base64');
}

/**
 * A root given for a machine slot is refused and not ignored. A project slot fails both without a
 * root and with one that `rootFolder` does not know.
 */
function locationOf(slot: PluginSecretSlot, root: PluginRef | undefined, rootFolder: RootFolder): SecretLocation {
  if (slot.scope === 'machine') {
    if (root === undefined) return { scope: 'machine' };
    throw new PluginSecretError('secret_scope_mismatch', 'a machine slot takes no root');
  }
  const folder = root === undefined ? null : rootFolder(root);
  if (folder !== null) return { scope: 'project', folder };
  throw new PluginSecretError('secret_scope_mismatch', 'a project slot needs a live root of this window');
}

/**
 * Takes the record id back out of the full key. For plugin `p` and slot `s`, the key `p:s:r1`
 * gives `r1`.
 */
function selectorShape({ pluginId, slot, key }: PluginSecretCoordinate) {
  return slot.cardinality === 'record' ? { recordId: key.slice(`${pluginId}:${slot.id}:`.length) } : {};
}

/** The folder of one of the window's workspace roots; null for any other ref. */
type RootFolder = (root: PluginRef) => string | null;

/** Finds, opens and seals the values of declared slots. It writes nothing, and what it opens is for host sinks only. */
export class PluginSecretCoordinates {
  readonly #store: SecretsStore;
  /** No generation means anything to another process. */
  readonly #generationKey = randomBytes(32);

  constructor(store: SecretsStore) {
    this.#store = store;
  }

  resolve(
    pluginId: string,
    manifest: unknown,
    slotId: string,
    { recordId, root }: PluginSecretSelector = {},
    rootFolder: RootFolder = () => null,
  ): PluginSecretCoordinate {
    const slot = admittedPluginSecretSlotById(manifest, slotId);
    if (!slot) throw new PluginSecretError('secret_slot_unknown', 'that secret slot is not declared');
    if (pluginSecretSelectorIssue(slot, { recordId }) !== null) {
      throw new PluginSecretError('secret_selector_invalid', 'that selector does not address a record of this slot');
    }
    // Without a `rootFolder` the default knows no folder, so only machine slots can be resolved.
    const location = Object.freeze(locationOf(slot, root, rootFolder));
    const local = pluginSecretSlotStoreKey(slot, recordId);
    if (local === null)
      throw new PluginSecretError('secret_selector_invalid', 'that selector does not address a record');
    const key = namespacedSecretKey(pluginId, local);
    // The identity joins location and key, so the same key in two project folders gives two
    // identities.
    return Object.freeze({ pluginId, slot, location, key, identity: `${locationKey(location)}\0${key}` });
  }

  /** Null while the coordinate holds nothing that this machine can open. */
  generation(coordinate: PluginSecretCoordinate): string | null {
    const blob = this.#store.storedBlob(coordinate.location, coordinate.key);
    // A blob that cannot be opened counts as absent here, so `#plan` tells the planner that there
    // is no current value.
    return blob === undefined || this.#store.openBlob(blob) === null ? null : this.generationOf(coordinate, blob);
  }

  /** In the form of a ref's revision. */
  generationOf({ identity }: PluginSecretCoordinate, blob: string): string {
    // The identity is part of the digest, so one blob copied to another coordinate gets a
    // different generation there. The 32 bytes of SHA-256 make 43 characters in base64url, the
    // length of `PLACEHOLDER`.
    return createHmac('sha256', this.#generationKey).update(`${identity}\0${blob}`).digest('base64url');
  }

  /** The caller wipes them. */
  bytesAt(coordinate: PluginSecretCoordinate, generation: string): Buffer {
    const blob = this.#store.storedBlob(coordinate.location, coordinate.key);
    // Compared before the blob is opened, so a caller with an outdated generation causes no
    // decryption.
    if (blob === undefined || this.generationOf(coordinate, blob) !== generation) throw changedSinceMinted();
    const stored = this.#store.openBlob(blob);
    if (stored === null) throw new PluginSecretError('secret_store_unavailable', 'that credential cannot be opened');
    const bytes = decodeSlotBytes(coordinate.slot, stored);
    if (!bytes) throw new PluginSecretError('secret_kind_mismatch', 'that credential is not of its slot kind');
    return bytes;
  }

  /**
   * Byte slots are refused before anything is read. The buffer is wiped on the way, but the
   * returned string cannot be, so it should not be kept longer than the sink needs it.
   */
  valueAt(coordinate: PluginSecretCoordinate, generation: string): string {
    if (coordinate.slot.kind !== 'utf8-text') {
      throw new PluginSecretError('secret_kind_mismatch', 'that credential is bytes; this sink takes text');
    }
    return textForSink(this.bytesAt(coordinate, generation), 'utf8');
  }

  /**
   * Plans and seals one change. `earlier` are those that will be published with it: they count towards the budgets,
   * or many together could pass what each alone may not.
   */
  stage(
    manifest: unknown,
    change: PluginSecretChange,
    earlier: readonly StagedSecretChange[] = [],
  ): StagedSecretChange {
    const { coordinate, value } = change;
    const { location, key, identity, slot } = coordinate;
    // Throws when the planner refuses, so nothing is sealed for a change that may not be made.
    this.#plan(manifest, change, earlier);
    const stored = this.#store.storedBlob(location, key);
    // Records which blob this change was planned against, as a digest, or null when there was
    // none.
    const base = { location, key, identity, expected: stored === undefined ? null : digestOf(stored) };
    // The form of `blob` carries meaning: null is a deletion, a missing member is no change, and a
    // string is a new value. `#countsBeside` depends on this.
    if (value === null) return Object.freeze({ ...base, blob: null, outcome: 'staged-delete' });
    const form = encodeSlotValue(slot, value);
    // Compares opened text, not blobs. A stored blob that cannot be opened gives null, which
    // equals no form, so the value is sealed anew.
    if (this.#store.openBlob(stored) === form) return Object.freeze({ ...base, outcome: 'staged-unchanged' });
    return Object.freeze({ ...base, blob: this.#store.sealSlotValue(form), outcome: 'staged-set' });
  }

  #plan(manifest: unknown, change: PluginSecretChange, earlier: readonly StagedSecretChange[]): void {
    const { coordinate, value, expected } = change;
    const { slot } = coordinate;
    const revision = this.generation(coordinate);
    // For a clear this says `opaque-bytes`, but the draft is then empty and the kind goes unused.
    const kind = typeof value === 'string' ? 'utf8-text' : 'opaque-bytes';
    // A null value is a clear whatever was expected. Otherwise `absent` asks for a create and a
    // known revision for a replace, which the planner can hold against the current generation.
    const plan = planPluginSecretWrite(
      {
        operation: value === null ? 'clear' : expected === 'absent' ? 'create' : 'replace',
        slot,
        selector: selectorShape(coordinate),
        draft: value === null ? {} : { kind, bytes: Buffer.byteLength(value), changed: true },
        expected:
          expected === 'absent' ? expected : { handle: PLACEHOLDER, revision: expected.revision, kind: slot.kind },
        handle: PLACEHOLDER,
        nextRevision: PLACEHOLDER,
      },
      {
        current: revision === null ? null : { revision },
        backend: this.#store.encryptionAvailable() ? 'available' : 'unavailable',
        ...this.#countsBeside(manifest, coordinate, earlier),
      },
    );
    if (!plan.ok) throw new PluginSecretError(plan.refusal, 'the secret write was refused');
  }

  /** What the plugin's other values take in the coordinate's location. They are opened only to be measured. */
  #countsBeside(manifest: unknown, own: PluginSecretCoordinate, earlier: readonly StagedSecretChange[]) {
    const prefix = `${own.pluginId}:`;
    const stored = this.#store.storedEntries(own.location, prefix);
    // Keyed by store key, so that an earlier change replaces the stored blob of the same key and
    // is not counted beside it.
    const blobs = new Map<string, string | null>(stored.map(({ key, blob }) => [key, blob]));
    for (const { location, key, blob } of earlier) {
      // Unchanged entries have no `blob` and leave the stored one in place. A deletion sets null,
      // which the loop below skips.
      if (blob !== undefined && locationKey(location) === locationKey(own.location)) blobs.set(key, blob);
    }
    const counts = { records: 0, coordinates: 0, protectedBytes: 0 };
    for (const [key, blob] of blobs) {
      const slot = pluginSecretSlotForKey(manifest, key.slice(prefix.length));
      // The coordinate's own key is left out, because the planner gets the new value's size in the
      // draft. Keys that fit no declared slot have no scope and drop out as well.
      if (blob === null || key === own.key || slot?.scope !== own.slot.scope) continue;
      const bytes = decodeSlotBytes(slot, this.#store.openBlob(blob));
      // Say `p:s:1` holds 10 bytes, `p:t` holds 5 and an earlier change sets `p:s:2` to 20.
      // Staging `p:s:3` then finds 3 coordinates, 2 records and 35 bytes. A value that cannot be
      // opened still counts as a coordinate, with 0 bytes.
      counts.coordinates += 1;
      counts.records += slot.id === own.slot.id ? 1 : 0;
      counts.protectedBytes += bytes?.length ?? 0;
      // Only the length was needed, so the opened bytes are cleared before the next value is read.
      wipe(bytes);
    }
    return counts;
  }
}

export function changedSinceMinted(): PluginSecretError {
  return new PluginSecretError('invalid_secret_ref', 'that credential changed since the ref was minted');
}

/** Wipes the bytes. */
export function textForSink(bytes: Buffer, encoding: 'utf8' | 'base64'): string {
  // The string has to be made before the wipe. Afterwards the caller's buffer holds only zeros and
  // is of no further use.
  const text = bytes.toString(encoding);
  wipe(bytes);
  return text;
}
