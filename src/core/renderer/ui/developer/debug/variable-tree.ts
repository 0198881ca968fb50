/*
 * Draws the scopes of the selected frame as a tree whose variables are read only when their parent
 * is open. A render asks for the scopes, builds a group for each outside the document, follows the
 * branches that were open before, and swaps everything in at once. Because all of this waits for
 * the debugger, each drawing carries an isCurrent check that is passed down through the levels;
 * after a newer render, a change of values or dispose, late answers are discarded and edits
 * refused. Opened and closed branches are remembered by path, as references belong to a single
 * stop.
 */
import type { DebugScope, DebugVariable } from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { DebugController } from '../../../model/developer/debug/debug-controller.ts';
import { element } from '../../kit/element.ts';
import { icon } from '../../kit/icon.ts';
import { showContextMenu, type MenuCommand } from '../../menus/context-menu.ts';
import type { DebugPanelPorts } from './contract.ts';
import { editableDebugValue, emptyRow, keepOneStop, listOfRows, valueElement, withFocusKey } from './controls.ts';
import { MAX_REOPENED_VARIABLES, VARIABLE_PAGE_ROWS } from './limits.ts';
import { debugValueAnomaly } from './session-status.ts';

const ROWS = '.debug-scope, .debug-variable, .debug-more';

/** Where rows are drawn: below a scope or a variable. */
interface Level {
  /**
   * The container whose children are read, and the one named when a child is set or watched for
   * changes.
   */
  readonly reference: number;
  /** The names from the scope down to here. */
  readonly path: string;
  readonly depth: number;
  /** Whether this drawing is still the latest, and about the selected frame. */
  readonly isCurrent: () => boolean;
}

function arrow(isExpandable: boolean): HTMLElement {
  return element('span', { class: 'tree-arrow' }, isExpandable && icon('chevron-right'));
}

/** The scopes of the selected frame with their variables. What a person has opened is open again after a step. */
export class VariableTree {
  readonly el = listOfRows(ROWS, 'debug-variables');
  readonly #controller: DebugController;
  readonly #ports: Pick<DebugPanelPorts, 'additions' | 'copy'>;
  /** By path, the latest choice last. */
  readonly #choices = new Map<string, boolean>();
  /**
   * The number of the latest drawing; raising it makes all earlier ones outdated.
   */
  #variablesRender = 0;

  constructor(controller: DebugController, ports: Pick<DebugPanelPorts, 'additions' | 'copy'>) {
    this.#controller = controller;
    this.#ports = ports;
  }

