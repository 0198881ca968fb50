/*
 * Builds the rows of an index from a project's files, and redoes only what has changed. A file
 * whose digest matches the known index keeps its symbols and vectors; for others the language
 * servers give the symbols, whose source texts are embedded in batches. Rows are collected first
 * and get their vectors later, so the flat vector array is filled only after the last batch. The
 * pass ends early, marked as truncated, when the document would outgrow its limit.
 */
import path from 'node:path';
import { IDE_INTELLIGENCE_LIMITS as LIMITS } from '#contracts/shared/intelligence/limits.ts';
import type { IntelligenceSymbol } from '#contracts/shared/intelligence/semantic-index.ts';
import { extensionOf } from '#core/shared/lsp/language-ids.ts';
import { readAuthorizedFileBounded } from '../../filesystem/reads/authorized-read.ts';
import type { Authorize } from '../../filesystem/reads/read-control.ts';
import { contentDigest } from './content-digest.ts';
import {
  emptyIndexBytes,
  type IndexPlace,
  type IndexRows,
  sharedVectors,
  storedBytes,
  storedFileBytes,
} from './index-document.ts';
import { EMBEDDING_BATCH, FILES_PER_NEWS, LANGUAGE_FAILURES, MAX_EMBEDDED_CHARS } from './limits.ts';
import type { LspIndexPort } from './lsp-index-port.ts';

export interface IndexPassPorts {
  readonly root: string;
  readonly authorize: Authorize;
  readonly listFiles: (signal: AbortSignal) => Promise<readonly string[]>;
  readonly symbols: Pick<LspIndexPort, 'beginSymbols' | 'symbols'>;
  readonly place: IndexPlace;
  /** The index so far. What it has of unchanged files is taken over. */
  readonly known: IndexRows | null;
  readonly embed: (texts: readonly string[]) => Promise<readonly Float32Array[]>;
  readonly progress: (completed: number) => void;
  readonly signal: AbortSignal;
}

export interface BuiltIndex {
  readonly rows: IndexRows;
  /** Something of it is to be stored. */
  readonly changed: boolean;
  /** The project has more than may be stored. */
  readonly truncated: boolean;
}

interface Row {
  readonly symbol: IntelligenceSymbol;
  /**
   * Undefined from when the symbol is found until its batch is embedded.
   */
  vector: Float32Array | undefined;
}

