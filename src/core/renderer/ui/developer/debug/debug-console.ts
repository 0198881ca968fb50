/*
 * The console's lines are mirrored into rows, and each paint compares the controller's list with
 * what was drawn last. Rows whose lines went are taken from the front, a last line that has grown
 * is drawn again, and new lines are appended. Requests to paint are gathered into one animation
 * frame, while showing the view paints at once. Long output is put into groups whose layout can
 * wait, and results with values inside unfold on demand, reading from the session that made them.
 * The view follows the output only if it stood near the end before the paint.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { DebugConsoleLine } from '../../../model/developer/debug/contract.ts';
import type { DebugController } from '../../../model/developer/debug/debug-controller.ts';
import { element } from '../../kit/element.ts';
import { kitButton, setKitButtonContent } from '../../kit/kit-button.ts';
import type { WorkbenchView } from '../../panels/contract.ts';
import { cleanLogText } from '../../panels/log-text.ts';
import { isOnScreen } from '../../panels/on-screen.ts';
import { ConsoleInput } from './console-input.ts';
import {
  CONSOLE_DRAWN_LINES,
  CONSOLE_FOLLOW_PX,
  CONSOLE_LINE_PX,
  MAX_CONSOLE_DEPTH,
  MAX_CONSOLE_VALUES,
} from './limits.ts';
import './debug.css';
import './debug-console.css';

/** What the presented session has printed, and a field in which to ask it. A paint touches only what came and went. */
export class DebugConsoleView implements WorkbenchView {
  readonly el: HTMLElement;
  readonly outputEl = element('div', { class: 'debug-console-output', role: 'log', tabindex: 0 });
  readonly input: ConsoleInput;
  readonly #controller: DebugController;
  readonly #clear: HTMLButtonElement;
  #frame = 0;
  /**
   * Set by a request and cleared by a paint, so a frame that was asked for before a direct paint
   * finds nothing left to do.
   */
  #isDirty = false;
  #isDisposed = false;
  #renderedCount = 0;
  /**
   * The line object itself, found again by identity, together with the text it had when drawn,
   * since its text can grow later.
   */
  #lastRenderedLine: DebugConsoleLine | undefined;
  #lastRenderedText = '';

