/*
 * Turns the error codes that stop a removal into translated sentences. A thrown error's whole
 * message is looked up in a fixed table. On a match a new error carries the sentence, the code in
 * parentheses and the first error as its cause; whatever else was thrown passes through untouched.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';

/**
 * Keys are compared with the entire message, so a code with extra text around it finds no
 * sentence. Several codes may share one sentence, and the code at its end still tells them apart.
 */
const SENTENCES = new Map<string, MessageKey>([
  ['plugin_uninstall_dirty_buffer', 'pluginErrors.removalDirtyBuffer'],
  ['plugin_uninstall_agent_workspace_recovery_pending', 'pluginErrors.removalAgentWorkspace'],
  ['plugin_uninstall_retention_evidence_changed', 'pluginErrors.removalDataChanged'],
  ['plugin_uninstall_retention_evidence_unknown', 'pluginErrors.removalDataUnreadable'],
  ['plugin_uninstall_retention_backend_unavailable', 'pluginErrors.removalDataUnreadable'],
  ['plugin_uninstall_retention_quota_exceeded', 'pluginErrors.removalNoRoom'],
  ['plugin_uninstall_retention_path_refused', 'pluginErrors.removalPathRefused'],
  ['plugin_uninstall_export_unavailable', 'pluginErrors.removalNoExportFile'],
  ['staging_cleanup_pending', 'pluginErrors.unfinishedUploads'],
  ['staging_journal_corrupt', 'pluginErrors.uploadJournalUnreadable'],
  ['staging_journal_unavailable', 'pluginErrors.uploadJournalUnreadable'],
]);

/** A refusal that is only a code becomes a sentence for the person, which ends with that code. */
export function explainRemovalFailure(error: unknown): unknown {
  if (!(error instanceof Error)) return error;
  const sentence = SENTENCES.get(error.message);
  return sentence ? new Error(`${t(sentence)} (${error.message})`, { cause: error }) : error;
}
