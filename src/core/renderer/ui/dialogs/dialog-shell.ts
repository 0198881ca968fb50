import { onLanguageChanged, t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../kit/element.ts';
import { isTyping } from '../kit/keyboard.ts';
import { isInMenu } from '../menus/context-menu.ts';
import { label, type DialogText } from './dialog-text.ts';
import './dialogs.css';

export interface DialogShellOptions {
  readonly title: DialogText;
  readonly hint?: DialogText | undefined;
  /** Fixed text, such as a command or a patch; shown as it is. */
  readonly details?: string | undefined;
  /** The plugin that asks, if it is not the workbench itself: a person must know who wants an answer. */
  readonly pluginName?: DialogText | undefined;
  /** For Escape and a press beside the dialog. A form that sees to its own keys has none. */
  readonly onCancel?: () => void;
}

export interface DialogShell {
  readonly box: HTMLElement;
  /** Writes a text of the dialog now and after every change of the language. */
  onLanguageChange(refresh: () => void): void;
  /** Takes the dialog away and gives the focus back. */
  close(): void;
}

/** What a shell has to give back when it closes. */
interface Covered {
  behind: readonly HTMLElement[];
  focusBefore: Element | null;
}

/** Somebody who has pressed no key for this long has seen the question. */
const CALM_MS = 1_000;

/** From the lowest up: a question may open above a plugin's form. */
const shells: Covered[] = [];

export function isShellOpen(): boolean {
  return shells.length > 0;
}

/** The frame of every dialog: a box in the middle of the dimmed window, which can't be used meanwhile. */
export function openShell({ title, hint, details, pluginName, onCancel }: DialogShellOptions): DialogShell {
  const listeners = new AbortController();
  const { signal } = listeners;
  const unsubscribers: (() => void)[] = [];
  const onLanguageChange = (refresh: () => void): void => {
    refresh();
    unsubscribers.push(onLanguageChanged(refresh));
  };
  const follow = (target: HTMLElement, text: () => string): HTMLElement => {
    onLanguageChange(() => (target.textContent = text()));
    return target;
  };

  const box = element(
    'div',
    { class: 'app-modal', role: 'dialog', 'aria-modal': true, 'aria-labelledby': 'app-modal-title', tabindex: -1 },
    pluginName !== undefined &&
      follow(element('p', { class: 'app-modal-origin' }), () => t('dialogs.fromPlugin', { plugin: label(pluginName) })),
    follow(element('h2', { id: 'app-modal-title', class: 'app-modal-title' }), () => label(title)),
    hint !== undefined && follow(element('p', { id: 'app-modal-hint', class: 'app-modal-hint' }), () => label(hint)),
    details !== undefined && element('pre', { class: 'app-modal-details', tabindex: 0 }, details),
  );
  if (hint !== undefined) box.setAttribute('aria-describedby', 'app-modal-hint');
  const overlay = element('div', { class: 'app-modal-overlay' }, box);
  overlay.addEventListener('pointerdown', ({ target }) => {
    if (target === overlay) onCancel?.();
  });
  // Keys that were meant for the text must not answer a question that comes between them: no button gets them.
  const comesBetween = isTyping();
  let calmFrom = comesBetween ? performance.now() + CALM_MS : 0;
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.timeStamp < calmFrom) {
        calmFrom = event.timeStamp + CALM_MS;
        event.preventDefault();
        event.stopImmediatePropagation();
        return;
      }
      if (!onCancel || event.key !== 'Escape' || event.isComposing || isInMenu(event.target)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      onCancel();
    },
    { capture: true, signal },
  );

  const focusBefore = document.activeElement;
  if (comesBetween) queueMicrotask(() => box.focus());
  // Nothing else in the window takes keys or focus, not even a view that asks for it late. What is hidden from screen
  // readers takes none anyway: the layers in which the dialog's own scrollbars are drawn.
  const behind = [...document.body.children].filter(
    (other): other is HTMLElement => other instanceof HTMLElement && !other.inert && other.ariaHidden !== 'true',
  );
  for (const other of behind) other.inert = true;
  document.body.append(overlay);
  const covered: Covered = { behind, focusBefore };
  shells.push(covered);

  return {
    box,
    onLanguageChange,
    close() {
      if (signal.aborted) return;
      listeners.abort();
      for (const unsubscribe of unsubscribers) unsubscribe();
      overlay.remove();
      const index = shells.indexOf(covered);
      shells.splice(index, 1);
      const above = shells[index];
      if (above) {
        above.behind = [...above.behind, ...covered.behind];
        above.focusBefore = covered.focusBefore;
        return;
      }
      for (const other of covered.behind) other.inert = false;
      if (covered.focusBefore instanceof HTMLElement) covered.focusBefore.focus();
    },
  };
}
