/** What a person is told of an update: before it, what it takes away; after a refusal, why. */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { ShellWindow } from '#contracts/shared/shell/index.ts';
import { question, type ShowMessageBox } from '../../permissions/disclosure.ts';
import type { UpdateImpact } from '../updates/rules/impact.ts';
import type { PlanRefusal } from '../updates/rules/plans.ts';

/** Answers the digest that the person acknowledged, or null. */
export async function askPluginUpdateImpact(
  show: ShowMessageBox,
  window: ShellWindow | null,
  pluginId: string,
  { takes, irreversible, unverified, digest }: UpdateImpact,
): Promise<string | null> {
  // Without a window nobody can be asked, and without a digest there is nothing to acknowledge.
  // Both give the same null as a person who cancels, so a caller must not read it as consent.
  if (!window || digest === null) return null;
  const rows = [
    ...takes.map(({ consumerId, kind, id }) => t('dialogs.pluginUpdateImpactLoss', { consumer: consumerId, kind, id })),
    ...irreversible.map((id) => t('dialogs.pluginUpdateImpactIrreversible', { id })),
    ...unverified.map((id) => t('dialogs.pluginUpdateImpactUnverified', { id })),
  ];
  // The order of the buttons carries meaning: the answer is an index, and 0 must stay the
  // confirming one.
  const asked = question({
    title: t('dialogs.pluginUpdateImpactTitle'),
    message: t('dialogs.pluginUpdateImpactMessage', { id: pluginId }),
    detail: [...rows.map((row) => `• ${row}`), '', t('dialogs.pluginUpdateImpactHint')].join('\n'),
    buttons: [t('dialogs.pluginUpdateImpactConfirm'), t('dialogs.cancel')],
  });
  // Index 0 returns the digest of exactly the impact that was listed; 1, the cancel button, or any
  // other index gives null.
  return (await show({ ...asked, type: 'warning', typedFor: window }, window)) === 0 ? digest : null;
}

/**
 * Returns the error for the caller to throw. Without a refusal to explain, the text says that
 * things changed during the install.
 */
export function updateRefused(refusal: PlanRefusal | null): Error {
  if (!refusal) return new Error(t('pluginErrors.changedDuringInstall'));
  const { code, impact } = refusal;
  if (code === 'update_consumer_broken') {
    // The consumers are named when the impact is known, as in "a, b"; without an impact the list
    // is left empty.
    return new Error(t('pluginErrors.updateConsumerBroken', { consumers: impact?.consumers.join(', ') ?? '' }));
  }
  // These two codes are told as an impact that was not accepted. Any other code is shown as it is
  // inside the general sentence.
  const isDeclined = code === 'compatibility_impact' || code === 'migration_reverse_absent';
  return new Error(isDeclined ? t('pluginErrors.updateImpactDeclined') : t('pluginErrors.updateRefused', { code }));
}
