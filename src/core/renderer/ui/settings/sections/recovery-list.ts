import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../kit/element.ts';
import { redraw } from '../redraw.ts';

/** Not a "settings-row": those are counted to keep the focus over a repaint, and these come later than it. */
export const RECOVERY_ROW = 'settings-recovery-row';

export interface RecoveryList<Row> {
  readonly title: MessageKey;
  readonly hint: MessageKey;
  /** Shown when the list can't be read. */
  readonly unknown: MessageKey;
  readonly list: () => Promise<readonly Row[]>;
  readonly renderRow: (row: Row, reload: () => Promise<void>) => HTMLElement;
  /** Told of every repaint. */
  readonly rowsChanged: () => void;
}

/** What only the person can settle. Nothing is shown while there is nothing. */
export function renderRecoveryList<Row>(
  parent: HTMLElement,
  { title, hint, unknown, list, renderRow, rowsChanged }: RecoveryList<Row>,
): void {
  const lines = element('div');
  const heading = element('h3', { class: 'settings-subsection' }, t(title));
  const text = element('p', { class: 'settings-hint' }, t(hint));
  const block = element('div', { class: 'settings-recovery', hidden: true }, heading, text, lines);
  let generation = 0;
  const reload = async (): Promise<void> => {
    const own = ++generation;
    let rows: HTMLElement[];
    try {
      rows = (await list()).map((row) => renderRow(row, reload));
    } catch (error) {
      console.error('[settings] a list of what is to be settled could not be read:', error);
      rows = [element('p', { class: 'settings-hint' }, t(unknown))];
    }
    if (own !== generation) return;
    block.hidden = rows.length === 0;
    redraw(lines, `.${RECOVERY_ROW}`, () => lines.replaceChildren(...rows));
    rowsChanged();
  };
  parent.append(block);
  void reload();
}
