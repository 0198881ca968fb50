/*
 * Lists plugin operations whose outcome is unknown and lets a person say whether each one took
 * effect. The shared recovery list does the loading and repainting, and this code supplies the
 * rows and their two decisions. A press on a button leads through a confirmation to `resolve`,
 * then to a notice, and last to a reload of the list. The list that is read again decides what
 * remains on the screen, so no row is removed by hand.
 */
import type {
  HostServiceRecoveryDecision,
  HostServiceRecoveryRow,
} from '#contracts/plugin-api/services/host-service-status.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { confirmDialog } from '../../dialogs/confirm-dialog.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import { RECOVERY_ROW, renderRecoveryList } from './recovery-list.ts';

/** What plugins may or may not have changed outside the application when it ended. */
export interface HostServiceRecoveryPorts {
  /**
   * Handed to the recovery list as a bare function, so an implementation must not rely on `this`.
   */
  readonly list: () => Promise<readonly HostServiceRecoveryRow[]>;
  readonly resolve: (id: string, decision: HostServiceRecoveryDecision) => Promise<'resolved' | 'unavailable'>;
}

type Notify = (message: string, isError: boolean) => void;

interface Choice {
  readonly decision: HostServiceRecoveryDecision;
  readonly label: MessageKey;
  readonly hint: MessageKey;
  readonly question: MessageKey;
}

/**
 * The order here is the order of the buttons in each row. Both the row and the confirmation take
 * their texts from the same entry, so a button and its question can't drift apart.
 */
const CHOICES: readonly Choice[] = [
  {
    decision: 'applied',
    label: 'settings.serviceEffectApplied',
    hint: 'settings.serviceEffectAppliedHint',
    question: 'settings.serviceEffectAppliedConfirm',
  },
  {
    decision: 'discard',
    label: 'settings.serviceEffectDiscard',
    hint: 'settings.serviceEffectDiscardHint',
    question: 'settings.serviceEffectDiscardConfirm',
  },
];

/** `rowsChanged` is told of every repaint. */
export function renderHostServiceRecoverySettings(
  parent: HTMLElement,
  onNotify: Notify,
  recovery: HostServiceRecoveryPorts,
  rowsChanged: () => void = () => {},
): void {
  renderRecoveryList(parent, {
    title: 'settings.serviceEffects',
    hint: 'settings.serviceEffectsHint',
    unknown: 'settings.serviceEffectsUnknown',
    list: recovery.list,
    renderRow: (row, reload) => renderRow(row, onNotify, recovery, reload),
    rowsChanged,
  });
}

function renderRow(
  { id, pluginId, localId, operationId, since }: HostServiceRecoveryRow,
  onNotify: Notify,
  recovery: HostServiceRecoveryPorts,
  reload: () => Promise<void>,
): HTMLElement {
  const time = new Intl.DateTimeFormat(currentLanguage(), { dateStyle: 'medium', timeStyle: 'short' }).format(since);
  // A row can come without a plugin id; a translated text for a removed plugin then takes its
  // place in the label.
  const plugin = pluginId ?? t('settings.serviceEffectRemovedPlugin');
  // With plugin `notes`, local id `wiki` and operation `add`, the operation part reads `wiki:
  // add`. The label also names the group for assistive technology and opens the hint of the
  // confirmation.
  const label = t('settings.serviceEffect', { plugin, operation: `${localId}: ${operationId}`, time });
  const settle = async ({ decision, label: ok, hint, question }: Choice): Promise<void> => {
    const isSure = await confirmDialog(() => t(question), {
      hint: () => `${label}. ${t(hint)}`,
      ok: () => t(ok),
      danger: decision === 'discard',
    });
    if (!isSure) return;
    // A rejected call is logged and treated as `unavailable`, so a failure still gives the person
    // a notice and still reaches the reload below.
    const answer = await recovery.resolve(id, decision).catch((error: unknown) => {
      console.error('[settings] an unknown outcome could not be settled:', error);
      return 'unavailable' as const;
    });
    if (answer === 'resolved') onNotify(t('settings.serviceEffectSettled'), false);
    else onNotify(t('settings.serviceEffectUnavailable'), true);
    // Reloads after a failure as well, because the row may no longer match what the host lists.
    // Cancelling returns earlier and leaves the list alone.
    await reload();
  };
  return element(
    'div',
    { class: RECOVERY_ROW, role: 'group', 'aria-label': label },
    element('span', { class: 'settings-label' }, label),
    ...CHOICES.map((choice) =>
      kitButton({
        label: t(choice.label),
        title: t(choice.hint),
        variant: choice.decision === 'discard' ? 'danger' : 'default',
        onClick: () => void settle(choice),
      }),
    ),
  );
}
