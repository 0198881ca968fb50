/** The sections in which a session is told to stop at exceptions, in functions and at data. */
import type { DebugExceptionFilter } from '#contracts/shared/debug/features.ts';
import { MAX_BREAKPOINT_TEXT_CHARS } from '#contracts/shared/debug/limits.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { DebugController } from '../../../model/developer/debug/debug-controller.ts';
import type { Verdict } from '../../../model/developer/debug/features/contract.ts';
import { promptDialog } from '../../dialogs/prompt-dialog.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import { action, button, emptyRow, withFocusKey } from './controls.ts';

/** The usual adapters name their filters in English only. */
const KNOWN_FILTERS: Readonly<Record<string, 'raised' | 'caught' | 'uncaught' | 'userUncaught'>> = {
  'Raised Exceptions': 'raised',
  'Caught Exceptions': 'caught',
  'Uncaught Exceptions': 'uncaught',
  'User Uncaught Exceptions': 'userUncaught',
};

/**
 * The filters come from what the debug adapter reports as its capabilities; with none reported
 * there are no rows. The rows read the configuration once, as they are made, so a change shows
 * only when they are made again.
 */
export function exceptionFilterRows(controller: DebugController): readonly HTMLElement[] {
  const filters = controller.features.capabilities.exceptionBreakpointFilters ?? [];
  return filters.map((filter) => exceptionFilterRow(controller, filter));
}

function exceptionFilterRow(controller: DebugController, offered: DebugExceptionFilter): HTMLElement {
  const { features } = controller;
  const { filter } = offered;
  // The adapter's label is the key here, not its filter id: 'Caught Exceptions' finds 'caught' and
  // so gets the translated label and hint. A label that is not in the table is shown as the
  // adapter wrote it, with the adapter's own description.
  const known = KNOWN_FILTERS[offered.label];
  const label = known ? t(`debug.exceptionFilter.${known}`) : offered.label;
  // Being in the map means that the filter is on. Its value may be undefined, for a filter without
  // a condition, so get alone could not tell on from off.
  const isOn = features.configuration.filters.has(filter);
  const condition = features.configuration.filters.get(filter);
  // The browser has already flipped the box when the request goes out, so a failure puts it back
  // to the state this row was drawn with.
  const set = (enabled: boolean, text?: string): Promise<void> =>
    features.setExceptionFilter(filter, enabled, text).catch((error: unknown) => {
      check.checked = isOn;
      controller.reportError(error);
    });
  // The condition goes along with either change, so ticking or unticking the box does not by
  // itself drop it from the request.
  const check = element('input', { type: 'checkbox', checked: isOn, onchange: () => void set(!isOn, condition) });
  const askCondition = async (): Promise<void> => {
    const options = { hint: offered.conditionDescription, value: condition, allowEmpty: true };
    const text = await promptDialog(() => `${t('debug.breakpointCondition')}: ${label}`, options);
    // Null means that the dialog was left without an answer. An empty text is an answer and goes
    // through, and any answer also turns the filter on.
    if (text !== null) await set(true, text.slice(0, MAX_BREAKPOINT_TEXT_CHARS));
  };
  // The button is placed in the row only if this filter takes a condition and the adapter accepts
  // options for filters.
  const edit = kitButton({ label: t('debug.breakpointCondition'), icon: 'edit', onClick: () => void askCondition() });
  return element(
    'div',
    { class: 'debug-row', title: known ? t(`debug.exceptionFilterHint.${known}`) : offered.description },
    element(
      'label',
      { class: 'v-check' },
      withFocusKey(check, `filter-${filter}`),
      element('span', { class: 'debug-label' }, label),
    ),
    element('span', { class: 'debug-location' }, condition && t('debug.noteCondition', { text: condition })),
    offered.supportsCondition &&
      features.capabilities.supportsExceptionFilterOptions &&
      withFocusKey(edit, `filter-condition-${filter}`),
  );
}

/**
 * Rows for entries that are sent as a whole list: keep receives those that remain, not the one
 * removed.
 */
function removableRows<Entry extends Verdict & { readonly name: string }>(
  controller: DebugController,
  entries: readonly Entry[],
  keep: (entries: readonly Entry[]) => Promise<void>,
): readonly HTMLElement[] {
  return entries.map((entry, index) => {
    // The adapter's message wins even for a verified entry; without one, only an unverified entry
    // gets a note.
    const note = entry.message ?? (entry.verified ? '' : t('debug.unverified'));
    // The index is that of the list drawn here, and toSpliced leaves that list as it is: × on the
    // second of [a, b, c] hands over [a, c].
    const remove = (): void => void keep(entries.toSpliced(index, 1)).catch((error) => controller.reportError(error));
    return element(
      'div',
      { class: 'debug-row', title: note },
      element('span', { class: 'debug-label' }, entry.name),
      element('span', { class: 'debug-location' }, note),
      button('×', t('debug.breakpointRemoveAction'), remove),
    );
  });
}

export function functionBreakpointRows(controller: DebugController): readonly HTMLElement[] {
  const { features } = controller;
  const add = async (): Promise<void> => {
    const name = await promptDialog(() => t('debug.functionName'));
    // A name that is already there is taken out before it is added at the end, so it can't occur
    // twice: adding f to [f, g] sends [g, f].
    const others = features.configuration.functions.filter((each) => each.name !== name);
    if (name !== null) await features.setFunctionBreakpoints([...others, { name }]);
  };
  const addButton = action(t('debug.addFunctionBreakpoint'), add, (error) => controller.reportError(error), {
    link: true,
  });
  return [
    ...removableRows(controller, features.configuration.functions, (kept) => features.setFunctionBreakpoints(kept)),
    withFocusKey(addButton, 'add-function'),
  ];
}

/**
 * There is no button to add one here, since a data breakpoint needs a variable; the context menu
 * of the variable tree adds it.
 */
export function dataBreakpointRows(controller: DebugController): readonly HTMLElement[] {
  const { features } = controller;
  const rows = removableRows(controller, features.configuration.data, (kept) => features.setDataBreakpoints(kept));
  return rows.length > 0 ? rows : [emptyRow(t('debug.noDataBreakpoints'))];
}