  /** The rows of before stay, out of use, until the new ones are whole. */
  async render(): Promise<void> {
    const controller = this.#controller;
    const { activeFrameId, valuesRevision } = controller;
    // Raised before the early return too, so that a drawing still on its way can't replace the
    // message shown while nothing is stopped.
    const drawing = ++this.#variablesRender;
    if (activeFrameId === undefined || !controller.isStopped)
      return this.el.replaceChildren(emptyRow(t('debug.valuesOnPause')));
    const isCurrent = (): boolean => drawing === this.#variablesRender && valuesRevision === controller.valuesRevision;
    // The groups resolve only when their open branches are loaded. A failure to read the scopes
    // becomes a single row with its text.
    const groups = await controller
      .scopes(activeFrameId)
      .then((scopes) => (isCurrent() ? Promise.all(scopes.map((scope) => this.#scopeGroup(scope, isCurrent))) : []))
      .catch((error: unknown) => [emptyRow(failureText(error))]);
    if (!isCurrent()) return;
    // Asked just before the swap, since the person may have moved on during the wait, and since
    // replacing the rows takes the keyboard from the old one.
    const focused = this.el.contains(document.activeElement) && document.activeElement?.closest<HTMLElement>(ROWS);
    this.el.replaceChildren(...groups);
    keepOneStop(this.el, ROWS);
    if (!focused) return;
    const rows = [...this.el.querySelectorAll<HTMLElement>(ROWS)];
    // The rows are new elements, so the one that had the keyboard is found by its focus key; if it
    // is gone, the first row takes over.
    const same = rows.find(({ dataset }) => dataset['debugFocus'] === focused.dataset['debugFocus']);
    (same ?? rows[0])?.focus({ preventScroll: true });
  }

  /**
   * Makes any drawing under way outdated, so it ends without touching the element.
   */
  dispose(): void {
    this.#variablesRender += 1;
  }

  /**
   * A scope is open unless the person closed it, whereas a variable is closed unless the person
   * opened it.
   */
  async #scopeGroup(
    { name, variablesReference, expensive }: DebugScope,
    isCurrent: () => boolean,
  ): Promise<HTMLElement> {
    const header = element('button', { type: 'button', class: 'debug-row debug-scope' }, arrow(true), name);
    const body = element('div', { role: 'tree', 'aria-label': name });
    const level = { reference: variablesReference, path: name, depth: 0, isCurrent };
    // An expensive scope is never read unasked.
    await this.#makeExpandable(header, body, level, !expensive && (this.#choices.get(name) ?? true));
    return element('div', {}, withFocusKey(header, `scope-${name}`), body);
  }

  /**
   * Lets a row open and close its body, by mouse and keyboard, and resolves when the body is
   * loaded if it starts open. That is how a whole render waits for nested branches.
   */
  async #makeExpandable(row: HTMLElement, body: HTMLElement, level: Level, isOpen: boolean): Promise<void> {
    let loading: Promise<void> | undefined;
    const show = async (open: boolean): Promise<void> => {
      row.ariaExpanded = String(open);
      body.hidden = !open;
      // The first load is kept, so closing and opening again shows the same rows without another
      // request, and a quick second opening waits for the first.
      if (open) await (loading ??= this.#load(body, level));
    };
    const choose = (open: boolean): void => {
      // Deleting first moves the path to the end of the map, which keeps insertion order. The
      // first key is then the choice made longest ago, and the one to go when there are too many.
      this.#choices.delete(level.path);
      this.#choices.set(level.path, open);
      if (this.#choices.size > MAX_REOPENED_VARIABLES) this.#choices.delete(this.#choices.keys().next().value ?? '');
      void show(open);
    };
    row.addEventListener('click', ({ target }) => {
      // A click inside a value that is being edited must not close the row around it.
      if (!(target as Element).closest('.editing')) choose(row.ariaExpanded !== 'true');
    });
    row.addEventListener('keydown', (event) => {
      // The arrows set a state and Enter turns it round. Keys pressed in an element inside the row
      // are left alone, and preventing the default keeps Enter on a scope's button from also
      // causing a click, which would undo the choice.
      const wanted: Record<string, boolean> = {
        ArrowRight: true,
        ArrowLeft: false,
        Enter: row.ariaExpanded !== 'true',
      };
      const open = event.target === row ? wanted[event.key] : undefined;
      if (open === undefined) return;
      event.preventDefault();
      choose(open);
    });
    await show(isOpen);
  }

  async #load(body: HTMLElement, level: Level): Promise<void> {
    // Checked before the request, so an outdated drawing asks for nothing more, and again once the
    // answer is there.
    if (!level.isCurrent()) return;
    try {
      const variables = await this.#controller.variables(level.reference);
      if (level.isCurrent()) await this.#appendPage(body, variables, level);
    } catch (error) {
      body.replaceChildren(emptyRow(failureText(error)));
    }
  }

  /**
   * Draws one page and keeps the rest for a button. If a page held 100 rows, 250 variables would
   * give 100 rows and an offer of 150, then 100 and an offer of 50, then the last 50 and no
   * button.
   */
  async #appendPage(body: HTMLElement, variables: readonly DebugVariable[], level: Level): Promise<void> {
    const page = variables.slice(0, VARIABLE_PAGE_ROWS);
    const rest = variables.slice(VARIABLE_PAGE_ROWS);
    // The variables are worked on side by side, but Promise.all keeps their order; flat is needed
    // because a variable with children gives both a row and a body.
    body.append(...(await Promise.all(page.map((variable) => this.#variableRows(variable, level)))).flat());
    if (rest.length === 0) return;
    const attributes = { type: 'button', class: 'debug-row debug-more', role: 'treeitem', tabindex: -1 };
    const more = element(
      'button',
      { ...attributes, '--depth': level.depth },
      t('debug.showMore', { count: rest.length }),
    );
    // The keyboard moves on before the button is removed, as it would otherwise be lost with it.
    more.addEventListener('click', () => {
      // The element before it may be the body of a closed variable, which can't have the keyboard.
      [...body.querySelectorAll<HTMLElement>(':scope > .debug-variable')].at(-1)?.focus();
      more.remove();
      void this.#appendPage(body, rest, level);
    });
    body.append(more);
  }

  async #variableRows(variable: DebugVariable, level: Level): Promise<readonly HTMLElement[]> {
    const { name, type, variablesReference: reference } = variable;
    // For a member name of user in the scope Local this gives Local, user and name on three lines.
    // Siblings of the same name share a path and so one remembered choice.
    const path = `${level.path}\n${name}`;
    const value = valueElement(variable.value);
    const anomaly = debugValueAnomaly(variable, this.#ports.additions().anomaliesEnabled?.() === true);
    const row = element(
      'div',
      { class: 'debug-row debug-variable', role: 'treeitem', tabindex: -1, '--depth': level.depth },
      arrow(reference > 0),
      element('span', { class: 'debug-name', title: type ? `${name}: ${type}` : name }, name),
      value,
      anomaly &&
        element(
          'span',
          { class: 'debug-anomaly', role: 'img', title: anomaly, 'aria-label': anomaly },
          icon('warning'),
        ),
    );
    withFocusKey(row, `variable-${path}`);
    const edit = this.#makeEditable(value, variable, level);
    row.addEventListener('keydown', (event) => {
      if (event.key !== 'F2' || !edit) return;
      event.preventDefault();
      event.stopPropagation();
      edit();
    });
    row.addEventListener('contextmenu', (event) => {
      // In a field the browser's own menu stays, for cutting and pasting text.
      if (event.target instanceof HTMLInputElement || !level.isCurrent()) return;
      event.preventDefault();
      showContextMenu(event.clientX, event.clientY, this.#commands(variable, level, edit));
    });
    // A reference above zero means that the variable has children to ask for; without one there is
    // nothing to open.
    if (reference <= 0) return [row];
    const body = element('div', { role: 'group' });
    // The children belong to this variable's reference, but keep the isCurrent of the whole
    // drawing.
    const below = { ...level, reference, path, depth: level.depth + 1 };
    await this.#makeExpandable(row, body, below, this.#choices.get(path) === true);
    return [row, body];
  }

  /**
   * Returns the function that starts editing, or undefined if the adapter can't set variables; F2
   * and the menu entry then do nothing or are left out.
   */
  #makeEditable(target: HTMLElement, variable: DebugVariable, level: Level): (() => void) | undefined {
    const { features } = this.#controller;
    if (!features.supports('setVariable')) return undefined;
    const begin = editableDebugValue(
      target,
      () => variable.value,
      async (wanted) => {
        // An edit may be begun in one stop and confirmed after the next, when the reference no
        // longer means the same container.
        if (!level.isCurrent()) throw new Error(t('debug.frameChanged'));
        return features.setVariable(level.reference, variable, wanted);
      },
    );
    // The arrow keys reach the row; Tab passes the whole tree.
    target.tabIndex = -1;
    return begin;
  }

  #commands(variable: DebugVariable, level: Level, edit: (() => void) | undefined): readonly MenuCommand[] {
    const controller = this.#controller;
    const { features } = controller;
    // Without a name from the adapter, only a variable directly in a scope can be watched by its
    // own name. A member such as length would mean nothing on its own, so it gets no watch entry.
    const expression = variable.evaluateName ?? (level.depth === 0 ? variable.name : undefined);
    const command = (label: string, run: () => Promise<unknown>): MenuCommand => ({
      label,
      action: () => void run().catch((error: unknown) => controller.reportError(error)),
    });
    return [
      edit && { label: t('debug.setValue'), keybinding: 'F2', action: edit },
      command(t('debug.copyValue'), () => this.#ports.copy(variable.value)),
      expression && command(t('debug.addWatch'), () => controller.addWatch(expression)),
      features.supports('dataBreakpointInfo') &&
        command(t('debug.addDataBreakpoint'), () => features.addDataBreakpoint(level.reference, variable)),
    ].filter((each) => typeof each === 'object');
  }
}
