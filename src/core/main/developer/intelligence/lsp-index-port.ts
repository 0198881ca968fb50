import { IDE_INTELLIGENCE_LIMITS as LIMITS } from '#contracts/shared/intelligence/limits.ts';
import { type IntelligenceSymbol, isIntelligenceSymbol } from '#contracts/shared/intelligence/semantic-index.ts';
import type { LspDocument, LspWorkspaceSymbol } from '#contracts/shared/lsp/records.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { pathOfFileUri } from '#core/shared/files/file-uri.ts';
import type { LanguageServerManager } from '../../language-services/manager.ts';
import { comparableFsPath } from '../../platform/paths/comparable-path.ts';
import { CONFIRMED_SYMBOLS, LISTED_SYMBOLS } from './limits.ts';

/** What the index learns of language servers. */
export interface LspIndexPort {
  /** A new pass begins: the servers are asked anew for all that they know. */
  beginSymbols(): void;
  symbols(
    filePath: string,
    text: string,
    revision: string,
    signal: AbortSignal,
  ): Promise<readonly IntelligenceSymbol[]>;
  /** Whether a server sees the very symbol at the very place now. */
  confirm(symbol: IntelligenceSymbol, signal: AbortSignal): Promise<boolean>;
}

export interface LspIndexDocuments {
  /** The document of a file that is not open; null for one that no server knows. */
  documentOf(filePath: string, text: string): LspDocument | null;
  /** The text on disk. */
  readText(filePath: string): Promise<string>;
}

/** Inside of another symbol these are details: variables, fields, properties, keys and the like. */
const DETAIL_KINDS: ReadonlySet<number> = new Set([7, 8, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 26]);

type Found = Pick<IntelligenceSymbol, 'name' | 'kind' | 'range'>;
type Manager = Pick<LanguageServerManager, 'workspaceSymbols' | 'lend'>;

/** A window restarts its manager, so it is asked for at each use. */
export function createLspIndexPort(manager: () => Manager, documents: LspIndexDocuments): LspIndexPort {
  let listing: Promise<ReadonlyMap<string, readonly LspWorkspaceSymbol[]>> | null = null;

  /** Many servers list nothing without a name, or nothing while no file is open: then the document itself is asked about. */
  async function documentSymbols(filePath: string, text: string, signal: AbortSignal): Promise<readonly Found[]> {
    const document = documents.documentOf(filePath, text);
    if (!document) return [];
    const loan = manager().lend();
    const stop = (): void => loan.close();
    signal.addEventListener('abort', stop, { once: true });
    try {
      await loan.open(document);
      signal.throwIfAborted();
      return flattened(await loan.request({ method: 'textDocument/documentSymbol', document }));
    } finally {
      signal.removeEventListener('abort', stop);
      loan.close();
    }
  }

  return {
    beginSymbols() {
      listing = null;
    },
    async symbols(filePath, text, revision, signal) {
      signal.throwIfAborted();
      listing ??= manager()
        .workspaceSymbols('', LISTED_SYMBOLS)
        .then((all) => Map.groupBy(all, ({ location }) => comparableFsPath(pathOf(location.uri) ?? '')));
      const listed = (await listing).get(comparableFsPath(filePath));
      signal.throwIfAborted();
      const found: readonly Found[] = listed
        ? listed.map(({ name, kind, location }) => ({ name, kind, range: location.range }))
        : await documentSymbols(filePath, text, signal);
      signal.throwIfAborted();
      return found
        .map(({ name, kind, range }) => ({ filePath, name, kind, range: plainRange(range), revision }))
        .filter(isIntelligenceSymbol)
        .slice(0, LIMITS.symbolsPerFile);
    },
    async confirm(symbol, signal) {
      signal.throwIfAborted();
      const named = await manager().workspaceSymbols(symbol.name, CONFIRMED_SYMBOLS);
      signal.throwIfAborted();
      const file = comparableFsPath(symbol.filePath);
      const isListed = named.some(
        ({ name, kind, location }) =>
          isSame(symbol, { name, kind, range: location.range }) &&
          comparableFsPath(pathOf(location.uri) ?? '') === file,
      );
      if (isListed) return true;
      const text = await documents.readText(symbol.filePath);
      const own = await documentSymbols(symbol.filePath, text, signal);
      signal.throwIfAborted();
      return own.some((found) => isSame(symbol, found));
    },
  };
}

function pathOf(uri: string): string | null {
  return pathOfFileUri(uri, process.platform);
}

/** Servers add members of their own. */
function plainRange({ start, end }: IntelligenceSymbol['range']): IntelligenceSymbol['range'] {
  return {
    start: { line: start.line, character: start.character },
    end: { line: end.line, character: end.character },
  };
}

function isSame(symbol: Found, found: Found): boolean {
  const { start, end } = symbol.range;
  return (
    found.name === symbol.name &&
    found.kind === symbol.kind &&
    found.range.start.line === start.line &&
    found.range.start.character === start.character &&
    found.range.end.line === end.line &&
    found.range.end.character === end.character
  );
}

/** Both forms that a server may answer in. */
function flattened(answer: unknown, isInner = false): Found[] {
  if (!Array.isArray(answer)) return [];
  return answer.filter(isRecord).flatMap((node) => {
    const { name, kind, children } = node;
    const range = node['range'] ?? (isRecord(node['location']) ? node['location']['range'] : undefined);
    const isFound = typeof name === 'string' && typeof kind === 'number' && isRange(range);
    const isDetail = isInner && DETAIL_KINDS.has(kind as number);
    return [...(isFound && !isDetail ? [{ name, kind, range }] : []), ...flattened(children, true)];
  });
}

function isRange(value: unknown): value is Found['range'] {
  return isRecord(value) && isRecord(value['start']) && isRecord(value['end']);
}
