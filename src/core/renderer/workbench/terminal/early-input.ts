import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../ui/kit/element.ts';

/** What a shell that waits for a command gets from the keys that a text field would take as its own. */
const KEY_INPUT: ReadonlyMap<string, string> = new Map([
  ['Backspace', '\u007F'],
  ['Tab', '\t'],
  ['Escape', '\u001B'],
  ['ArrowUp', '\u001B[A'],
  ['ArrowDown', '\u001B[B'],
  ['ArrowRight', '\u001B[C'],
  ['ArrowLeft', '\u001B[D'],
  ['End', '\u001B[F'],
  ['Home', '\u001B[H'],
  ['Delete', '\u001B[3~'],
]);

/** An unseen field that has the keyboard while a terminal's emulator is still being loaded. */
export class EarlyInput {
  readonly el = element('textarea', {
    'aria-label': t('terminal.input'),
    spellcheck: false,
    onkeydown: (event) => this.#onKey(event),
    // Pasted lines would run without the question that belongs before them.
    onpaste: (event) => event.preventDefault(),
  });

  constructor() {
    this.el.style.cssText = 'position: absolute; width: 1px; height: 1px; opacity: 0; pointer-events: none';
  }

  focus(): void {
    this.el.focus({ preventScroll: true });
  }

  /** Removes the field and answers what was typed into it, as a terminal sends it. */
  take(): string {
    this.el.remove();
    return this.el.value.replaceAll('\n', '\r');
  }

  #onKey(event: KeyboardEvent): void {
    const { altKey, ctrlKey, isComposing, key, metaKey } = event;
    if (isComposing) return;
    const end = this.el.value.length;
    this.el.setSelectionRange(end, end);
    const input = altKey || ctrlKey || metaKey ? undefined : KEY_INPUT.get(key);
    if (input === undefined) return;
    event.preventDefault();
    this.el.setRangeText(input, end, end, 'end');
  }
}
