/*
 * Turns each request of a file dialog's page into the next step: an answer that keeps the dialog
 * open, or a choice that ends it. `takeStep` makes an absolute path of the typed text and passes
 * it to the function for the request's type. Those let errors of the file system through, and
 * `takeStep` words them for the person. Nothing is remembered between requests, so each brings its
 * own folder or path.
 */
import { constants } from 'node:fs';
import { access, mkdir, stat } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, resolve } from 'node:path';
import type { FileFilter } from '#contracts/shared/shell/index.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { FileDialogAnswer, FileDialogData, FileDialogRequest } from './dialog-data.ts';
import { listFolder } from './folder-listing.ts';

/** What a request of the dialog's page leads to: news for the page, or the end with a path or without. */
export type ChoiceStep = { readonly answer: FileDialogAnswer } | { readonly chosen: string | null };

export interface FileChoiceOptions {
  readonly mode: FileDialogData['mode'];
  readonly filters: readonly FileFilter[];
  readonly home: string;
}

/** Decides what the person's input in a file dialog means. */
export async function takeStep(request: FileDialogRequest, options: FileChoiceOptions): Promise<ChoiceStep> {
  if (request.type === 'cancel') return { chosen: null };
  // The path comes back from an `ask-replace` answer with its ending already added. Going through
  // `acceptTarget` again would only repeat the question.
  if (request.type === 'replace') return { chosen: request.path };
  const path = pathOf(request.folder, request.text, options.home);
  try {
    // The `await` matters here and below: a bare promise would fail outside this `try`.
    if (request.type === 'make-folder') return await makeFolder(path, request);
    return request.type === 'visit' ? await visit(path, options) : await accept(path, request.filter, options);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    // ENOTDIR means that something on the way to the path is a file.
    const isMissing = code === 'ENOENT' || code === 'ENOTDIR';
    return fault(t(isMissing ? 'fileDialog.missing' : 'fileDialog.refused', { name: nameOf(path) }));
  }
}

function pathOf(folder: string, text: string, home: string): string {
  // With the home /home/me, "~/x" becomes /home/me/x and "~" the home itself, while "~x" stays an
  // ordinary name.
  const fromHome = /^~(?=[/\\]|$)/.test(text) ? home + text.slice(1) : text;
  return isAbsolute(fromHome) ? resolve(fromHome) : resolve(folder, fromHome);
}

/**
 * A root has an empty base name, so the whole path stands in for it.
 */
const nameOf = (path: string): string => basename(path) || path;
const fault = (text: string): ChoiceStep => ({ answer: { type: 'fault', text } });
const list = async (folder: string): Promise<ChoiceStep> => ({
  answer: { type: 'listing', listing: await listFolder(folder) },
});

async function visit(path: string, { mode }: FileChoiceOptions): Promise<ChoiceStep> {
  if ((await stat(path)).isDirectory()) return await list(path);
  // Visiting a file chooses it where files are wanted; the other modes report that it is no
  // folder.
  return mode === 'file' ? { chosen: path } : fault(t('fileDialog.notFolder', { name: nameOf(path) }));
}

async function accept(path: string, filter: number, options: FileChoiceOptions): Promise<ChoiceStep> {
  // An index beyond the list gives undefined, and then no ending is added.
  if (options.mode === 'save') return await acceptTarget(path, options.filters[filter]);
  const isFolder = (await stat(path)).isDirectory();
  if (options.mode === 'file') return isFolder ? await list(path) : { chosen: path };
  return isFolder ? { chosen: path } : fault(t('fileDialog.notFolder', { name: nameOf(path) }));
}

async function acceptTarget(typed: string, filter: FileFilter | undefined): Promise<ChoiceStep> {
  const typedFacts = await factsOf(typed);
  // Checked before any ending is added, so typing the name of an existing folder opens it.
  if (typedFacts?.isDirectory()) return await list(typed);
  const ending = filter?.extensions[0] ?? '*';
  // With the extensions txt and md, "notes" becomes "notes.txt" and "notes.md" stays as typed.
  const path = extname(typed) === '' && ending !== '*' ? `${typed}.${ending}` : typed;
  const name = nameOf(path);
  const existing = path === typed ? typedFacts : await factsOf(path);
  if (existing?.isDirectory()) return fault(t('fileDialog.nameWrong'));
  if (existing) return { answer: { type: 'ask-replace', path, text: t('fileDialog.replaceAsk', { name }) } };
  if (!(await stat(dirname(path))).isDirectory()) return fault(t('fileDialog.notFolder', { name: dirname(path) }));
  // Throws when the folder can't be written to, so the person hears of it while the dialog is
  // still open.
  await access(dirname(path), constants.W_OK);
  return { chosen: path };
}

async function makeFolder(path: string, { folder, text }: { folder: string; text: string }): Promise<ChoiceStep> {
  // The text must be one plain name. In /docs, "a/b" gives the parent /docs/a and is turned down,
  // as are ".." and a name that resolving would alter.
  if (text.trim() === '' || dirname(path) !== folder || basename(path) !== text)
    return fault(t('fileDialog.nameWrong'));
  // Fails if the name is taken, which `takeStep` reports as a refusal.
  await mkdir(path);
  return await list(path);
}

async function factsOf(path: string): Promise<Awaited<ReturnType<typeof stat>> | null> {
  return await stat(path).catch((error: NodeJS.ErrnoException) => {
    // Only ENOENT means that the name is free. Any other error goes on to `takeStep`, so a path
    // that can't be examined isn't taken for a new file.
    if (error.code === 'ENOENT') return null;
    throw error;
  });
}
