/**
 * A text that the host keeps for a plugin's tab. Every operation names the revision it expects and answers a new
 * frozen buffer or a refusal, so two writers can never both apply to one revision.
 */
import { utf8Length } from '../../../shared/json/utf8.ts';
import { asText } from '../../contracts/own.ts';
import { manifestProperty } from '../../packages/manifest-reading.ts';
import { isNumber, isRecord } from '../../workers/argument-primitives/primitives.ts';
import {
  pluginDocumentAddressIssue,
  pluginDocumentAddressOf,
  pluginDocumentBufferKey,
  type PluginDocumentAddress,
} from './address.ts';
import { PLUGIN_DOCUMENT_BUFFER_LIMITS as LIMITS, PLUGIN_DOCUMENT_SCHEMA_VERSION } from './limits.ts';
import { pluginDocumentSlotIssue, type PluginDocumentSlot } from './slots.ts';

/**
 * Refusals carry the values, while the code names a fault by its key. `Fault` is derived from
 * these keys, so a misspelt fault does not compile.
 */
export const PLUGIN_DOCUMENT_CODES = Object.freeze({
  bufferMalformed: 'document_buffer_malformed',
  slotMalformed: 'document_slot_malformed',
  quotaExceeded: 'document_quota_exceeded',
  recoveryQuotaExceeded: 'document_recovery_quota_exceeded',
  invalidOperation: 'document_invalid_operation',
  revisionConflict: 'document_revision_conflict',
  languageNotDeclared: 'document_language_not_declared',
  bufferTooLarge: 'document_buffer_too_large',
  editBatchInvalid: 'document_edit_batch_invalid',
  rangeInvalid: 'document_range_invalid',
  revisionExhausted: 'document_revision_exhausted',
  readTooLarge: 'document_read_too_large',
  recoveryIncompatible: 'document_recovery_incompatible',
  recoveryForeign: 'document_recovery_foreign',
  dirtyCloseRefused: 'document_dirty_close_refused',
  outcomeUnavailable: 'document_outcome_unavailable',
  exportIncomplete: 'document_export_incomplete',
  unattendedRefused: 'document_unattended_refused',
});
type Fault = keyof typeof PLUGIN_DOCUMENT_CODES;

const SOURCE_CLASS = 'plugin-view-buffer';

/**
 * One flat object holds the address, the terms copied from the slot and the current state. A later
 * revision is made by spreading the former one and replacing the state, so `key`, `languages`,
 * `maxBytes` and the two modes carry over unchanged.
 */
export interface PluginDocumentBuffer extends PluginDocumentAddress {
  readonly schemaVersion: typeof PLUGIN_DOCUMENT_SCHEMA_VERSION;
  readonly sourceClass: typeof SOURCE_CLASS;
  readonly key: string;
  readonly languages: readonly string[];
  readonly dirtyMode: PluginDocumentSlot['dirty'];
  readonly recovery: PluginDocumentSlot['recovery'];
  /**
   * Copied from the slot at creation. It is both the ceiling for `text` in UTF-8 bytes and the
   * amount that the buffer reserves from the budgets.
   */
  readonly maxBytes: number;
  readonly language: string;
  readonly text: string;
  /** The UTF-8 size of `text`. */
  readonly bytes: number;
  /**
   * 0 on creation and 1 after the first text. Each edit batch that is not empty adds one, and a
   * restored buffer goes on from the number in its record.
   */
  readonly revision: number;
  /**
   * Set by edits. The first text leaves it false, so a buffer that was only initialized closes
   * without a question.
   */
  readonly dirty: boolean;
}

/** What is held already, without the buffer being created. An absent figure is 0. */
export interface PluginDocumentUsage {
  readonly installationBuffers?: number;
  readonly installationBytes?: number;
  readonly applicationBytes?: number;
  /** Of every installation in the project: that sum is what a saved session is held to. */
  readonly sessionRecoveryBytes?: number;
  readonly applicationRecoveryBytes?: number;
}

export interface PluginDocumentSuccess {
  readonly ok: true;
  readonly buffer: PluginDocumentBuffer;
  readonly revision: number;
}

