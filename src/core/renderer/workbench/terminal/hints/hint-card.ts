/*
 * Shows a hint and an optional command under the terminal's prompt, and turns clicks and keys into
 * calls on its ports. Showing stores a sanitised view, redraws the card, places it and then
 * scrolls; Markdown is filled in afterwards, if that same view is still up. The stored view is
 * also the sign that the card is open, so placing, key handling and late rendering check it first.
 * Hiding clears the view, gives back the reserved room and reports the dismissal.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { sanitizeTerminalCommandProposal } from '#core/shared/terminal/proposals.ts';
import { element } from '../../../ui/kit/element.ts';
import { kitButton } from '../../../ui/kit/kit-button.ts';
import type { HintView } from './contract.ts';
import { HintComposer } from './hint-composer.ts';
import './hint-card.css';

/** In pixels, within the element that holds the card. */
export interface HintPlacement {
  readonly left: number;
  /** Of the cursor's row. */
  readonly rowTop: number;
  readonly rowHeight: number;
  readonly width: number;
  /**
   * Zero or less counts as not known: the card may then be three rows high, and no space is
   * reserved.
   */
  readonly hostHeight: number;
}

export interface HintCardPorts {
  /** Nothing while the prompt is out of sight. */
  readonly placement: () => HintPlacement | undefined;
  /** How much room the card takes below the rows. */
  readonly reserveSpace?: (pixels: number) => void;
  /** The card was closed while it showed something. */
  readonly dismiss?: () => void;
  /** The card took away the element that had the keyboard. */
  readonly focusLost?: () => void;
  /**
   * Without this port the composer stays hidden, even if a view allows a further question.
   */
  readonly followUp?: (question: string) => void;
  readonly ask: () => void;
  readonly handOff: () => void;
  readonly insert: (command: string) => void;
  readonly run: (command: string) => void;
  /**
   * Asked for a plain Enter, which must stay the shell's while something is typed.
   */
  readonly inputIsEmpty: () => boolean;
}

/** Keys that are pressed here are not the card's. */
const OWN_KEYS = '.terminal-find, .terminal-hint :is(a, button, textarea)';

/** The card under the prompt: a hint, a command that is only offered, and what can be done with it. */
export class TerminalHintCard {
  readonly el: HTMLElement;
  readonly #ports: HintCardPorts;
  readonly #text = element('div', { class: 'terminal-hint-text' });
  readonly #command = element('code', { class: 'terminal-hint-command' });
  readonly #transcript = element('div', { class: 'terminal-hint-transcript' }, this.#text, this.#command);
  readonly #actions = element('div', { class: 'terminal-hint-actions' });
  readonly #composer: HintComposer;
  readonly #listeners = new AbortController();
  /**
   * Undefined while the card is hidden. Compared by identity, so late Markdown can tell whether
   * its view is still the one shown.
   */
  #view: HintView | undefined;