/** One pass over the files of a project. */
export async function buildIndex(ports: IndexPassPorts): Promise<BuiltIndex> {
  const { known, place, signal, symbols: servers } = ports;
  const { dimensions } = place;
  const kept = rowsByFile(known, dimensions);
  const files = new Map<string, string>();
  const rows: Row[] = [];
  const failures = new Map<string, number>();
  let waiting: { readonly row: Row; readonly text: string }[] = [];
  let lastFailure: unknown;
  let bytes = emptyIndexBytes(place);
  let truncated = false;
  let hasNew = false;

  const embedWaiting = async (): Promise<void> => {
    const batch = waiting;
    waiting = [];
    if (batch.length === 0) return;
    const vectors = await ports.embed(batch.map(({ text }) => text));
    signal.throwIfAborted();
    // These are the same objects that `rows` holds, so a vector set here reaches the result.
    // Vectors are matched to texts by position alone.
    for (const [index, { row }] of batch.entries()) row.vector = vectors[index];
  };

  const listed = await ports.listFiles(signal);
  signal.throwIfAborted();
  truncated = listed.length > LIMITS.files;
  // Has to come before the first `symbols` call: it drops the listing of the last pass, and the
  // files of this one then share a new one.
  servers.beginSymbols();
  for (const [done, filePath] of listed.slice(0, LIMITS.files).entries()) {
    if (done % FILES_PER_NEWS === 0) ports.progress(done);
    const text = await readText(filePath, ports.authorize);
    signal.throwIfAborted();
    if (text === null) continue;
    const revision = contentDigest(text);
    let ofFile: readonly Row[];
    const texts = new Map<Row, string>();
    if (known?.files.get(filePath) === revision) {
      ofFile = kept.get(filePath) ?? [];
    } else {
      const language = extensionOf(filePath);
      const failed = failures.get(language) ?? 0;
      // Counted by file extension, and a success starts the count again: two failures, a success
      // and two more failures skip nothing. Unchanged files never get here, so they are kept even
      // when their server is down.
      if (failed >= LANGUAGE_FAILURES) continue;
      try {
        const found = await servers.symbols(filePath, text, revision, signal);
        ofFile = found.map((symbol) => ({ symbol, vector: undefined }));
        failures.delete(language);
      } catch (error) {
        signal.throwIfAborted();
        // Without its digest the file is tried again by the next pass.
        failures.set(language, failed + 1);
        lastFailure = error;
        continue;
      }
      const lines = text.split('\n');
      for (const row of ofFile) texts.set(row, embeddedText(ports.root, row.symbol, lines));
      hasNew = true;
    }
    const added = ofFile.reduce((sum, { symbol }) => sum + storedBytes(symbol, dimensions), storedFileBytes(filePath));
    // A file goes in with all its symbols or not at all, and this is checked before any of its
    // texts wait for embedding.
    if (bytes + added > place.maxBytes) {
      truncated = true;
      break;
    }
    bytes += added;
    files.set(filePath, revision);
    rows.push(...ofFile);
    for (const [row, content] of texts) {
      waiting.push({ row, text: content });
      // A batch may span files: with 30 new symbols in each, the fourth of the third file fills it
      // at 64. The call after the loop sends what is left.
      if (waiting.length === EMBEDDING_BATCH) await embedWaiting();
    }
  }
  await embedWaiting();
  // An empty result after a failure is an error, so it can't pass for the index of a project
  // without symbols.
  if (files.size === 0 && lastFailure !== undefined) throw lastFailure;

  const vectors = sharedVectors(rows.length, dimensions);
  for (const [index, { vector }] of rows.entries()) if (vector) vectors.set(vector, index * dimensions);
  // Without new files, `files` can only be a part of the known ones, so comparing sizes is enough
  // to notice one that has gone. With no known index the size differs even from 0, and an empty
  // index counts as changed.
  return {
    rows: { files, symbols: rows.map(({ symbol }) => symbol), vectors },
    changed: hasNew || files.size !== known?.files.size,
    truncated,
  };
}

/**
 * The vectors are views into the known index, not copies: with 3 dimensions, symbol 2 has the
 * numbers 6 to 8.
 */
function rowsByFile(known: IndexRows | null, dimensions: number): ReadonlyMap<string, readonly Row[]> {
  const rows = (known?.symbols ?? []).map((symbol, index) => ({
    symbol,
    vector: known!.vectors.subarray(index * dimensions, (index + 1) * dimensions),
  }));
  return Map.groupBy(rows, ({ symbol }) => symbol.filePath);
}

/** Null for what is gone, too long, or no text. */
async function readText(filePath: string, authorize: Authorize): Promise<string | null> {
  const bytes = await readAuthorizedFileBounded(filePath, authorize, LIMITS.fileBytes).then(
    (read) => read.bytes,
    () => null,
  );
  return bytes === null || bytes.includes(0) ? null : bytes.toString('utf8');
}

/** The path says what the code belongs to, and the lines above a name often say what it is for. */
function embeddedText(root: string, { filePath, name, range }: IntelligenceSymbol, lines: readonly string[]): string {
  let first = range.start.line;
  while (first > 0 && /^\s*(?:\/\/|\/?\*|#|--|"""|'''|@)/.test(lines[first - 1]!)) first -= 1;
  const source = lines.slice(first, range.end.line + 1).join('\n');
  return `${path.relative(root, filePath)}\n${name}\n${source}`.slice(0, MAX_EMBEDDED_CHARS);
}
