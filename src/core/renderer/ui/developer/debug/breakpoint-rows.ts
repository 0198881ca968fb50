/*
 * Turns the store's breakpoints, file by file, into rows with a checkbox, a link to the place, and
 * edit and remove buttons. The rows are a snapshot: their handlers call the store or the ports but
 * leave the elements as they are, so a change shows only once the rows are built anew.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import type { Breakpoint, BreakpointStore } from '../../../model/developer/debug/breakpoints/breakpoint-store.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import type { DebugPanelPorts } from './contract.ts';
import { button, emptyRow, withFocusKey } from './controls.ts';

type Ports = Pick<DebugPanelPorts, 'openFile' | 'displayPath' | 'editBreakpoint'>;

export function breakpointRows(store: BreakpointStore, ports: Ports): readonly HTMLElement[] {
  const rows = store
    .all()
    .flatMap(({ filePath, breakpoints }) => breakpoints.map((each) => breakpointRow(store, filePath, each, ports)));
  return rows.length > 0 ? rows : [emptyRow(t('debug.noBreakpoints'))];
}

/**
 * Joins what is set with dots and skips the rest. The unverified note needs an enabled breakpoint
 * and an explicit false; while `verified` is undefined, nothing is said.
 */
function breakpointNote({ condition, hitCondition, logMessage, verified, enabled }: Breakpoint): string {
  const notes = [
    condition && t('debug.noteCondition', { text: condition }),
    hitCondition && t('debug.noteHits', { text: hitCondition }),
    logMessage && t('debug.noteLog', { text: logMessage }),
    enabled && verified === false && t('debug.unverified'),
  ];
  return notes.filter(Boolean).join(' · ');
}

function breakpointRow(store: BreakpointStore, filePath: string, breakpoint: Breakpoint, ports: Ports): HTMLElement {
  const { line, enabled } = breakpoint;
  const place = `${ports.displayPath(filePath)}:${line}`;
  const note = breakpointNote(breakpoint);
  const check = element('input', {
    type: 'checkbox',
    checked: enabled,
    'aria-label': place,
    // Inverts the state the row was built with, not the one the checkbox has now.
    onchange: () => void store.setEnabled(filePath, line, !enabled),
  });
  const open = element(
    'button',
    {
      type: 'button',
      class: 'debug-place',
      title: `${place}\n${note}`,
      // The opener takes a line one lower than the label shows: 12 is passed as 11.
      onclick: () => ports.openFile(filePath, line - 1),
    },
    element('span', { class: 'debug-label' }, `${baseName(filePath)}:${line}`),
    element('span', { class: 'debug-location' }, note),
  );
  const edit = kitButton({
    label: t('debug.breakpointEdit'),
    icon: 'edit',
    onClick: () => ports.editBreakpoint(filePath, line),
  });
  const remove = button('×', t('debug.breakpointRemoveAction'), () => store.remove(filePath, line));
  // Control name and place together keep the keys apart, such as "edit" and "remove" on the same
  // line.
  for (const [name, control] of Object.entries({ check, open, edit, remove }))
    withFocusKey(control, `${name}-${place}`);
  return element(
    'div',
    { class: enabled ? 'debug-row debug-breakpoint' : 'debug-row debug-breakpoint off' },
    element('label', { class: 'v-check' }, check),
    open,
    edit,
    remove,
  );
}
