import type { ShellWindow } from './window.ts';

export interface MessageBoxOptions {
  readonly type: 'question' | 'warning';
  readonly title: string;
  readonly message: string;
  readonly detail?: string;
  readonly buttons: readonly string[];
  /** The safe answer. It stands out, and is the first that the Tab key reaches; none is chosen when the box comes up. */
  readonly defaultId: number;
  /** The answer when the box is closed without a button. */
  readonly cancelId: number;
  /** Takes the box away, as when it is closed without a button. */
  readonly signal?: AbortSignal;
  /** For a box that comes up by itself: gets what the person types on in this window before they see the box. */
  readonly typedFor?: ShellWindow;
}

export interface FileFilter {
  readonly name: string;
  /** Without dots; "*" stands for every file. */
  readonly extensions: readonly string[];
}

export interface OpenDialogOptions {
  readonly title: string;
  /** Choose one folder in place of one file. */
  readonly folder?: boolean;
  readonly filters?: readonly FileFilter[];
  /** The folder shown first; the home folder when absent. */
  readonly startIn?: string;
}

export interface SaveDialogOptions {
  readonly title: string;
  readonly defaultName: string;
  readonly filters?: readonly FileFilter[];
  readonly startIn?: string;
}

export interface PrintOptions {
  readonly title: string;
  /** PNG images. */
  readonly pages: readonly Uint8Array[];
}
