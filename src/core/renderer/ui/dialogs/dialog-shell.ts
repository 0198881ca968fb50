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

interface OpenShell {
  readonly overlay: HTMLElement;
  /** Once it has the window for itself. */
  isCovering: boolean;
  /** What it gives the focus back to when it closes. */
  focusBefore: Element | null;
}

/** Somebody who has pressed no key for this long has seen a question that came while they typed. */
const CALM_MS = 1_000;

/** From the lowest up: a question may open above a plugin's form. */
const shells: OpenShell[] = [];
/** What can't be used now since a shell lies above it. */
let covered: readonly HTMLElement[] = [];

/**
 * Nothing below the highest shell that covers takes keys or focus, not even a view that asks for it late. What is hidden
 * from screen readers takes none anyway: the layers in which the dialog's own scrollbars are drawn.
 */
function coverBelow(): void {
  for (const other of covered) other.inert = false;
  const highest = shells.findLast(({ isCovering }) => isCovering);
  const layers = [...document.body.children];
  covered = (highest ? layers.slice(0, layers.indexOf(highest.overlay)) : [])
    .filter((other) => other instanceof HTMLElement)
    .filter(({ inert, ariaHidden }) => !inert && ariaHidden !== 'true');
  for (const other of covered) other.inert = true;
}

export function isShellOpen(): boolean {
  return shells.length > 0;
}

/** Calls back once the person pauses, or presses a button of the pointer. */
function afterTyping(signal: AbortSignal, act: () => void): void {
  const ended = new AbortController();
  const until = { signal: AbortSignal.any([signal, ended.signal]) };
  const end = (): void => {
    ended.abort();
    act();
  };
  let pause = setTimeout(end, CALM_MS);
  until.signal.addEventListener('abort', () => clearTimeout(pause));
  const wait = ({ key }: KeyboardEvent): void => {
    if (key === 'Escape') return;
    clearTimeout(pause);
    pause = setTimeout(end, CALM_MS);
  };
  window.addEventListener('keydown', wait, { ...until, capture: true });
  window.addEventListener('pointerdown', end, { ...until, capture: true });
  // It would go on to a button of the dialog.
  window.addEventListener('keydown', (event) => event.key === 'Tab' && event.preventDefault(), until);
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
  const shell: OpenShell = { overlay, isCovering: false, focusBefore: document.activeElement };
  const cover = (): void => {
    shell.isCovering = true;
    coverBelow();
  };
  window.addEventListener(
    'keydown',
    (event) => {
      if (!shell.isCovering || !onCancel || event.key !== 'Escape' || event.isComposing || isInMenu(event.target))
        return;
      event.preventDefault();
      event.stopImmediatePropagation();
      onCancel();
    },
    { capture: true, signal },
  );
  document.body.append(overlay);
  shells.push(shell);
  if (isTyping()) {
    // The keys go on to the text, and none of them answers.
    afterTyping(signal, () => {
      cover();
      box.focus();
    });
  } else cover();

  return {
    box,
    onLanguageChange,
    close() {
      if (signal.aborted) return;
      listeners.abort();
      for (const unsubscribe of unsubscribers) unsubscribe();
      overlay.remove();
      const index = shells.indexOf(shell);
      shells.splice(index, 1);
      coverBelow();
      const above = shells[index];
      if (above) above.focusBefore = shell.focusBefore;
      else if (shell.focusBefore instanceof HTMLElement) shell.focusBefore.focus();
    },
  };
}
