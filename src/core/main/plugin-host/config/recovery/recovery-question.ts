/*
 * Asks about the interrupted changes of one installation, one question after another, and has the
 * recovery service carry out each chosen action before the next question is put. The list is read
 * once, ahead of the first question. The outcome is "settled" only if every change was settled or
 * discarded, which includes having none to ask about.
 */
import {
  PLUGIN_CONFIG_RECOVERY_ACTIONS,
  type PluginConfigRecoveryAction,
} from '#contracts/plugin-api/configuration/recovery.ts';
import type { QuestionText } from '#contracts/shared/channels/workspace.ts';
import { findMessage, type MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { WindowQuestions } from '../../../filesystem/access/window-questions.ts';
import type { PluginConfigRecovery } from './recovery-service.ts';

const LABELS: Record<PluginConfigRecoveryAction, MessageKey> = {
  retry: 'settings.configRecoveryRetry',
  resolve: 'settings.configRecoveryResolve',
  discard: 'settings.configRecoveryDiscard',
};
const HINTS: Record<PluginConfigRecoveryAction, MessageKey> = {
  retry: 'settings.configRecoveryRetryHint',
  resolve: 'settings.configRecoveryResolveHint',
  discard: 'settings.configRecoveryDiscardHint',
};
const CLOSE = 'close';

/**
 * A key without a message is shown as it is, so the question can still be asked.
 */
const bothLanguages = (key: MessageKey): QuestionText => findMessage(key) ?? key;

/** Puts each interrupted change of a plugin before the person, with the actions that the settings have. */
export async function askForConfigRecovery(
  recovery: Pick<PluginConfigRecovery, 'list' | 'act'>,
  installationId: string,
  questions: Pick<WindowQuestions, 'ask'>,
): Promise<{ readonly outcome: 'settled' | 'still-required' }> {
  const mutations = recovery.list().filter((mutation) => mutation.installationId === installationId);
  let outcome: 'settled' | 'still-required' = 'settled';
  for (const { idempotencyKey, targetIds } of mutations) {
    const hints = PLUGIN_CONFIG_RECOVERY_ACTIONS.map((action) => `${t(LABELS[action])}: ${t(HINTS[action])}`);
    const choice = await questions.ask({
      title: bothLanguages('configQuestions.recoveryTitle'),
      hint: bothLanguages('configQuestions.recoveryHint'),
      detail: [t('settings.configRecoveryTargets', { list: targetIds.join(', ') }), ...hints].join('\n'),
      options: PLUGIN_CONFIG_RECOVERY_ACTIONS.map((id) => ({ id, label: bothLanguages(LABELS[id]) })),
      dismissId: CLOSE,
      dismissLabel: bothLanguages('configQuestions.close'),
    });
    // The choice can also be the dismissal. Whatever isn't a known action becomes undefined here,
    // and then nothing is carried out.
    const action = PLUGIN_CONFIG_RECOVERY_ACTIONS.find((known) => known === choice);
    const answer = action && (await recovery.act(installationId, idempotencyKey, action));
    // Dismissed, "still-required" and "unavailable" all count as open. One of them decides the
    // outcome for good, as a later success never sets it back.
    if (answer !== 'settled' && answer !== 'discarded') outcome = 'still-required';
  }
  return { outcome };
}