  constructor(ports: HintCardPorts) {
    this.#ports = ports;
    // Each input is reported as a possible change of height, because the reserved space follows
    // the height of the card.
    this.#composer = new HintComposer({ send: (question) => ports.followUp?.(question), resized: () => this.place() });
    this.el = element(
      'div',
      { class: 'terminal-hint', role: 'status', 'aria-live': 'polite', hidden: true },
      element('span', { class: 'terminal-hint-icon', 'aria-hidden': true }, '✦'),
      element('div', { class: 'terminal-hint-body' }, this.#transcript, this.#actions, this.#composer.el),
    );
  }

  get shown(): boolean {
    return this.#view !== undefined;
  }

  /** Takes Enter and Escape in the pane before the emulator does. */
  attach(pane: HTMLElement): void {
    const { signal } = this.#listeners;
    // The capture phase reaches the pane before the elements in it, and the signal lets dispose
    // take the listener away.
    pane.addEventListener('keydown', (event) => this.#handleKey(event), { capture: true, signal });
  }

  /**
   * Sanitises the command once, before it is stored, so that the command shown and the command
   * taken are the same string. Each call makes a new view object; showing equal content twice
   * therefore still makes an older Markdown render give up.
   */
  show(wanted: HintView): void {
    const view = { ...wanted, proposal: sanitizeTerminalCommandProposal(wanted.proposal) };
    const { text, proposal, pending = false } = view;
    const before = this.#view?.text ?? '';
    // Read before the redraw, which replaces the text and can move the scroll position.
    const { scrollTop } = this.#transcript;
    // Runs after placing, and again once Markdown has changed the height. Going from "ab" to "abc"
    // scrolls to the end, since the old text has grown; going from "ab" to "xy" outside a
    // conversation goes back to the top; the same text keeps its position.
    const scroll = (): void => {
      const hasGrown = before !== '' && text.startsWith(before);
      // The newest turn of a conversation is its last.
      const top =
        hasGrown || (view.canFollowUp && before !== '' && wasConversation) ? this.#transcript.scrollHeight : 0;
      this.#transcript.scrollTop = text === before ? scrollTop : top;
    };
    // Must be read before the view is replaced on the next line. The closure above uses it, but is
    // first called further down, when it has its value.
    const wasConversation = this.#view?.canFollowUp === true;
    this.#view = view;
    this.#keepingFocus(() => {
      this.el.hidden = false;
      this.el.classList.toggle('pending', pending);
      this.el.classList.toggle('careful', proposal?.risk === 'careful');
      this.#text.classList.remove('markdown');
      // The plain text goes in first, so there is something to read while Markdown is loaded and
      // rendered.
      this.#text.textContent = text;
      this.#text.hidden = text === '';
      this.#command.textContent = proposal?.command ?? '';
      this.#command.hidden = !proposal;
      this.#transcript.hidden = text === '' && !proposal;
      this.#renderActions(view);
    });
    // Comes before the scroll, because the height limit set here decides how far the transcript
    // can scroll.
    this.place();
    scroll();
    if (view.markdown) void this.#renderMarkdown(view, scroll);
  }