export interface PluginDocumentCreation extends PluginDocumentSuccess {
  /**
   * What this buffer adds to the byte figures of `PluginDocumentUsage`. Nothing here stores those
   * sums; they arrive again as `usage` with a later creation.
   */
  readonly reserved: { readonly liveBytes: number; readonly keepBytes: number };
}

export interface PluginDocumentRefusal {
  readonly ok: false;
  readonly code: (typeof PLUGIN_DOCUMENT_CODES)[Fault];
  readonly reason: string;
  /** The buffer's own, where there is a buffer. */
  readonly revision?: number;
}

export type PluginDocumentResult = PluginDocumentSuccess | PluginDocumentRefusal;

/**
 * Each row holds the fault, the usage figure, the kind of reservation, the budget and the words
 * for the reason. Rows are tried in order, so where several budgets are short the first one
 * decides the code, live text before recovery.
 */
const BUDGETS = [
  ['quotaExceeded', 'installationBytes', 'liveBytes', LIMITS.liveBytesPerInstallation, 'live text in this window'],
  ['quotaExceeded', 'applicationBytes', 'liveBytes', LIMITS.liveBytesPerApplication, 'live text in this app'],
  ['recoveryQuotaExceeded', 'sessionRecoveryBytes', 'keepBytes', LIMITS.recoveryBytesPerSession, 'session recovery'],
  ['recoveryQuotaExceeded', 'applicationRecoveryBytes', 'keepBytes', LIMITS.recoveryBytesPerApplication, 'recovery'],
] as const;

/**
 * Checks the address, then the slot, then that the two belong together, and only then the quotas.
 * The casts below rest on the first two checks, so these must stay in front.
 */
export function createPluginDocumentBuffer(init: {
  readonly address: unknown;
  readonly slot: unknown;
  readonly usage?: PluginDocumentUsage | undefined;
}): PluginDocumentCreation | PluginDocumentRefusal {
  const addressIssue = pluginDocumentAddressIssue(manifestProperty(init, 'address'));
  if (addressIssue) return pluginDocumentRefusal('bufferMalformed', addressIssue);
  const slotIssue = pluginDocumentSlotIssue(init.slot);
  if (slotIssue) return pluginDocumentRefusal('slotMalformed', slotIssue);
  const address = init.address as PluginDocumentAddress;
  const slot = init.slot as PluginDocumentSlot;
  if (slot.id !== address.slotId) return pluginDocumentRefusal('bufferMalformed', 'the address names a different slot');

  // The full `maxBytes` is reserved although the text starts empty. Only a host-session slot takes
  // from the recovery budgets; any other reserves 0 there.
  const reserved = { liveBytes: slot.maxBytes, keepBytes: slot.recovery === 'host-session' ? slot.maxBytes : 0 };
  const used = (figure: keyof PluginDocumentUsage): number => {
    // An absent figure counts as 0, but one that is present and not a number becomes Infinity, so
    // a broken figure refuses the buffer instead of admitting it.
    const value = init.usage?.[figure] ?? 0;
    // NaN would pass every comparison below.
    return isNumber(value) ? value : Infinity;
  };
  // The figure does not include the new buffer: with 127 held the 128th is still created, with 128
  // held the next is refused.
  if (used('installationBuffers') >= LIMITS.buffersPerInstallation) {
    return pluginDocumentRefusal('quotaExceeded', 'this installation holds enough');
  }
  for (const [fault, figure, kind, budget, what] of BUDGETS) {
    // Reaching a budget exactly is allowed: 60 MiB held plus a 4 MiB slot fills the 64 MiB of an
    // installation, and one more held byte refuses it. A reservation of 0 skips the row, so a slot
    // without recovery is created even when the recovery budget is used up.
    if (reserved[kind] > 0 && used(figure) + reserved[kind] > budget) {
      return pluginDocumentRefusal(fault, `${what} exceeds its ${budget} byte budget`);
    }
  }

  // Revision 0 with empty text is the state that `initializePluginDocumentBuffer` asks for. The
  // languages are copied and frozen here because freezing the buffer does not reach into its
  // array, which later revisions share.
  const created = pluginDocumentSuccess({
    schemaVersion: PLUGIN_DOCUMENT_SCHEMA_VERSION,
    sourceClass: SOURCE_CLASS,
    key: pluginDocumentBufferKey(address),
    ...pluginDocumentAddressOf(address),
    languages: Object.freeze([...slot.languages]),
    dirtyMode: slot.dirty,
    recovery: slot.recovery,
    maxBytes: slot.maxBytes,
    language: slot.defaultLanguage,
    text: '',
    bytes: 0,
    revision: 0,
    dirty: false,
  });
  return Object.freeze({ ...created, reserved: Object.freeze(reserved) });
}

