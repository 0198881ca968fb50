/*
 * Draws the block in which a person settles configuration changes that broke off. Each reload
 * reads the list through the ports, keeps the entries that pass the check and gives each a row of
 * three buttons. A button runs its action, tells the outcome and calls the same reload, so the
 * rows always follow the host's answer and are not edited in place. A counter shared by the
 * reloads of one drawing decides whose answer may still be drawn.
 */
import {
  isPluginConfigRecoveryCarriedOut,
  isPluginConfigRecoveryTombstone,
  type PluginConfigRecoveryAction,
  type PluginConfigRecoveryTombstone,
} from '#contracts/plugin-api/configuration/recovery.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import type { SettingsForm } from '../contract.ts';
import { redraw } from '../redraw.ts';

/** The host's record of changes to other tools' configuration that broke off. Its answers are checked here. */
export interface ConfigRecoveryPorts {
  /**
   * The entries are unknown on purpose: no field is read before the type guard has passed.
   */
  readonly list: () => Promise<readonly unknown[]>;
  /**
   * The two ids together name the change. Whatever comes back is judged by
   * isPluginConfigRecoveryCarriedOut.
   */
  readonly act: (
    installationId: string,
    idempotencyKey: string,
    action: PluginConfigRecoveryAction,
  ) => Promise<unknown>;
}

/** Not a "settings-row": those are counted to keep the focus over a repaint, and these come later than it. */
const ROW = 'settings-recovery-row';

/** Lists the changes that wait for the person, when it is drawn and after every action. */
export function renderConfigRecovery(form: SettingsForm, parent: HTMLElement, recovery: ConfigRecoveryPorts): void {
  const list = element('div');
  // The number of the latest reload. If the first is still waiting when an action starts the
  // second, the first finds 1 against 2 and leaves the list alone.
  let generation = 0;
  // A failed listing ends as a hint, not as a rejection, so reload can be started without anyone
  // awaiting it.
  const load = async (): Promise<HTMLElement[]> => {
    try {
      // Entries that fail the check are dropped; if none passes, the list counts as empty.
      const tombstones = (await recovery.list()).filter(isPluginConfigRecoveryTombstone);
      if (tombstones.length === 0) return [hint('settings.configRecoveryEmpty')];
      return tombstones.map((tombstone) => renderPluginConfigRecoveryRow(tombstone, reload, form.notify, recovery.act));
    } catch (error) {
      console.error('[settings] the configuration changes to recover are not known:', error);
      return [hint('settings.configRecoveryUnknown')];
    }
  };
  const reload = async (): Promise<void> => {
    const own = ++generation;
    const rows = await load();
    if (own !== generation) return;
    // The old rows stay until the new ones are ready. With the focus on the first of three buttons
    // in a row that then goes, the first button of the row now at its place gets it.
    redraw(list, `.${ROW}`, () => list.replaceChildren(...rows));
    // Comes after the rows are in place, so that the form finds them in the section.
    form.rowsChanged(parent);
  };
  const title = element('h3', { class: 'settings-subsection' }, t('settings.configRecovery'));
  // Added before the list has been read, which keeps the block's place among whatever is drawn
  // after it.
  parent.append(element('div', { class: 'settings-recovery' }, title, list));
  void reload();
}

export function renderPluginConfigRecoveryRow(
  { installationId, idempotencyKey, targetIds, live }: PluginConfigRecoveryTombstone,
  reload: () => Promise<void>,
  onNotify: (message: string, isError: boolean) => void,
  act: ConfigRecoveryPorts['act'],
): HTMLElement {
  // Uses row, which is declared further down; that works because it runs on a click, when the row
  // exists.
  const run = async (action: PluginConfigRecoveryAction): Promise<void> => {
    // aria-disabled does not stop clicks, so this check is what keeps a second action from
    // starting. The flag is not taken back: it goes with the row.
    if (row.ariaBusy === 'true') return;
    // The buttons keep the focus, and the reload brings new ones.
    row.ariaBusy = 'true';
    for (const each of row.querySelectorAll('button')) each.ariaDisabled = 'true';
    // A rejection is logged and leaves answer undefined, which leads to the failure notice below.
    const answer = await act(installationId, idempotencyKey, action).catch((error: unknown) =>
      console.error('[settings] a configuration change could not be recovered:', error),
    );
    if (isPluginConfigRecoveryCarriedOut(answer)) onNotify(t('settings.configRecoveryDone'), false);
    else onNotify(t('settings.configRecoveryFailed'), true);
    // Also after a failure, since the row is still busy and only a new one can be used.
    await reload();
  };
  const button = (action: PluginConfigRecoveryAction, label: MessageKey, title: MessageKey): HTMLElement =>
    kitButton({
      label: t(label),
      title: t(title),
      variant: action === 'discard' ? 'danger' : 'default',
      onClick: () => void run(action),
    });
  const targets = t('settings.configRecoveryTargets', { list: targetIds.join(', ') });
  // Serves as the visible text and as the name of the group, which tells apart the buttons that
  // are called the same in every row.
  const label = live ? targets : `${targets} (${t('settings.configRecoveryTombstone')})`;
  const row = element(
    'div',
    { class: ROW, role: 'group', 'aria-label': label },
    element('span', { class: 'settings-label' }, label),
    button('retry', 'settings.configRecoveryRetry', 'settings.configRecoveryRetryHint'),
    button('resolve', 'settings.configRecoveryResolve', 'settings.configRecoveryResolveHint'),
    button('discard', 'settings.configRecoveryDiscard', 'settings.configRecoveryDiscardHint'),
  );
  return row;
}

function hint(key: MessageKey): HTMLElement {
  return element('p', { class: 'settings-hint' }, t(key));
}
