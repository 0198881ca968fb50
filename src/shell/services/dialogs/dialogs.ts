/*
 * Shows message boxes and file dialogs in windows of the shell and turns what the person does
 * there into the result of a promise. Each window gets a document with its data inside and answers
 * through `onMessage`. The result waits in a variable that begins as the cancelled one and is read
 * once `dialog.closed` settles, so a window that closes in any other way counts as cancelled. The
 * appearance and the last folder are shared by all dialogs of one `createDialogs` call.
 */
import { stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import type {
  Appearance,
  FileFilter,
  MessageBoxOptions,
  OpenDialogOptions,
  SaveDialogOptions,
  Shell,
  ShellWindow,
} from '#contracts/shared/shell/index.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { OpenShellDialog } from '../../dialogs/shell-dialog.ts';
import type { FileDialogData, FileDialogRequest, FileDialogText, MessageBoxData } from './dialog-data.ts';
import { dialogBackground, dialogDocument, type DialogSources } from './dialog-document.ts';
import { takeStep } from './file-choice.ts';
import { listFolder } from './folder-listing.ts';
import { messageBoxSize } from './message-box-size.ts';
import { listPlaces } from './places.ts';

const FILE_DIALOG_SIZE = { width: 820, height: 560 };

export interface DialogPorts {
  readonly open: OpenShellDialog;
  readonly sources: DialogSources;
  /**
   * Asked when a file dialog opens, not when the dialogs are created.
   */
  home(): string;
}

interface FileDialog {
  readonly mode: FileDialogData['mode'];
  readonly title: string;
  readonly filters: readonly FileFilter[];
  readonly startIn: string | undefined;
  readonly defaultName: string;
}

/** Message boxes and file dialogs: small windows of the shell, beyond the reach of any page. */
export function createDialogs({
  open,
  sources,
  home,
}: DialogPorts): Pick<Shell, 'setAppearance' | 'messageBox' | 'openDialog' | 'saveDialog'> {
  // Holds until the first `setAppearance`. A later change reaches only dialogs opened after it, as
  // the colours are written into the document.
  let appearance: Appearance = { scheme: 'dark' };
  /** Where the person chose something last. */
  let lastFolder: string | undefined;
  const common = (title: string, parent: ShellWindow | undefined) => ({
    title,
    background: dialogBackground(appearance),
    ...(parent && { parent }),
  });

  async function messageBox(options: MessageBoxOptions, parent?: ShellWindow): Promise<number> {
    const { type, title, message, detail = '', buttons, defaultId, cancelId, signal, typedFor } = options;
    const data: MessageBoxData = { type, message, detail, buttons, defaultId, cancelId };
    // Stays the answer when the window closes without a button, also through the signal.
    let answer = cancelId;
    const dialog = open({
      ...common(title, parent),
      ...(typedFor && { typedFor }),
      size: messageBoxSize(options),
      html: dialogDocument({ name: 'message-box', title, data }, appearance, sources),
      onMessage(value, self) {
        const { button } = value as { button: number };
        // A number without a button leaves the box open: with two buttons only 0 and 1 count.
        if (buttons[button] === undefined) return;
        answer = button;
        self.close();
      },
    });
    const close = (): void => dialog.close();
    signal?.addEventListener('abort', close);
    await dialog.closed;
    // A signal may outlive the box and would otherwise hold on to it.
    signal?.removeEventListener('abort', close);
    return answer;
  }

  async function choose(options: FileDialog, parent: ShellWindow | undefined): Promise<string | null> {
    // The page names a filter by its index, so the page and `takeStep` must get this same list.
    const filters = withAllFiles(options.filters);
    // The listing starts in the first candidate that is a folder. If `startIn` is the file
    // /docs/a.txt, that is /docs; without any `startIn` the last folder comes first, then home.
    const data: FileDialogData = {
      mode: options.mode,
      listing: await listFolder(
        await firstFolder([options.startIn, ...foldersAbove(options.startIn), lastFolder, home(), '/']),
      ),
      places: listPlaces(home()),
      filters,
      defaultName: options.defaultName,
      texts: dialogTexts(options.mode),
    };
    let chosen: string | null = null;
    const dialog = open({
      ...common(options.title, parent),
      size: FILE_DIALOG_SIZE,
      html: dialogDocument({ name: 'file-dialog', title: options.title, data }, appearance, sources),
      onMessage(value, self) {
        // An answer keeps the dialog open for another try. A choice has to be stored before the
        // close, because `choose` reads it as soon as the window is gone.
        void takeStep(value as FileDialogRequest, { mode: options.mode, filters, home: home() }).then((step) => {
          if ('answer' in step) return self.send(step.answer);
          chosen = step.chosen;
          self.close();
        });
      },
    });
    await dialog.closed;
    // For a chosen folder this is the one above it, so the next dialog shows the choice among its
    // neighbours. Cancelling changes nothing.
    if (chosen !== null) lastFolder = dirname(chosen);
    return chosen;
  }

  return {
    setAppearance(next) {
      appearance = next;
    },
    messageBox,
    async openDialog({ title, folder, filters = [], startIn }: OpenDialogOptions, parent) {
      const mode = folder ? 'folder' : 'file';
      const chosen = await choose({ mode, title, filters, startIn, defaultName: '' }, parent);
      // The result is a list, though the dialog gives one path at most.
      return chosen === null ? null : [chosen];
    },
    saveDialog: ({ title, defaultName, filters = [], startIn }: SaveDialogOptions, parent) =>
      choose({ mode: 'save', title, filters, startIn, defaultName }, parent),
  };
}

/** A filter never keeps a person from choosing another file. */
function withAllFiles(filters: readonly FileFilter[]): readonly FileFilter[] {
  const hasAll = filters.some(({ extensions }) => extensions.includes('*'));
  // Added at the end, so the caller's filters keep their indexes and the first stays first.
  return hasAll ? filters : [...filters, { name: t('fileDialog.allFiles'), extensions: ['*'] }];
}

/** Where to begin when a folder is gone, the nearest first. The root is no better place than the home folder. */
function foldersAbove(path = ''): readonly string[] {
  // For /a/b/c the result is /a/b and /a: the step from /a would reach the root, which is its own
  // parent, and ends the walk. An empty path or a bare name gives "." and so an empty list.
  const above = dirname(path);
  return above === '.' || above === dirname(above) ? [] : [above, ...foldersAbove(above)];
}

async function firstFolder(candidates: readonly (string | undefined)[]): Promise<string> {
  // A candidate that can't be examined is passed over like one that doesn't exist, so a failing
  // `stat` never keeps the dialog from opening.
  for (const path of candidates) if (path && (await stat(path).catch(() => null))?.isDirectory()) return path;
  return process.cwd();
}

/**
 * Only the label of the accepting button depends on the mode. The return type demands an entry for
 * each `FileDialogText`, so a new one there won't compile until it is added here.
 */
function dialogTexts(mode: FileDialogData['mode']): Record<FileDialogText, string> {
  const accept = { file: 'fileDialog.open', folder: 'fileDialog.choose', save: 'fileDialog.save' } as const;
  return {
    accept: t(accept[mode]),
    cancel: t('fileDialog.cancel'),
    up: t('fileDialog.up'),
    path: t('fileDialog.path'),
    name: t('fileDialog.name'),
    size: t('fileDialog.size'),
    modified: t('fileDialog.modified'),
    places: t('fileDialog.places'),
    fileType: t('fileDialog.fileType'),
    hidden: t('fileDialog.hidden'),
    newFolder: t('fileDialog.newFolder'),
    newFolderName: t('fileDialog.newFolderName'),
    create: t('fileDialog.create'),
    empty: t('fileDialog.empty'),
    replace: t('fileDialog.replace'),
  };
}
