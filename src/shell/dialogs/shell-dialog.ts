import type { ShellWindow, Size } from '#contracts/shared/shell/index.ts';

/**
 * A small window that belongs to the shell itself: message boxes, file dialogs, the menu's popup.
 * Its page lies under an origin of its own, loads nothing from outside and is alone with the host.
 */
export interface ShellDialogOptions {
  readonly title: string;
  readonly size: Size;
  readonly background: string;
  /** The dialog stays above this window, in its middle, and takes its input until it closes. */
  readonly parent?: ShellWindow;
  /** The dialog comes up by itself. What the person types on for this window until they see it goes there. */
  readonly typedFor?: ShellWindow;
  /** Where the dialog's upper left corner goes, in the parent's page; its middle when absent. */
  readonly at?: { readonly x: number; readonly y: number };
  /** A whole document with its styles and scripts inline. */
  readonly html: string;
  /** What the document's scripts hand to `shellDialog.send(value)`, but for `{ typed }`, a text for `typedFor`. */
  onMessage(value: unknown, dialog: ShellDialog): void;
}

/** Values are plain JSON. In the page, `shellDialog.onMessage = (value) => …` receives what `send` posts. */
export interface ShellDialog {
  send(value: unknown): void;
  close(): void;
  /** Resolves once, when the window is gone for whatever reason. */
  readonly closed: Promise<void>;
}

export type OpenShellDialog = (options: ShellDialogOptions) => ShellDialog;
