/** The files of a project, or of an agent's copy of it, as searches walk and read them. */
import { isUtf8 } from 'node:buffer';
import { opendir } from 'node:fs/promises';
import path from 'node:path';
import { IDE_TOOL_LIMITS } from '#contracts/shared/ai-tasks/ide/tools.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import { standardLanguageId } from '#core/shared/lsp/language-ids.ts';
import { isNotFound } from '../../../filesystem/file-errors.ts';
import { readRegularNoFollow } from '../../containment/snapshot/regular-file.ts';
import { IDE_PROJECT_WALK_ENTRIES, SKIP_DIRECTORIES } from '../limits.ts';
import { checkIdeToolRoot, ideToolFile, type IdeToolRoot } from '../tool-root.ts';

export interface ProjectSource {
  /** The absolute path of a directory; the root's for the empty text. */
  directory(relative: string): Promise<string>;
  /** Null for a file that is not there, or that no language server would get. */
  document(relative: string): Promise<LspDocument | null>;
  /** Resolves once no read is under way. */
  settle(): Promise<void>;
}

export interface WalkBudget {
  readonly code: string;
  readonly label: string;
}

export interface ProjectFile {
  readonly relative: string;
  readonly name: string;
}

/** Plain text where the file's name says nothing. */
export function languageIdOf(file: string): string {
  return standardLanguageId(file) ?? 'plaintext';
}

export function documentOf(filePath: string, text: string, root: string): LspDocument {
  return { filePath, languageId: languageIdOf(filePath), text, workspaceFolders: [root] };
}

/** As editors show it: without a byte order mark, which would move the first line's places. */
function textOf(bytes: Uint8Array): string {
  return new TextDecoder().decode(bytes);
}

/** The person's own project. Each file is read once, without a link, and dropped when it changes meanwhile. */
export function ideRootSource(root: IdeToolRoot): ProjectSource {
  return {
    directory: async (relative) => (relative === '' ? root.path : await ideToolFile(root, relative)),
    async document(relative) {
      try {
        const file = await ideToolFile(root, relative);
        const read = await readRegularNoFollow(file, IDE_TOOL_LIMITS.documentBytes);
        if (read === 'too-large')
          throw new IdeToolError('ide_document_unavailable', `${relative} is too large to read`);
        if (typeof read === 'string' || !isUtf8(read.bytes)) return null;
        return documentOf(file, textOf(read.bytes), root.path);
      } catch (error) {
        if (isNotFound(error)) return null;
        throw error;
      }
    },
    settle: () => checkIdeToolRoot(root),
  };
}

/** All regular files, those of a directory before those below it. It follows no link. */
export async function* ideProjectFiles(
  source: Pick<ProjectSource, 'directory'>,
  signal: AbortSignal,
  current: () => boolean,
  { code, label }: WalkBudget,
): AsyncGenerator<ProjectFile> {
  const assertCurrent = (): void => {
    signal.throwIfAborted();
    if (!current()) throw new IdeToolError('ide_call_cancelled', `${label} discovery was superseded`);
  };
  const queue = [''];
  let visited = 0;
  for (let next = queue.shift(); next !== undefined; next = queue.shift()) {
    assertCurrent();
    const directory = await source.directory(next);
    for await (const entry of await opendir(directory)) {
      assertCurrent();
      visited += 1;
      if (visited > IDE_PROJECT_WALK_ENTRIES) {
        throw new IdeToolError(code, `${label} discovery exceeds its bounded file budget`);
      }
      const relative = path.posix.join(next, entry.name);
      if (entry.isDirectory()) {
        if (!SKIP_DIRECTORIES.has(entry.name) && !entry.name.startsWith('.')) queue.push(relative);
      } else if (entry.isFile()) yield { relative, name: entry.name };
    }
  }
}

/** The one document that a tool works on. */
export async function ideToolDocument(root: IdeToolRoot, relative: string): Promise<LspDocument> {
  const file = await ideToolFile(root, relative);
  const read = await readRegularNoFollow(file, IDE_TOOL_LIMITS.documentBytes);
  if (typeof read === 'string' || !isUtf8(read.bytes)) {
    throw new IdeToolError('ide_document_unavailable', 'Tool target is not a bounded UTF-8 document');
  }
  await checkIdeToolRoot(root);
  return documentOf(file, textOf(read.bytes), root.path);
}
