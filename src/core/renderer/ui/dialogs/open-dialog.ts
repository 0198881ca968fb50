import { element, type ElementChild } from '../kit/element.ts';
import { openShell, type DialogShellOptions } from './dialog-shell.ts';
import { acquireDialog, releaseDialog } from './dialog-slot.ts';
import { label, type DialogText } from './dialog-text.ts';

export interface OpenDialogOptions<Answer> extends Omit<DialogShellOptions, 'onCancel'> {
  /** The answer of a person who dismisses the dialog, and of a signal that fires. */
  readonly cancelled: Answer;
  readonly signal?: AbortSignal | undefined;
  /** Escape and a press beside the box first leave what is open inside the dialog; answers whether anything was. */
  readonly goBack?: (() => boolean) | undefined;
}

export interface Dialog<Answer> {
  readonly box: HTMLElement;
  readonly answer: (answer: Answer) => void;
  readonly onLanguageChange: (refresh: () => void) => void;
  readonly button: (text: DialogText, act: () => void, className?: string) => HTMLButtonElement;
  /** The answers, in the middle. */
  readonly addChoices: (...choices: readonly ElementChild[]) => void;
  /** What closes the dialog, at the right end. */
  readonly addActions: (...actions: readonly ElementChild[]) => void;
}

/**
 * Shows a dialog when its turn comes; `build` fills it and sets the focus. The answer comes once. Return this promise as
 * it is: then the code that waits for it runs before the next dialog opens.
 */
export function openDialog<Answer>(
  options: OpenDialogOptions<Answer>,
  build: (dialog: Dialog<Answer>) => void,
): Promise<Answer> {
  const { cancelled, signal } = options;
  if (signal?.aborted) return Promise.resolve(cancelled);
  const { promise, resolve, reject } = Promise.withResolvers<Answer>();

  function show(): void {
    if (signal?.aborted) {
      finish(() => resolve(cancelled));
      return;
    }
    const answer = (value: Answer): void => {
      if (isAnswered) return;
      isAnswered = true;
      signal?.removeEventListener('abort', dismiss);
      shell.close();
      finish(() => resolve(value));
    };
    const dismiss = (): void => answer(cancelled);
    let isAnswered = false;
    const shell = openShell({
      ...options,
      onCancel() {
        if (!options.goBack?.()) dismiss();
      },
    });
    signal?.addEventListener('abort', dismiss);
    const addRow = (className: string, children: readonly ElementChild[]): void =>
      shell.box.append(element('div', { class: className }, ...children));
    try {
      build({
        box: shell.box,
        answer,
        onLanguageChange: shell.onLanguageChange,
        button(text, act, className) {
          const classes = ['welcome-btn', className].filter(Boolean).join(' ');
          const made = element('button', { type: 'button', class: classes, onclick: act });
          shell.onLanguageChange(() => (made.textContent = label(text)));
          return made;
        },
        addChoices: (...choices) => addRow('app-modal-choices', choices),
        addActions: (...actions) => addRow('app-modal-actions', actions),
      });
    } catch (error) {
      isAnswered = true;
      signal?.removeEventListener('abort', dismiss);
      shell.close();
      finish(() => reject(error));
    }
  }

  acquireDialog(show);
  return promise;
}

function finish(settle: () => void): void {
  settle();
  queueMicrotask(releaseDialog);
}
