/*
 * Builds the problem part of a hover: the messages cut into pages, with buttons to turn them and
 * to call an assistant. `page` is a pure function from a cursor to a text and the cursor that
 * follows. `diagnosticHover` keeps a stack of such cursors, and its `render` draws the top one and
 * replaces the assistant's buttons, so these match the findings on show. Each click first asks
 * `current`, so a hover that has become outdated does nothing.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { element } from '../../../../ui/kit/element.ts';
import { kitButton } from '../../../../ui/kit/kit-button.ts';
import type { DiagnosticAssistantPorts } from '../../code/contract.ts';
import { HOVER_PAGE_CHARS, HOVER_PAGE_ENTRIES } from '../limits.ts';
import { textBlock } from './documentation.ts';

interface Entry {
  readonly diagnostic: LspDiagnostic;
}

/** An entry, and a place in its text. */
export interface PageCursor {
  readonly index: number;
  readonly offset: number;
}

export interface Page {
  readonly text: string;
  /** Every entry of which the page shows something. */
  readonly selected: readonly Entry[];
  /**
   * Null once the last entry has been shown to its end.
   */
  readonly next: PageCursor | null;
}

export const FIRST_PAGE: PageCursor = { index: 0, offset: 0 };
const SEPARATOR = '\n\n';

function entryText({ diagnostic: { source, message, code } }: Entry): string {
  return `${source ? `${source}: ` : ''}${message}${code === undefined ? '' : ` (${code})`}`;
}

/** As much of the entries as one page takes; a character is never cut in two. */
export function page(entries: readonly Entry[], start: PageCursor): Page {
  let { index, offset } = start;
  let text = '';
  const selected: Entry[] = [];
  while (index < entries.length && selected.length < HOVER_PAGE_ENTRIES) {
    const separator = selected.length > 0 ? SEPARATOR : '';
    // The separator counts too: after 8191 of 8192 characters the two line feeds leave room for
    // -1, so the next entry starts a new page.
    const room = HOVER_PAGE_CHARS - text.length - separator.length;
    if (room <= 0) break;
    const whole = entryText(entries[index]!);
    let end = Math.min(whole.length, offset + room);
    // A code point above 0xffff takes two units. If the last unit taken is the first half of such
    // a pair, it is left for the next page.
    if (end < whole.length && whole.codePointAt(end - 1)! > 0xffff) end -= 1;
    // Not even one character fits, so the entry isn't counted as shown here and the next page
    // begins with it.
    if (end === offset && end < whole.length) break;
    selected.push(entries[index]!);
    text += separator + whole.slice(offset, end);
    offset = end;
    // `index` stays on the cut entry and `offset` on the cut, which is where the next page
    // resumes.
    if (end < whole.length) break;
    index += 1;
    offset = 0;
  }
  return { text, selected, next: index < entries.length ? { index, offset } : null };
}

/** The findings at a place, page by page, and what an assistant can do about those of the shown page. */
export function diagnosticHover(
  filePath: string,
  entries: readonly Entry[],
  ports: DiagnosticAssistantPorts,
  current: () => boolean,
): { readonly details: HTMLElement; readonly actions: HTMLElement } {
  /** The last is the shown one. */
  const history = [FIRST_PAGE];
  // Set by `render` alone, so the next button moves to exactly where the shown page ended.
  let following: PageCursor | null = null;
  const text = textBlock('');
  const label = element('span', { role: 'status' });
  const actions = element('div');
  const turn = (name: 'previousDiagnostics' | 'nextDiagnostics', move: () => unknown): HTMLButtonElement =>
    kitButton({
      label: t(`lspPresentation.${name}`),
      variant: 'ghost',
      onClick() {
        if (!current()) return;
        move();
        render();
      },
    });
  const previous = turn('previousDiagnostics', () => history.pop());
  const next = turn('nextDiagnostics', () => following && history.push(following));
  const navigation = element('div', { class: 'cm-lsp-diagnostic-pages' }, previous, label, next);

  function render(): void {
    const shown = page(entries, history.at(-1)!);
    following = shown.next;
    text.textContent = shown.text;
    const buttons = diagnosticAssistActions(filePath, shown.selected, ports, current);
    actions.replaceChildren(...(buttons ? [buttons] : []));
    // The first page must stay on the stack, because `render` reads its top without a check.
    previous.disabled = history.length === 1;
    next.disabled = following === null;
    navigation.hidden = previous.disabled && next.disabled;
    label.textContent = t('lspPresentation.diagnosticsPage', { page: history.length });
  }

  if (current()) render();
  return { details: element('div', {}, text, navigation), actions };
}

/** Null without an assistant that could do anything. */
export function diagnosticAssistActions(
  filePath: string,
  entries: readonly Entry[],
  { diagnosticAssistant, diagnosticAssistantAvailable }: DiagnosticAssistantPorts,
  current: () => boolean,
): HTMLElement | null {
  if (!diagnosticAssistant) return null;
  // `false` stands for explaining and `true` for fixing. Without an availability check both are
  // offered, since only an explicit false withdraws one.
  const offers = [false, true].filter((fix) => diagnosticAssistantAvailable?.(fix) !== false);
  const buttons = entries.flatMap(({ diagnostic }) =>
    offers.map((fix) =>
      kitButton({
        label: t(fix ? 'ai.intelligence.fix' : 'ai.intelligence.explain'),
        icon: 'sparkle',
        showLabel: true,
        variant: 'ghost',
        onClick() {
          // Asked at the click, as the text may have changed since the button was drawn.
          if (current()) diagnosticAssistant(filePath, diagnostic, fix);
        },
      }),
    ),
  );
  return buttons.length > 0 ? element('div', { class: 'cm-lsp-hover-actions' }, ...buttons) : null;
}
