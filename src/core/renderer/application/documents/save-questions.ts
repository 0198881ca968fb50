import { encodingName, type FileEncoding } from '#contracts/shared/files/encodings.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { chooseDialog } from '../../ui/dialogs/choose-dialog.ts';

/** Asks a question with several answers, as the window's dialogs do. */
export type ChooseQuestion = typeof chooseDialog;

export type ConflictAnswer = 'save-as' | 'compare' | 'overwrite' | 'reload' | 'cancel';

/** The file holds another text than the one that the person began with. */
export function askAboutConflict(choose: ChooseQuestion, name: string, canCompare: boolean): Promise<ConflictAnswer> {
  return choose<ConflictAnswer>(() => t('saving.conflictTitle', { name }), {
    hint: () => t('saving.conflictHint'),
    options: [
      { id: 'save-as', label: () => t('commands.save-as'), primary: true },
      ...(canCompare ? [{ id: 'compare', label: () => t('saving.compare') } as const] : []),
      // Not marked as a danger: undoing brings the text back, and where it can't, another question follows.
      { id: 'reload', label: () => t('saving.reload') },
      { id: 'overwrite', label: () => t('saving.overwrite'), danger: true },
    ],
    dismissId: 'cancel',
  });
}

/** Whether the text goes to another place, since the folder of its file was deleted. */
export async function askAboutMissingFolder(choose: ChooseQuestion, name: string): Promise<boolean> {
  const answer = await choose<'save-as' | 'cancel'>(() => t('saving.folderGoneTitle', { name }), {
    hint: () => t('saving.folderGoneHint'),
    options: [{ id: 'save-as', label: () => t('commands.save-as'), primary: true }],
    dismissId: 'cancel',
  });
  return answer === 'save-as';
}

export type EncodingAnswer = 'utf8' | 'replace' | 'cancel';

/** The file's encoding can't hold the text. */
export function askAboutEncoding(
  choose: ChooseQuestion,
  name: string,
  encoding: FileEncoding,
): Promise<EncodingAnswer> {
  return choose<EncodingAnswer>(() => t('saving.encodingTitle', { name, encoding: encodingName(encoding) }), {
    hint: () => t('saving.encodingHint'),
    options: [
      { id: 'utf8', label: () => t('saving.encodingUtf8'), primary: true },
      { id: 'replace', label: () => t('saving.encodingReplace'), danger: true },
    ],
    dismissId: 'cancel',
  });
}

/** Whether a file is read anew although the tab's unsaved text goes with that. */
export async function askAboutReopening(
  choose: ChooseQuestion,
  title: 'editor.reopenTitle' | 'editor.replaceTitle',
  name: string,
): Promise<boolean> {
  const answer = await choose<'reopen' | 'cancel'>(() => t(title, { name }), {
    hint: () => t('editor.reopenHint'),
    options: [{ id: 'reopen', label: () => t('editor.reopen'), danger: true }],
    dismissId: 'cancel',
  });
  return answer === 'reopen';
}
