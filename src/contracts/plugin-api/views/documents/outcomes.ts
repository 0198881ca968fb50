/** What becomes of a buffer's text when its tab closes or its package goes, and how the text comes back. */
import { utf8Length } from '../../../shared/json/utf8.ts';
import { asText } from '../../contracts/own.ts';
import { isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import { oneOf } from '../../workers/argument-primitives/shapes.ts';
import { ADDRESS_FIELDS, type PluginDocumentAddress } from './address.ts';
import {
  createPluginDocumentBuffer,
  pluginDocumentConflict,
  pluginDocumentRefusal as refuse,
  pluginDocumentSuccess,
  type PluginDocumentBuffer,
  type PluginDocumentRefusal,
  type PluginDocumentResult,
} from './buffer.ts';
import { PLUGIN_DOCUMENT_SCHEMA_VERSION } from './limits.ts';
import { pluginDocumentRecoveryRecord, type PluginDocumentRecoveryRecord } from './recovery.ts';
import type { PluginDocumentSlot } from './slots.ts';

/**
 * These are the answers that close a dirty buffer. `cancel` stands only in the type, since
 * `closePluginDocumentBuffer` handles it before it consults this list.
 */
export const PLUGIN_DOCUMENT_CLOSE_OUTCOMES = Object.freeze(['keep-in-session', 'export', 'discard'] as const);
export const PLUGIN_DOCUMENT_UNINSTALL_OUTCOMES = Object.freeze(['retain', 'export', 'discard', 'cancel'] as const);
export type PluginDocumentCloseOutcome = (typeof PLUGIN_DOCUMENT_CLOSE_OUTCOMES)[number] | 'cancel';
export type PluginDocumentUninstallOutcome = (typeof PLUGIN_DOCUMENT_UNINSTALL_OUTCOMES)[number];

interface Outcome {
  readonly ok: true;
  readonly outcome: string;
  /**
   * What the caller has to store or export. Null where the outcome yields no record.
   */
  readonly record: PluginDocumentRecoveryRecord | null;
}

/** The record gives only the state: a text comes back under the slot as it is declared now, or not at all. */
export function restorePluginDocumentBuffer(
  record: unknown,
  slot: PluginDocumentSlot,
  address: PluginDocumentAddress,
  { acrossRestart = false }: { readonly acrossRestart?: boolean } = {},
): PluginDocumentResult {
  // Builds an empty buffer from the slot as declared now, which supplies the key, languages, modes
  // and `maxBytes`. No usage is passed, so the figures count as 0 and buffers already held do not
  // weigh against this one.
  const created = createPluginDocumentBuffer({ address, slot });
  if (!created.ok) return created;
  if (!isRecord(record) || typeof record['text'] !== 'string') {
    return refuse('bufferMalformed', 'a recovery record carries the text it recovers');
  }
  const { schemaVersion, recovery, dirtyMode, language, revision, dirty, text } = record;
  if (schemaVersion !== PLUGIN_DOCUMENT_SCHEMA_VERSION)
    return refuse('recoveryIncompatible', 'another schema wrote this');
  // Compares every address field, so a record cannot be restored into a neighbouring view or slot
  // even when all else matches.
  if (ADDRESS_FIELDS.some((field) => record[field] !== address[field])) {
    return refuse('recoveryForeign', 'this record belongs to another installation, view or slot');
  }
  // Judged by the mode in the record. Within one run a record of another mode may still come back,
  // provided that the slot has kept that mode.
  if (acrossRestart && recovery !== 'host-session') {
    return refuse('recoveryIncompatible', 'this slot declares no recovery across a restart');
  }
  if (dirtyMode !== slot.dirty || recovery !== slot.recovery) {
    return refuse('recoveryIncompatible', 'the slot changed its dirty or recovery mode under this text');
  }
  if (typeof language !== 'string' || !slot.languages.includes(language)) {
    return refuse('languageNotDeclared', `${asText(language)} is no longer declared here`);
  }
  // Measured anew instead of taken from the record, whose `bytes` is not checked here. A slot that
  // has since shrunk from 4 MiB to 1 MiB refuses a 2 MiB text rather than cutting it.
  const bytes = utf8Length(text);
  if (bytes > slot.maxBytes) return refuse('bufferTooLarge', `this text no longer fits ${slot.maxBytes} bytes`);
  // The revision goes on where the record left it. One that is not a whole number falls back to 0,
  // and anything but true counts as clean.
  const state = { text, bytes, language, revision: isWholeNumber(revision) ? revision : 0, dirty: dirty === true };
  return pluginDocumentSuccess({ ...created.buffer, ...state });
}

/** A dirty buffer closes only on an answer. `saved`: the text of an export has been written out. */
export function closePluginDocumentBuffer(
  buffer: PluginDocumentBuffer,
  outcome: string | null = null,
  { saved = false }: { readonly saved?: boolean } = {},
): (Outcome & { readonly closed: boolean }) | PluginDocumentRefusal {
  // Comes before the test for a clean buffer, so that `cancel` keeps a clean tab open too.
  if (outcome === 'cancel') return Object.freeze({ ok: true, closed: false, outcome, record: null });
  // Nothing would be lost, so any other answer closes the buffer unchecked and without a record,
  // even `keep-in-session`. No answer is reported as `discard`.
  if (!buffer.dirty) return Object.freeze({ ok: true, closed: true, outcome: outcome ?? 'discard', record: null });
  // A missing answer, null, ends here as well as an unknown word.
  if (!oneOf(...PLUGIN_DOCUMENT_CLOSE_OUTCOMES)(outcome)) {
    return refuse('dirtyCloseRefused', 'unsaved text; closing this needs an answer', buffer);
  }
  const record = outcome === 'keep-in-session' ? pluginDocumentRecoveryRecord(buffer) : null;
  // The record made above is dropped when a refusal comes back; only the successful answer carries
  // it.
  return (
    outcomeRefusal(buffer, outcome, 'keep-in-session', saved) ??
    Object.freeze({ ok: true, closed: true, outcome, record })
  );
}

export interface PluginDocumentDispositionRequest {
  readonly outcome?: string;
  /**
   * Left out, it defaults to the buffer's own revision, and the conflict check then passes.
   */
  readonly expectedRevision?: number;
  /** No person answers. */
  readonly unattended?: boolean;
  readonly retentionPolicy?: string | null;
  readonly saved?: boolean;
}

/** For a buffer, clean or dirty, whose package is removed or replaced. */
export function planPluginDocumentBufferDisposition(
  buffer: PluginDocumentBuffer,
  request: PluginDocumentDispositionRequest,
): (Outcome & { readonly cancelled: boolean; readonly retained: boolean }) | PluginDocumentRefusal {
  const { outcome, expectedRevision = buffer.revision, unattended, retentionPolicy, saved = false } = request;
  if (!oneOf(...PLUGIN_DOCUMENT_UNINSTALL_OUTCOMES)(outcome)) {
    return refuse('invalidOperation', 'that is not retain, export, discard or cancel', buffer);
  }
  if (expectedRevision !== buffer.revision) return pluginDocumentConflict(buffer);
  const retained = outcome === 'retain';
  // Unattended, just one combination goes on: `retain` under the policy `full-retain`. Even
  // `cancel` is refused, as is an export already saved.
  if (unattended && !(retained && retentionPolicy === 'full-retain')) {
    return refuse('unattendedRefused', 'unattended, only a policy chosen first may keep it', buffer);
  }
  // An export brings the record along here, whereas closing a tab with `export` answers null for
  // it.
  const record = retained || outcome === 'export' ? pluginDocumentRecoveryRecord(buffer) : null;
  return (
    outcomeRefusal(buffer, outcome, 'retain', saved) ??
    Object.freeze({ ok: true, outcome, cancelled: outcome === 'cancel', retained, record })
  );
}

/**
 * The rules that closing and removal share. `keeping` is the caller's own word for keeping the
 * text, `keep-in-session` or `retain`. Null means no objection, which lets the `??` of the callers
 * go on to success; `discard` and `cancel` always get null.
 */
function outcomeRefusal(buffer: PluginDocumentBuffer, outcome: string, keeping: string, saved: boolean) {
  if (outcome === keeping && buffer.recovery !== 'host-session') {
    return refuse('outcomeUnavailable', 'an ephemeral buffer has no recovery; export or discard', buffer);
  }
  if (outcome !== 'export' || saved) return null;
  return refuse('exportIncomplete', 'an export is finished when the save lands', buffer);
}
