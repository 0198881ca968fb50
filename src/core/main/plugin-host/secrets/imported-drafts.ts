/*
 * Holds imported credentials in memory between the import and their use, so that a plugin deals
 * only in handles. `hold` files a copy with its target and expected generation, and
 * `pluginSecretChangeValue` gives the content out for a change that matches both. `sinkValue`
 * serves the host's own sinks and checks the kind alone. Drafts carry no timer: they stay until
 * `close` or `forget`, and using one does not remove it.
 */
import { isDeepStrictEqual } from 'node:util';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginSecretChangeWire, PluginSecretImported } from '#contracts/plugin-api/secrets/changes.ts';
import { PLUGIN_SECRET_DRAFT_LIMITS } from '#contracts/plugin-api/secrets/drafts.ts';
import type { PluginSecretKind } from '#contracts/plugin-api/secrets/slots.ts';
import {
  wipe,
  type ExpectedGeneration,
  type PluginSecretCoordinate,
  type PluginSecretHolder,
  type PluginSecretValue,
} from './contract.ts';
import { PluginSecretError } from './errors.ts';
import { SecretHoldings } from './holdings.ts';
import { strictText } from './import.ts';

interface ImportedDraft {
  readonly bytes: Buffer;
  readonly target: PluginSecretCoordinate;
  readonly expected: ExpectedGeneration;
}

/** Imported files that wait to be tried and stored. Each goes only where the person agreed that it should. */
export class PluginImportedDrafts {
  /**
   * The callback runs on each drop, so the bytes are wiped whichever way a draft leaves.
   */
  readonly #held = new SecretHoldings<ImportedDraft>(({ bytes }) => wipe(bytes));

  /** Keeps a copy. */
  hold(
    holder: PluginSecretHolder,
    target: PluginSecretCoordinate,
    expected: ExpectedGeneration,
    value: PluginSecretValue,
  ): PluginSecretImported {
    // A full holder is refused; no older draft is pushed out to make room.
    if (this.#held.entries(holder).length >= PLUGIN_SECRET_DRAFT_LIMITS.draftsPerPlugin) {
      throw new PluginSecretError('ref_capacity_exhausted', 'this package holds as many imports as it may');
    }
    // Text is copied as UTF-8, so the length answered counts bytes: "é" gives 2. The caller can
    // wipe its own buffer without harming the draft.
    const [handle, bytes] = [mintPluginRefHandle(), Buffer.from(value)];
    this.#held.add(holder, handle, { bytes, target, expected });
    return { handle, bytes: bytes.length };
  }

  /** What a change writes: null for a clear. Bytes are the caller's to wipe. */
  pluginSecretChangeValue(
    holder: PluginSecretHolder,
    target: PluginSecretCoordinate,
    expected: ExpectedGeneration,
    value: PluginSecretChangeWire['value'],
  ): PluginSecretValue | null {
    const isText = target.slot.kind === 'utf8-text';
    if ('clear' in value) return null;
    if ('text' in value) {
      if (isText) return value.text;
      throw new PluginSecretError('secret_kind_mismatch', 'a typed draft is text; that slot holds bytes');
    }
    const draft = this.#resolve(holder, value.imported);
    // Expectations are compared by content, since equal ones may be separate objects.
    if (draft.target.identity !== target.identity || !isDeepStrictEqual(draft.expected, expected)) {
      throw new PluginSecretError('invalid_secret_draft_ref', 'that draft was imported for another change');
    }
    // A copy goes out because the caller wipes what it gets, and the held draft must survive for a
    // further attempt.
    return isText ? strictText(draft.bytes, 'draft') : Buffer.from(draft.bytes);
  }

  /** For a host sink that takes text: bytes come as base64. */
  sinkValue(holder: PluginSecretHolder, handle: string, kind?: PluginSecretKind): string {
    const { bytes, target } = this.#resolve(holder, handle);
    // Without a kind the slot's own is compared with itself, so the check passes.
    if (target.slot.kind !== (kind ?? target.slot.kind)) {
      throw new PluginSecretError('secret_kind_mismatch', 'that draft is the wrong kind here');
    }
    return target.slot.kind === 'utf8-text' ? strictText(bytes, 'draft') : bytes.toString('base64');
  }

  close(holder: PluginSecretHolder, handle: string): void {
    this.#held.remove(holder, handle);
  }

  forget(ownerId: string, pluginId?: string): void {
    this.#held.forget(ownerId, pluginId);
  }

  #resolve(holder: PluginSecretHolder, handle: string): ImportedDraft {
    // The lookup includes the holder, so another plugin's handle fails just like an unknown one.
    const draft = this.#held.find(holder, handle);
    if (!draft) throw new PluginSecretError('invalid_secret_draft_ref', 'that import is not held here');
    return draft;
  }
}
