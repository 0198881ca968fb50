/*
 * Compares what the language servers say of the changed files with the new text and with the old,
 * and fails a change for the errors that it adds. The new text is checked first, and if it has no
 * errors the old one is not looked at. Otherwise the old text goes through the same loaned
 * documents, the new text is put back, and the errors of both passes are matched one by one.
 * Because all passes share these documents, they have to run one after another.
 */
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import path from 'node:path';
import type { DocumentLoan } from '../../../language-services/document-loans.ts';
import { documentOf } from '../reads/project-source.ts';

export interface ChangedText {
  readonly path: string;
  /**
   * Null for a file that the change creates; its old text then counts as empty.
   */
  readonly before: string | null;
  /**
   * Null for a file that the change removes; it is left out of the check.
   */
  readonly after: string | null;
}

export interface CheckedDiagnostics {
  readonly status: 'passed' | 'failed' | 'unavailable';
  readonly summary: string;
}

const ERROR = 1;
const MAX_NAMED_ERRORS = 5;

/**
 * Whether the servers find errors in the changed files that were not there before: a copy lacks the project's
 * packages, and with them go many errors that are nobody's fault.
 */
export async function checkCopyDiagnostics(
  loan: Pick<DocumentLoan, 'open' | 'change' | 'findings'>,
  directory: string,
  changed: readonly ChangedText[],
  serves: (filePath: string) => boolean,
  signal: AbortSignal,
): Promise<CheckedDiagnostics> {
  const files = changed.filter(({ path: file, after }) => after !== null && serves(path.join(directory, file)));
  if (files.length === 0) return { status: 'unavailable', summary: 'No language server checks the changed files' };

  const errorsWith = async (texts: readonly { readonly path: string; readonly text: string }[]) => {
    const documents = texts.map((each) =>
      documentOf(path.join(directory, ...each.path.split('/')), each.text, directory),
    );
    // Every text is handed over before any findings are asked for, so that errors between two
    // changed files are judged with both in the same state. Later passes send the same documents
    // with other text.
    for (const document of documents) {
      await loan.open(document);
      await loan.change(document);
    }
    const found: string[] = [];
    for (const [index, { filePath }] of documents.entries()) {
      const errors = (await loan.findings(filePath, signal)).filter(isError);
      // The path in front keeps equal messages from different files apart when the lists are
      // compared. No line number is included, so an old error that merely moved still matches.
      found.push(...errors.map(({ message }) => `${texts[index]!.path}: ${message}`));
    }
    return found;
  };
  try {
    const now = files.map(({ path: file, after }) => ({ path: file, text: after! }));
    const errors = await errorsWith(now);
    if (errors.length === 0) return { status: 'passed', summary: 'No errors in the changed files' };
    const earlier = await errorsWith(now.map((each, index) => ({ ...each, text: files[index]!.before ?? '' })));
    // The result is ignored. The pass leaves the loan holding the changed text again; otherwise
    // its next user would be answered for the old one.
    await errorsWith(now);
    const left = [...earlier];
    // Each old error excuses one equal new error and is then used up. With "a.ts: X" once before
    // and twice now, the first is matched and the second counts as added.
    const added = errors.filter((error) => {
      const at = left.indexOf(error);
      if (at >= 0) left.splice(at, 1);
      return at < 0;
    });
    if (added.length === 0) return { status: 'passed', summary: 'No new errors in the changed files' };
    return { status: 'failed', summary: added.slice(0, MAX_NAMED_ERRORS).join('\n') };
  } catch (error) {
    // An abort throws on, while any other failure of a server becomes "unavailable".
    signal.throwIfAborted();
    return { status: 'unavailable', summary: (error as Error).message };
  }
}

/** A server that names no severity means an error. */
function isError({ severity = ERROR }: LspDiagnostic): boolean {
  return severity === ERROR;
}
