/*
 * Hands out refs that stand for stored secrets, and turns a ref back into its coordinate or its
 * value. Minting files the coordinate under a handle for one holder; later calls look the handle
 * up for that same holder, check the kind, and compare the ref's revision with the present
 * generation where the value matters. A ref holds no secret itself, and it goes stale when the
 * value changes, although its handle stays the same.
 */
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginSecretExpectation } from '#contracts/plugin-api/secrets/changes.ts';
import type { SecretRef } from '#contracts/plugin-api/secrets/refs.ts';
import type { PluginSecretKind } from '#contracts/plugin-api/secrets/slots.ts';
import type { ExpectedGeneration, PluginSecretCoordinate, PluginSecretHolder } from './contract.ts';
import { changedSinceMinted, textForSink, type PluginSecretCoordinates } from './coordinates.ts';
import { PluginSecretError } from './errors.ts';
import { SecretHoldings } from './holdings.ts';
import { MAX_SECRET_REFS_PER_PLUGIN } from './limits.ts';

/** The `SecretRef`s of all plugins. A coordinate keeps its handle; the revision pins one generation of its value. */
export class PluginSecretRefs {
  readonly #coordinates: PluginSecretCoordinates;
  readonly #held = new SecretHoldings<PluginSecretCoordinate>();

  constructor(coordinates: PluginSecretCoordinates) {
    this.#coordinates = coordinates;
  }

  mint(holder: PluginSecretHolder, coordinate: PluginSecretCoordinate, revision: string): SecretRef {
    // Matched by identity and not by object, so two coordinate objects for the same place share
    // one handle.
    const known = this.#held.entries(holder).find(([, { identity }]) => identity === coordinate.identity);
    const handle = known?.[0] ?? mintPluginRefHandle();
    // Room is made for a new handle only; a known one does not add to the holder's count.
    if (!known) this.#held.makeRoom(holder, MAX_SECRET_REFS_PER_PLUGIN);
    this.#held.add(holder, handle, coordinate);
    return Object.freeze({ handle, revision, kind: coordinate.slot.kind });
  }

  /** Null while the coordinate holds nothing. */
  current(holder: PluginSecretHolder, coordinate: PluginSecretCoordinate): SecretRef | null {
    const revision = this.#coordinates.generation(coordinate);
    return revision === null ? null : this.mint(holder, coordinate, revision);
  }

  /** Whatever has become of the value. */
  coordinateOf(holder: PluginSecretHolder, ref: SecretRef): PluginSecretCoordinate {
    const coordinate = this.#held.find(holder, ref.handle);
    // An unknown handle and a wrong kind give the same error, so the caller does not learn which
    // it was.
    if (coordinate?.slot.kind === ref.kind) return coordinate;
    throw new PluginSecretError('invalid_secret_ref', 'that ref is not held here');
  }

  resolve(holder: PluginSecretHolder, ref: SecretRef): PluginSecretCoordinate {
    const coordinate = this.coordinateOf(holder, ref);
    // With "r1" in the ref and "r2" as the present generation this throws. An emptied coordinate
    // has the generation null and throws too.
    if (this.#coordinates.generation(coordinate) !== ref.revision) throw changedSinceMinted();
    return coordinate;
  }

  /** For a host sink that takes text: bytes come as base64. Never answer it to a plugin. */
  secretValue(holder: PluginSecretHolder, ref: SecretRef, kind: PluginSecretKind): string {
    const coordinate = this.coordinateOf(holder, ref);
    // The check above compares the ref with its slot; this one compares it with what the sink asks
    // for.
    if (ref.kind !== kind) throw new PluginSecretError('secret_kind_mismatch', 'that ref is the wrong kind here');
    if (kind === 'utf8-text') return this.#coordinates.valueAt(coordinate, ref.revision);
    return textForSink(this.#coordinates.bytesAt(coordinate, ref.revision), 'base64');
  }

  /** The generation that a change of the target may replace. */
  pluginSecretExpected(
    holder: PluginSecretHolder,
    target: PluginSecretCoordinate,
    expected: PluginSecretExpectation,
  ): ExpectedGeneration {
    // "absent" passes through unchecked here: no ref exists that could be compared.
    if (expected === 'absent') return expected;
    const coordinate = this.coordinateOf(holder, expected);
    // The revision is compared before the identity, so a stale ref to another coordinate is
    // reported as a conflict.
    if (this.#coordinates.generation(coordinate) !== expected.revision) {
      throw new PluginSecretError('secret_revision_conflict', 'that credential changed since it was read');
    }
    if (coordinate.identity === target.identity) return { revision: expected.revision };
    throw new PluginSecretError('invalid_secret_ref', 'that ref names another coordinate');
  }

  forget(ownerId: string, pluginId?: string): void {
    this.#held.forget(ownerId, pluginId);
  }
}
