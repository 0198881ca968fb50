import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { fileError } from '../../../filesystem/file-errors.ts';

const SENTENCES = {
  plugin_install_busy: 'pluginErrors.installBusy',
  plugin_install_journal_invalid: 'pluginErrors.installJournalInvalid',
  plugin_install_recovery_path_refused: 'pluginErrors.installRecoveryPending',
  plugin_rollback_set_recovery_pending: 'pluginErrors.installRecoveryPending',
  plugin_uninstall_retention_recovery_pending: 'pluginErrors.installRecoveryPending',
} as const satisfies Record<string, MessageKey>;

/** Why no package can be changed now: a sentence for the person, which ends with the code. */
export function installRefusal(code: keyof typeof SENTENCES): Error {
  return fileError(code, `${t(SENTENCES[code])} (${code})`);
}
