import type {
  HostServiceRecoveryDecision,
  HostServiceRecoveryRow,
} from '#contracts/plugin-api/services/host-service-status.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { confirmDialog } from '../../dialogs/confirm-dialog.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import { redraw } from '../redraw.ts';

/** What plugins may or may not have changed outside the application when it ended. */
export interface HostServiceRecoveryPorts {
  readonly list: () => Promise<readonly HostServiceRecoveryRow[]>;
  readonly resolve: (id: string, decision: HostServiceRecoveryDecision) => Promise<'resolved' | 'unavailable'>;
}

type Notify = (message: string, isError: boolean) => void;

/** Not a "settings-row": those are counted to keep the focus over a repaint, and these come later than it. */
const ROW = 'settings-recovery-row';

interface Choice {
  readonly decision: HostServiceRecoveryDecision;
  readonly label: MessageKey;
  readonly hint: MessageKey;
  readonly question: MessageKey;
}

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

/** Nothing is shown while there is nothing to settle. `rowsChanged` is told of every repaint. */
export function renderHostServiceRecoverySettings(
  parent: HTMLElement,
  onNotify: Notify,
  recovery: HostServiceRecoveryPorts,
  rowsChanged: () => void = () => {},
): void {
  const list = element('div');
  const title = element('h3', { class: 'settings-subsection' }, t('settings.serviceEffects'));
  const hint = element('p', { class: 'settings-hint' }, t('settings.serviceEffectsHint'));
  const block = element('div', { class: 'settings-recovery', hidden: true }, title, hint, list);
  let generation = 0;
  const reload = async (): Promise<void> => {
    const own = ++generation;
    let rows: HTMLElement[];
    try {
      rows = (await recovery.list()).map((row) => renderRow(row, onNotify, recovery, reload));
    } catch (error) {
      console.error('[settings] the unknown outcomes of host services could not be read:', error);
      rows = [element('p', { class: 'settings-hint' }, t('settings.serviceEffectsUnknown'))];
    }
    if (own !== generation) return;
    block.hidden = rows.length === 0;
    redraw(list, `.${ROW}`, () => list.replaceChildren(...rows));
    rowsChanged();
  };
  parent.append(block);
  void reload();
}

function renderRow(
  { id, pluginId, localId, operationId, since }: HostServiceRecoveryRow,
  onNotify: Notify,
  recovery: HostServiceRecoveryPorts,
  reload: () => Promise<void>,
): HTMLElement {
  const time = new Intl.DateTimeFormat(currentLanguage(), { dateStyle: 'medium', timeStyle: 'short' }).format(since);
  const plugin = pluginId ?? t('settings.serviceEffectRemovedPlugin');
  const label = t('settings.serviceEffect', { plugin, operation: `${localId}: ${operationId}`, time });
  const settle = async ({ decision, label: ok, hint, question }: Choice): Promise<void> => {
    const isSure = await confirmDialog(() => t(question), {
      hint: () => `${label}. ${t(hint)}`,
      ok: () => t(ok),
      danger: decision === 'discard',
    });
    if (!isSure) return;
    const answer = await recovery.resolve(id, decision).catch((error: unknown) => {
      console.error('[settings] an unknown outcome could not be settled:', error);
      return 'unavailable' as const;
    });
    if (answer === 'resolved') onNotify(t('settings.serviceEffectSettled'), false);
    else onNotify(t('settings.serviceEffectUnavailable'), true);
    await reload();
  };
  return element(
    'div',
    { class: ROW, role: 'group', 'aria-label': label },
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