  /**
   * A second call does nothing, so each showing is dismissed at most once.
   */
  hide(): void {
    if (!this.#view) return;
    // Cleared before any port is called: a port that hides or places the card in turn then finds
    // nothing to do.
    this.#view = undefined;
    this.#keepingFocus(() => {
      this.#composer.clear();
      this.#actions.replaceChildren();
      this.el.hidden = true;
    });
    this.#ports.reserveSpace?.(0);
    this.#ports.dismiss?.();
  }

  /**
   * Without a placement the card is only marked as unplaced, and its last position and reserved
   * space stay as they are.
   */
  place(): void {
    if (!this.#view) return;
    const placement = this.#ports.placement();
    this.el.classList.toggle('unplaced', !placement);
    if (!placement) return;
    const { left, rowTop, rowHeight, width, hostHeight } = placement;
    // A row counts for at most a third of the host, so that two of them still leave room in a low
    // one. With rows of 20, a host of 300 gives 300 - 2 * 20 = 260 of room; a host of 30 takes the
    // row as 10 and gives 10.
    const row = Math.max(0, hostHeight > 0 ? Math.min(rowHeight, hostHeight / 3) : rowHeight);
    const room = Math.max(0, Math.floor(hostHeight > 0 ? hostHeight - 2 * row : 3 * row));
    Object.assign(this.el.style, {
      left: `${left}px`,
      top: `${rowTop + rowHeight}px`,
      maxWidth: `${Math.max(0, width)}px`,
      maxHeight: `${room}px`,
    });
    // Measured after the new limits are set, since the width decides how the text wraps and so how
    // high the card is.
    this.#ports.reserveSpace?.(hostHeight > 0 ? Math.min(this.el.offsetHeight, room) : 0);
  }

  /**
   * Builds the buttons anew, as their labels are translated when they are made.
   */
  refreshLabels(): void {
    if (this.#view) this.#renderActions(this.#view);
  }

  /**
   * Calls no port, unlike hiding. A Markdown render that is still on its way finds its view gone
   * and stops.
   */
  dispose(): void {
    this.#view = undefined;
    this.#listeners.abort();
    this.el.remove();
  }

  /**
   * Remembers the focused element before the change, because removing or hiding it moves the focus
   * elsewhere. Afterwards an element that is detached or hidden is no longer visible, and the loss
   * is reported so that the keyboard can go somewhere useful.
   */
  #keepingFocus(change: () => void): void {
    const focused = document.activeElement;
    const hadFocus = this.el.contains(focused);
    change();
    if (hadFocus && !focused?.checkVisibility()) this.#ports.focusLost?.();
  }

  #renderActions({ proposal, canAsk, canHandOff, canFollowUp = false, pending = false }: HintView): void {
    const { ask, handOff, followUp } = this.#ports;
    // Parts that do not apply come out as undefined or false, and the filter drops them.
    const actions = [
      proposal && kitButton({ label: t('terminal.hintInsert'), onClick: () => this.#take('insert') }),
      proposal && kitButton({ label: t('terminal.hintRun'), onClick: () => this.#take('run') }),
      canAsk && kitButton({ label: t('terminal.hintAsk'), variant: 'ghost', onClick: () => ask() }),
      canHandOff && kitButton({ label: t('terminal.hintAgent'), variant: 'ghost', onClick: () => handOff() }),
    ].filter((button) => button instanceof HTMLElement);
    // Pressing the mouse would move the focus to the button; without the default the focus stays
    // where it is, and the click still comes.
    for (const button of actions) button.addEventListener('mousedown', (event) => event.preventDefault());
    this.#actions.replaceChildren(...actions);
    this.#actions.hidden = actions.length === 0;
    this.#composer.show(canFollowUp && followUp !== undefined, pending);
  }

  /**
   * Both outcomes check the view after the wait, so an answer for an older hint never overwrites a
   * newer one. A failure leaves the source readable, with the error below it.
   */
  async #renderMarkdown(view: HintView, scroll: () => void): Promise<void> {
    try {
      const { renderHintMarkdown } = await import('./hint-markdown.ts');
      const content = await renderHintMarkdown(view.text);
      if (this.#view !== view) return;
      this.#text.classList.add('markdown');
      this.#text.replaceChildren(content);
    } catch (error) {
      if (this.#view !== view) return;
      this.#text.textContent = `${view.text}\n\n${String(error)}`;
    }
    this.place();
    scroll();
  }

  #take(action: 'insert' | 'run'): void {
    // Read before hiding, which clears the view that holds it.
    const command = this.#view?.proposal?.command;
    if (command === undefined) return;
    this.hide();
    this.#ports[action](command);
  }

  #handleKey(event: KeyboardEvent): void {
    const { key, target, ctrlKey, metaKey, shiftKey, altKey, isComposing } = event;
    // Keys in the card's own controls and Enter that ends an input method's composition are left
    // alone.
    if (!this.#view || isComposing || (target instanceof Element && target.closest(OWN_KEYS))) return;
    // A command that the person can't see is not run.
    const isOffered = key === 'Enter' && this.#view.proposal !== undefined && !this.el.classList.contains('unplaced');
    // Escape closes the card even when it is unplaced. Ctrl or Meta with Enter runs the command; a
    // plain Enter inserts it, and only at an empty prompt. Shift+Enter matches no branch and goes
    // on to the terminal.
    if (key === 'Escape') this.hide();
    else if (isOffered && (ctrlKey || metaKey)) this.#take('run');
    else if (isOffered && !shiftKey && !altKey && this.#ports.inputIsEmpty()) this.#take('insert');
    else return;
    // Reached only when the card has used the key, which must then not reach the shell as well.
    event.preventDefault();
    event.stopPropagation();
  }
}
