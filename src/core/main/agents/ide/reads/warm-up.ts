/** The documents that a language server must have seen before its answer about the whole project is complete. */
import { IDE_TOOL_LIMITS } from '#contracts/shared/ai-tasks/ide/tools.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import path from 'node:path';
import { IDE_REFERENCE_WARMUP, MAX_PROVIDER_DOCUMENTS } from '../limits.ts';
import type { IdeToolRoot } from '../tool-root.ts';
import { mentionsIdentifier } from './identifiers.ts';
import { documentOf, ideProjectFiles, ideRootSource, languageIdOf, type ProjectSource } from './project-source.ts';

/**
 * The walk over the project is given the whole pair, and the budget errors thrown below carry the
 * same code.
 */
const SYMBOLS = { code: 'ide_workspace_symbols_budget', label: 'Project provider' };
const REFERENCES = { code: 'ide_references_budget', label: 'Reference' };

/** One document of each language, which starts that language's server. */
export async function ideWorkspaceSymbolDocuments(
  root: IdeToolRoot,
  signal: AbortSignal,
  current: () => boolean,
  supports: (document: LspDocument) => boolean = () => true,
): Promise<LspDocument[]> {
  const source = ideRootSource(root);
  const taken = new Map<string, LspDocument>();
  let bytes = 0;
  for await (const { relative } of ideProjectFiles(source, signal, current, SYMBOLS)) {
    const language = languageIdOf(relative);
    // Tested before the file is read, so a project with hundreds of files in one language has just
    // the first usable one loaded.
    if (language === 'plaintext' || taken.has(language)) continue;
    // The text is empty because nothing has been read yet: `supports` can judge by path and
    // language alone.
    if (!supports(documentOf(path.join(root.path, relative), '', root.path))) continue;
    const document = await source.document(relative);
    // The language stays open after a null, so its next file gets a turn.
    if (document === null) continue;
    bytes += utf8Length(document.text);
    // The size is compared before the document is added: with MAX_PROVIDER_DOCUMENTS languages
    // taken, one more throws instead of being dropped in silence.
    if (bytes > IDE_TOOL_LIMITS.responseBytes || taken.size >= MAX_PROVIDER_DOCUMENTS) {
      throw new IdeToolError(SYMBOLS.code, 'Project provider documents exceed their bounded startup budget');
    }
    taken.set(language, document);
  }
  await source.settle();
  return [...taken.values()];
}

/** All other documents of the target's language that mention the name. */
export async function ideReferenceDocuments(
  source: ProjectSource,
  target: LspDocument,
  identifier: string,
  signal: AbortSignal,
  current: () => boolean,
): Promise<LspDocument[]> {
  const taken: LspDocument[] = [];
  let scanned = 0;
  for await (const { relative } of ideProjectFiles(source, signal, current, REFERENCES)) {
    if (languageIdOf(relative) !== target.languageId) continue;
    const document = await source.document(relative);
    // The target is left out before its bytes count towards the scan.
    if (document === null || document.filePath === target.filePath) continue;
    // Documents without the name count as well, since the limit is on what is read. Going over it
    // throws, because a shorter list would pass for a complete one.
    scanned += utf8Length(document.text);
    if (scanned > IDE_REFERENCE_WARMUP.scannedBytes) {
      throw new IdeToolError(
        REFERENCES.code,
        'Project sources exceed the bounded scan that proves complete cross-file results',
      );
    }
    if (!mentionsIdentifier(document.text, identifier)) continue;
    // Stands before the push, so a list of exactly the allowed length is fine and the next mention
    // throws.
    if (taken.length >= IDE_REFERENCE_WARMUP.documents) {
      throw new IdeToolError(REFERENCES.code, 'Too many project documents mention this symbol');
    }
    taken.push(document);
  }
  await source.settle();
  return taken;
}
