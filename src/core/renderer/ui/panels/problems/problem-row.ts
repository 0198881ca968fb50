/*
 * Builds the element for one row of the problem list: a file header with its path and count, or a
 * finding with its severity, message and position. Rows keep no state of their own; clicks go out
 * through `select` and the ports that the caller passes in.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import type { Problem, ProblemsPorts } from './contract.ts';
import type { ProblemEntry, ProblemRow } from './projection.ts';
import { SEVERITY_GLYPHS, severityName } from './severity.ts';

/** The element of a row. A click on a problem calls `select` with its place among the entries. */
export function createProblemRow(row: ProblemRow, ports: ProblemsPorts, select: (index: number) => void): HTMLElement {
  if (row.kind === 'header') {
    const { filePath } = row.file;
    return element(
      'div',
      { class: 'problems-file problems-file-header' },
      element('span', { class: 'problems-file-name', title: filePath }, ports.displayPath(filePath)),
      element('span', { class: 'v-count problems-file-count' }, row.count),
    );
  }
  const { diagnostic } = row.entry;
  const severity = severityName(diagnostic);
  const button = element(
    'button',
    { type: 'button', class: 'problems-row', 'data-index': row.index, onclick: () => select(row.index) },
    element(
      'span',
      {
        class: `problems-severity problems-severity-${severity}`,
        role: 'img',
        'aria-label': t(`problems.${severity}`),
      },
      SEVERITY_GLYPHS[severity],
    ),
    element('span', { class: 'problems-message', title: diagnostic.message }, diagnostic.message),
    element('span', { class: 'problems-meta' }, metaText(diagnostic)),
  );
  // The assistant's buttons stand beside the row's button, not inside it, so a click on them does
  // not also select the problem.
  return element('div', { class: 'problems-entry' }, button, assistantActions(row.entry, ports));
}

function metaText({ source, code, range }: Problem): string {
  const { line, character } = range.start;
  const position = t('problems.position', { line: line + 1, column: character + 1 });
  // A code of 0 is kept, since just undefined and empty parts drop out.
  return [source, code, position].filter((part) => part !== undefined && part !== '').join(' · ');
}

function assistantActions({ filePath, diagnostic }: ProblemEntry, ports: ProblemsPorts): HTMLElement | undefined {
  const { diagnosticAssistant: assist, diagnosticAssistantAvailable: isAvailable } = ports;
  if (!assist) return undefined;
  // An action is left out when the port answers false; without that port both are offered.
  const actions = (['explain', 'fix'] as const).filter((action) => isAvailable?.(action === 'fix') !== false);
  // Returns nothing rather than an empty container when no action is left.
  if (actions.length === 0) return undefined;
  const buttons = actions.map((action) => {
    const button = kitButton({
      label: t(`ai.intelligence.${action}`),
      icon: 'sparkle',
      showLabel: true,
      variant: 'ghost',
      className: 'problems-assistant',
      onClick: () => assist(filePath, diagnostic, action === 'fix'),
    });
    button.dataset['problemAction'] = action;
    return button;
  });
  return element('div', { class: 'problems-row-actions' }, ...buttons);
}
