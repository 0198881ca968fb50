/*
 * Text typed into a one-row field is sent for evaluation, recalled with the arrow keys, and
 * completed by names that the debug adapter offers. Typing closes the open choices and asks anew,
 * and a growing request number lets a late answer be recognised and dropped. Keys in the field
 * lead to the history, the choices or sending, while keys in the list of choices move among them
 * or go back to the field. Sending stores the expression, empties the field, tells the owner, and
 * then runs it.
 */
import { MAX_DEBUG_EVALUATE_EXPRESSION_CHARS } from '#contracts/shared/debug/limits.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { recordsOf, textOf, type AnswerRecord } from '../../../model/developer/debug/answers.ts';
import type { DebugController } from '../../../model/developer/debug/debug-controller.ts';
import { element } from '../../kit/element.ts';
import { moveAmongRows } from './controls.ts';
import { MAX_CONSOLE_COMPLETIONS, MAX_CONSOLE_HISTORY } from './limits.ts';

/** The console's field, with what was sent before and what the adapter would complete. */
export class ConsoleInput {
  readonly inputEl = element('textarea', {
    rows: 1,
    spellcheck: false,
    maxlength: MAX_DEBUG_EVALUATE_EXPRESSION_CHARS,
    oninput: () => void this.complete(),
    onkeydown: (event) => this.#onKey(event),
  });
  readonly completionsEl = element('div', {
    class: 'debug-completions',
    role: 'listbox',
    hidden: true,
    onkeydown: (event) => this.#onChoiceKey(event),
  });
  readonly #controller: DebugController;
  readonly #onSend: () => void;
  /**
   * Oldest first, without equal neighbours. It is replaced and not changed in place.
   */
  #history: readonly string[] = [];
  /** The history's length while the field shows none of it. */
  #historyIndex = 0;
  /**
   * What stood in the field when the walk through the history began.
   */
  #draft = '';
  #completionRequest = 0;

  constructor(controller: DebugController, onSend: () => void) {
    this.#controller = controller;
    this.#onSend = onSend;
  }

  refreshLabels(): void {
    this.inputEl.placeholder = t('debug.evaluatePlaceholder');
    this.inputEl.ariaLabel = this.inputEl.placeholder;
    this.completionsEl.ariaLabel = t('debug.completions');
  }

  async complete(): Promise<void> {
    const { features, activeFrameId: frameId } = this.#controller;
    const { value: text, selectionStart: caret } = this.inputEl;
    const request = this.closeCompletions();
    if (!text || !features.supports('completions')) return;
    const lines = text.slice(0, caret).split('\n');
    const lineStart = caret - (lines.at(-1)?.length ?? 0);
    const args = { text, line: lines.length, column: caret - lineStart + 1, ...(frameId !== undefined && { frameId }) };
    const answer = await features.request({ method: 'completions', args }).catch(() => undefined);
    // The ranges in an answer are positions in the text that was sent, so it counts only while
    // that text stands and no later request or closing came between.
    if (request !== this.#completionRequest || text !== this.inputEl.value) return;

    // Adapters answer every name in reach, and leave the choice by what is typed to their client.
    const typed = /[\p{L}\p{N}_$]*$/u.exec(text.slice(0, caret))?.[0].toLowerCase() ?? '';
    const targets = recordsOf(answer?.['targets']).filter(({ label }) => textOf(label).toLowerCase().includes(typed));
    const rank = ({ label }: AnswerRecord): number => (textOf(label).toLowerCase().startsWith(typed) ? 0 : 1);
    // The sort is stable: names that begin with what is typed come first, and the adapter's order
    // stands within both groups. With nothing typed, every target passes and ranks alike.
    const choices = targets
      .toSorted((left, right) => rank(left) - rank(right))
      .slice(0, MAX_CONSOLE_COMPLETIONS)
      .map((target) => {
        const onclick = (): void => this.#choose(target, text, caret, lineStart);
        const attributes = { type: 'button', class: 'choice-line', role: 'option', tabindex: -1, onclick } as const;
        return element('button', attributes, textOf(target['label']));
      });
    this.completionsEl.replaceChildren(...choices);
    this.completionsEl.hidden = choices.length === 0;
  }

  /** Also drops an answer that is on its way. Answers the number of the next request. */
  closeCompletions(): number {
    this.completionsEl.replaceChildren();
    this.completionsEl.hidden = true;
    return ++this.#completionRequest;
  }

  #choose({ start, length, text: own, label }: AnswerRecord, text: string, caret: number, lineStart: number): void {
    // `start` counts from the beginning of the caret's line. In "x + tot", start 4 and length 3
    // replace "tot". Without a start, the text goes in at the caret.
    const from = typeof start === 'number' ? lineStart + start : caret;
    const to = from + (typeof length === 'number' ? length : 0);
    const inserted = textOf(own) || textOf(label);
    const typed = /[\p{L}\p{N}_$]*$/u.exec(text.slice(0, caret))?.[0] ?? '';
    // A whole name without a range completes its beginning: "tot" and "total" make no "tottotal".
    const isWholeName = typeof start !== 'number' && inserted.toLowerCase().startsWith(typed.toLowerCase());
    const head = text.slice(0, isWholeName ? caret - typed.length : from) + inserted;
    this.inputEl.value = head + text.slice(isWholeName ? caret : to);
    this.inputEl.focus();
    this.inputEl.setSelectionRange(head.length, head.length);
    this.closeCompletions();
  }