  constructor(controller: DebugController) {
    this.#controller = controller;
    // Sending scrolls to the end, so the next paint finds the view there and keeps following.
    this.input = new ConsoleInput(controller, () => this.#scrollToEnd());
    this.#clear = kitButton({ label: '', icon: 'clear', onClick: () => controller.clearConsole() });
    const field = element(
      'div',
      { class: 'debug-console-input' },
      this.input.completionsEl,
      this.input.inputEl,
      this.#clear,
    );
    // `relatedTarget` is null when nothing on the page takes the keyboard, which closes the
    // choices too. A move from the field into its choices leaves them open.
    field.addEventListener('focusout', ({ relatedTarget }) => {
      if (!field.contains(relatedTarget as Node | null)) this.input.closeCompletions();
    });
    this.el = element('div', { class: 'debug-console' }, this.outputEl, field);
    this.refreshLabels();
    this.paint();
  }

  /** Asks for a paint: one for each frame of the display, and none off screen. */
  refresh(): void {
    if (this.#isDisposed) return;
    this.#isDirty = true;
    if (this.#frame !== 0 || !isOnScreen(this.el)) return;
    this.#frame = requestAnimationFrame(() => {
      this.#frame = 0;
      if (this.#isDirty && isOnScreen(this.el)) this.paint();
    });
  }

  /** A hidden element forgets how far it was scrolled. */
  onShow(): void {
    this.paint();
    this.#scrollToEnd();
  }

  paint(): void {
    const { outputEl } = this;
    const lines = this.#controller.consoleLines;
    this.#isDirty = false;
    // Measured before the rows change, because new rows would push the end away from where the
    // reader stood.
    const isAtEnd = outputEl.scrollHeight - outputEl.scrollTop - outputEl.clientHeight <= CONSOLE_FOLLOW_PX;
    // Say five rows are drawn and two lines came while the first two went: the last drawn line is
    // now at index 2, so three are kept and two dropped. If that line is gone, all is drawn anew.
    let kept = this.#lastRenderedLine ? lines.lastIndexOf(this.#lastRenderedLine) + 1 : 0;
    if (kept === 0) outputEl.replaceChildren();
    else for (let dropped = this.#renderedCount - kept; dropped > 0; dropped--) this.#dropFirst();
    // The last line grew in place, so its row is replaced. If "tot" became "total" and "next"
    // followed, `kept` goes from 2 to 1 and two rows are drawn.
    if (kept > 0 && this.#lastRenderedLine?.text !== this.#lastRenderedText) {
      outputEl.lastChild?.remove();
      kept -= 1;
    }
    outputEl.append(...this.#rows(lines.slice(kept)));
    this.#renderedCount = lines.length;
    this.#lastRenderedLine = lines.at(-1);
    this.#lastRenderedText = this.#lastRenderedLine?.text ?? '';
    if (isAtEnd) this.#scrollToEnd();
  }

  lineElement({ category, text, sessionId, variablesReference }: DebugConsoleLine): HTMLElement {
    const attributes = { class: 'debug-console-line', 'data-category': category };
    const row = element('div', attributes, cleanLogText(text).replace(/\n$/, ''));
    if (sessionId !== undefined && variablesReference)
      row.append(this.#unfolding(t('debug.expandResult'), sessionId, variablesReference, 0));
    return row;
  }

  /** Values can be read only while their session is presented and stopped. */
  async appendValues(parent: HTMLElement, sessionId: string, reference: number, depth: number): Promise<void> {
    const controller = this.#controller;
    const isReadable = (): boolean => controller.session?.sessionId === sessionId && controller.isStopped;
    if (depth > MAX_CONSOLE_DEPTH || !isReadable()) return;
    const variables = await controller.variables(reference).catch(() => []);
    // Asked again after the wait: the program may have gone on, or the row may have been dropped
    // meanwhile.
    if (this.#isDisposed || !parent.isConnected || !isReadable()) return;
    for (const { name, value, variablesReference } of variables.slice(0, MAX_CONSOLE_VALUES)) {
      const text = `${name}: ${value}`;
      parent.append(
        variablesReference > 0
          ? this.#unfolding(text, sessionId, variablesReference, depth + 1)
          : element('div', { class: 'debug-console-value' }, text),
      );
    }
  }

  refreshLabels(): void {
    this.input.refreshLabels();
    this.outputEl.ariaLabel = t('debug.console');
    setKitButtonContent(this.#clear, { label: t('output.clear'), icon: 'clear' });
  }

  focus(): void {
    this.input.inputEl.focus();
  }

  dispose(): void {
    this.#isDisposed = true;
    this.input.closeCompletions();
    cancelAnimationFrame(this.#frame);
    this.el.remove();
  }

  /** A program may print faster than the page can lay it out: what has already passed waits until it comes in sight. */
  #rows(lines: readonly DebugConsoleLine[]): readonly HTMLElement[] {
    const heights = lines.map(({ text }) => text.match(/\n/g)?.length ?? 1);
    let first = lines.length;
    // Counts back from the end. Were the limit 3, ten lines of height 1 would leave the last four
    // as plain rows and put the six before them into two groups of three. The last line thus stays
    // a direct child of the output, on which replacing a grown line relies.
    for (let below = 0; first > 0 && below <= CONSOLE_DRAWN_LINES; first--) below += heights[first - 1]!;
    const passed: HTMLElement[] = [];
    // Together: the page looks after each that waits at every frame.
    for (let from = 0, to = 0; from < first; from = to) {
      let height = 0;
      while (to < first && height < CONSOLE_DRAWN_LINES) height += heights[to++]!;
      const group = element('div', { class: 'debug-console-passed' });
      group.append(...lines.slice(from, to).map((line) => this.lineElement(line)));
      // Stands in for the height of a group not laid out yet; with `auto` the browser prefers the
      // size it remembers from an earlier layout.
      group.style.containIntrinsicHeight = `auto ${height * CONSOLE_LINE_PX}px`;
      passed.push(group);
    }
    return [...passed, ...lines.slice(first).map((line) => this.lineElement(line))];
  }

  /**
   * Takes away one line, be it a row of its own or the first within a group. A group goes together
   * with its last line.
   */
  #dropFirst(): void {
    const first = this.outputEl.firstElementChild;
    if (first?.className !== 'debug-console-passed') first?.remove();
    else if (first.childElementCount > 1) first.firstElementChild?.remove();
    else first.remove();
  }

  #unfolding(label: string, sessionId: string, reference: number, depth: number): HTMLElement {
    const body = element('div', { class: 'v-section-body' });
    const details = element('details', { class: 'v-section' }, element('summary', {}, label), body);
    // Values are read on the first opening only, so closing and opening again appends nothing
    // twice.
    details.addEventListener('toggle', () => void this.appendValues(body, sessionId, reference, depth), { once: true });
    return details;
  }

  #scrollToEnd(): void {
    this.outputEl.scrollTop = this.outputEl.scrollHeight;
  }
}
