/** The small parts that the debugger's views share. */
import { failureText } from '#core/shared/text/failure-text.ts';
import { element, type ElementChild } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import type { ReportError } from './contract.ts';

/** A small quiet button that shows a sign. */
export function button(glyph: string, title: string, onClick: () => void): HTMLButtonElement {
  const attributes = { type: 'button', class: 'v-btn v-ghost v-icon debug-glyph', title, 'aria-label': title };
  return element('button', { ...attributes, onclick: onClick }, glyph);
}

/** By its key an element gets the keyboard back after it was drawn anew. */
export function withFocusKey<Target extends HTMLElement>(target: Target, key: string): Target {
  target.dataset['debugFocus'] = key;
  return target;
}

export function emptyRow(text: string): HTMLElement {
  return element('div', { class: 'debug-empty' }, text);
}

async function runDisabled(target: HTMLButtonElement, run: () => unknown, reportError: ReportError): Promise<void> {
  const hadFocus = document.activeElement === target;
  target.disabled = true;
  try {
    await run();
  } catch (error) {
    reportError(error);
  }
  target.disabled = false;
  if (hadFocus && document.activeElement === document.body) target.focus({ preventScroll: true });
}

export interface ActionOptions {
  readonly ai?: boolean;
  readonly primary?: boolean;
  readonly link?: boolean;
}

/** A button that is off while its work runs. */
export function action(
  label: string,
  run: () => unknown,
  reportError: ReportError,
  { ai, primary, link }: ActionOptions = {},
): HTMLButtonElement {
  const made = kitButton({
    label,
    icon: ai ? 'sparkle' : undefined,
    showLabel: true,
    variant: primary ? 'primary' : link ? 'ghost' : 'default',
    className: link ? 'debug-link' : undefined,
    onClick: () => void runDisabled(made, run, reportError),
  });
  return made;
}

/** Its last failure is its tooltip. */
export function featureAction(label: string, run: () => unknown): HTMLButtonElement {
  const mark = (failure?: string): void => {
    made.title = failure ?? label;
    made.classList.toggle('debug-failed', failure !== undefined);
  };
  const attempt = (): unknown => {
    mark();
    return run();
  };
  const made = action(label, attempt, (error) => mark(failureText(error)), { link: true });
  return made;
}

export interface Section {
  readonly el: HTMLDetailsElement;
  readonly body: HTMLElement;
}

export function section(title: string, ...content: readonly ElementChild[]): Section {
  const body = element('div', { class: 'debug-feature-body' }, ...content);
  const el = element('details', { class: 'v-section debug-feature', open: true }, element('summary', {}, title), body);
  return { el, body };
}

function valueKind(text: string): string | undefined {
  if (/^-?(\d[\d_]*\.?\d*(e[+-]?\d+)?n?|0x[\da-f]+|NaN|Infinity)$/i.test(text)) return 'number';
  if (/^(true|false|null|undefined|nil|none)$/i.test(text)) return 'keyword';
  return /^["'`]/.test(text) ? 'string' : undefined;
}

export function showValue(target: HTMLElement, text: string): void {
  target.textContent = text;
  target.title = text;
  target.dataset['kind'] = valueKind(text) ?? 'other';
}

export function valueElement(text: string): HTMLElement {
  const made = element('span', { class: 'debug-value' });
  showValue(made, text);
  return made;
}

/**
 * Lets a person change a value in its place, by a double click or F2. `save` answers the value that the program has
 * then. Answers what begins an edit.
 */
export function editableDebugValue(
  target: HTMLElement,
  current: () => string,
  save: (value: string) => Promise<string>,
): () => void {
  function finish(text: string): void {
    target.classList.remove('editing');
    showValue(target, text);
    target.focus();
  }

  function begin(): void {
    if (target.classList.contains('editing')) return;
    const before = target.textContent;
    const name = target.previousElementSibling?.textContent;
    const input = element('input', { class: 'v-input', value: current(), spellcheck: false, 'aria-label': name });
    const problem = element('div', { class: 'v-error-text', role: 'alert' });
    const submit = async (): Promise<void> => {
      // The keyboard waits on the value, whose key brings it back if the row is drawn anew.
      target.focus();
      input.disabled = true;
      try {
        finish(await save(input.value));
      } catch (error) {
        input.disabled = false;
        problem.textContent = failureText(error);
        input.focus();
      }
    };
    input.addEventListener('keydown', (event) => {
      if (event.isComposing || input.disabled || (event.key !== 'Escape' && event.key !== 'Enter')) return;
      event.preventDefault();
      event.stopPropagation();
      if (event.key === 'Escape') finish(before);
      else void submit();
    });
    target.classList.add('editing');
    target.replaceChildren(input, problem);
    input.focus();
    input.select();
  }

  target.tabIndex = 0;
  target.addEventListener('dblclick', begin);
  target.addEventListener('keydown', (event) => {
    if (event.key !== 'F2') return;
    event.preventDefault();
    event.stopPropagation();
    begin();
  });
  return begin;
}

const CONTROLS = 'button, input, [tabindex]';

/** What the keyboard can reach of a row: itself, or what stands in it. */
function controlsOf(row: HTMLElement): readonly HTMLElement[] {
  return row.matches(CONTROLS) ? [row] : [...row.querySelectorAll<HTMLElement>(CONTROLS)];
}

/** Lets Tab pass a list in one row: that which had the keyboard last, or else the first. Call it after each drawing. */
export function keepOneStop(list: HTMLElement, selector: string): void {
  const rows = [...list.querySelectorAll<HTMLElement>(selector)];
  const stop =
    rows.find((row) => row.contains(document.activeElement)) ??
    rows.find((row) => controlsOf(row).some(({ tabIndex }) => tabIndex === 0));
  for (const row of rows) for (const control of controlsOf(row)) control.tabIndex = row === stop ? 0 : -1;
}

/** A list that is one stop of the Tab key. Up, Down, Home and End move the keyboard among its visible rows. */
export function listOfRows(selector: string, className?: string): HTMLElement {
  const list = element('div', {
    class: className,
    onfocusin: () => keepOneStop(list, selector),
    onkeydown: (event) => moveAmongRows(event, list, selector),
  });
  return list;
}

export function moveAmongRows(event: KeyboardEvent, list: HTMLElement, selector: string): void {
  const target = event.target as HTMLElement;
  if (target.matches('input:not([type=checkbox]), select') || event.ctrlKey || event.metaKey || event.altKey) return;
  const rows = [...list.querySelectorAll<HTMLElement>(selector)].filter((row) => !row.closest('[hidden]'));
  const index = rows.findIndex((row) => row.contains(target));
  const places: Record<string, number> = { ArrowDown: index + 1, ArrowUp: index - 1, Home: 0, End: rows.length - 1 };
  const place = places[event.key];
  if (place === undefined) return;
  event.preventDefault();
  const [from, to] = [rows[index], rows[place]].map((row) => (row ? controlsOf(row) : []));
  (to?.[from?.indexOf(target) ?? 0] ?? to?.[0])?.focus();
}