/** Gives a fresh buffer its first text: `text` from the plugin, or `source`, a sealed snapshot of another buffer. */
export function initializePluginDocumentBuffer(
  buffer: PluginDocumentBuffer,
  expectedRevision: unknown,
  input: unknown,
): PluginDocumentResult {
  const refuse = (fault: Fault, reason: string) => pluginDocumentRefusal(fault, reason, buffer);
  if (!isPluginDocumentBuffer(buffer)) {
    return refuse('invalidOperation', 'only a declared own view buffer initializes this way');
  }
  // The first text is given once. Even an empty one moves the buffer to revision 1, so a second
  // call conflicts. The test of `text` also stops a restored buffer that has text but fell back to
  // revision 0.
  if (expectedRevision !== 0 || buffer.revision !== 0 || buffer.text !== '') return pluginDocumentConflict(buffer);

  // Input that is no record becomes an empty one and is refused below for its missing text. The
  // default language applies only when `language` is undefined; null is refused as undeclared.
  const { text: given, source, language = buffer.language } = isRecord(input) ? input : {};
  const fromPlugin = typeof given === 'string';
  // A string in `text` wins, and `source` is then not looked at. From a source only the text is
  // taken: its language does not follow, so the caller must name it or gets the buffer's own.
  const text = fromPlugin ? given : isRecord(source) && source['sealed'] === true ? source['text'] : undefined;
  if (typeof text !== 'string') {
    return refuse('invalidOperation', 'initialize takes text or one sealed read-only source');
  }
  if (typeof language !== 'string' || !buffer.languages.includes(language)) {
    return refuse('languageNotDeclared', `${asText(language)} is not declared here`);
  }
  // Text from the plugin is also bound by the size of one message, a sealed source only by the
  // slot. With a 4 MiB slot the plugin can pass 1 MiB at most, while a snapshot may bring the full
  // 4 MiB.
  const ceiling = fromPlugin ? Math.min(LIMITS.initializeTextBytes, buffer.maxBytes) : buffer.maxBytes;
  const bytes = utf8Length(text);
  if (bytes > ceiling) return refuse('bufferTooLarge', `initial content exceeds ${ceiling} bytes`);
  return pluginDocumentSuccess({ ...buffer, language, text, bytes, revision: 1, dirty: false });
}

/** Buffers are made only here and never come from outside, so their mark is enough. */
export function isPluginDocumentBuffer(value: unknown): value is PluginDocumentBuffer {
  return manifestProperty(value, 'sourceClass') === SOURCE_CLASS;
}

/** Freezes the buffer that it is given. */
export function pluginDocumentSuccess(buffer: PluginDocumentBuffer): PluginDocumentSuccess {
  return Object.freeze({ ok: true, buffer: Object.freeze(buffer), revision: buffer.revision });
}

export function pluginDocumentRefusal(
  fault: Fault,
  reason: string,
  buffer?: PluginDocumentBuffer,
): PluginDocumentRefusal {
  // Read as a property of an unknown value, because the buffer may be absent or, from
  // `initializePluginDocumentBuffer`, something that failed the mark check.
  const revision = manifestProperty(buffer, 'revision');
  const code = PLUGIN_DOCUMENT_CODES[fault];
  // Without a numeric revision the spread adds nothing, so the field is missing rather than
  // undefined.
  return Object.freeze({ ok: false, code, reason, ...(isNumber(revision) && { revision }) });
}

export function pluginDocumentConflict(buffer: PluginDocumentBuffer): PluginDocumentRefusal {
  return pluginDocumentRefusal('revisionConflict', `this buffer is at revision ${buffer.revision}`, buffer);
}