  #onKey(event: KeyboardEvent): void {
    if (event.isComposing) return;
    const { key, shiftKey } = event;
    // Looked up before Escape empties the list, because that key is swallowed only if there was a
    // choice to close.
    const firstChoice = this.completionsEl.querySelector('button');
    // With several lines in the field the arrows fall through to the last branch and move the
    // caret as usual.
    if ((key === 'ArrowUp' || key === 'ArrowDown') && !this.inputEl.value.includes('\n')) {
      this.#recall(key === 'ArrowUp' ? -1 : 1);
    } else if (key === 'Escape') {
      this.closeCompletions();
      if (!firstChoice) return;
    } else if (key === 'Tab' && !shiftKey && firstChoice) {
      // Among several choices the keyboard moves into the list; a single one is taken at once.
      if (firstChoice.nextElementSibling) firstChoice.focus();
      else firstChoice.click();
    } else if (key === 'Enter' && !shiftKey) {
      this.#send();
    } else {
      return;
    }
    event.preventDefault();
  }

  #onChoiceKey(event: KeyboardEvent): void {
    if (event.key !== 'Escape') return moveAmongRows(event, this.completionsEl, 'button');
    event.preventDefault();
    this.inputEl.focus();
    this.closeCompletions();
  }

  #recall(step: number): void {
    const { length } = this.#history;
    // With two entries the index rests at 2. Up leads to 1, then 0, and stays there; Down twice
    // leads back to 2, where there is no entry and the draft returns. Changes to a recalled entry
    // are lost on the next step.
    if (this.#historyIndex === length) this.#draft = this.inputEl.value;
    this.#historyIndex = Math.min(length, Math.max(0, this.#historyIndex + step));
    this.inputEl.value = this.#history[this.#historyIndex] ?? this.#draft;
    this.closeCompletions();
  }

  #send(): void {
    const expression = this.inputEl.value.trim();
    if (!expression) return;
    if (this.#history.at(-1) !== expression) this.#history = [...this.#history, expression].slice(-MAX_CONSOLE_HISTORY);
    this.#historyIndex = this.#history.length;
    this.#draft = '';
    this.inputEl.value = '';
    this.closeCompletions();
    // The owner comes before the run, so that a console scrolled to its end now also follows the
    // lines that the run prints.
    this.#onSend();
    void this.#controller.runInConsole(expression);
  }
}
