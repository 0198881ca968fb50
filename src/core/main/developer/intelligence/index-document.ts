/** The stored form of a semantic index. Reading and writing one takes long: only `index-document.worker.ts` calls this. */
import { createHash } from 'node:crypto';
import path from 'node:path';
import { IDE_INTELLIGENCE_LIMITS } from '#contracts/shared/intelligence/limits.ts';
import { type IntelligenceSymbol, isIntelligenceSymbol } from '#contracts/shared/intelligence/semantic-index.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { VersionedDocumentStore } from '../../filesystem/durable/versioned-document-store.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';

const SCHEMA_VERSION = 1;
const DIGEST = /^[0-9a-f]{64}$/;
const VERSION = /^\{"schemaVersion":(\d{1,9}),/;
const BYTES_PER_NUMBER = 4;

/** Where an index lies, and for what provider it is. */
export interface IndexPlace {
  readonly root: string;
  readonly dataDirectory: string;
  readonly provider: string;
  readonly dimensions: number;
  readonly maxBytes: number;
}

export interface IndexRows {
  /** The digest of each file's text by its absolute path. */
  readonly files: ReadonlyMap<string, string>;
  readonly symbols: readonly IntelligenceSymbol[];
  /** The symbols' vectors one after the other, each of length 1. Its memory is shared, so that no thread copies it. */
  readonly vectors: Float32Array;
}

export function sharedVectors(count: number, dimensions: number): Float32Array {
  return new Float32Array(new SharedArrayBuffer(count * dimensions * BYTES_PER_NUMBER));
}

export function emptyIndexBytes(place: IndexPlace): number {
  return Buffer.byteLength(textOf(place, { files: new Map(), symbols: [], vectors: sharedVectors(0, 0) }));
}

/** How much a symbol adds to the document at most. */
export function storedBytes(symbol: IntelligenceSymbol, dimensions: number): number {
  const vector = Math.ceil((dimensions * BYTES_PER_NUMBER) / 3) * 4;
  return Buffer.byteLength(JSON.stringify(symbol)) + vector + '{"symbol":,"vector":""},'.length;
}

export function storedFileBytes(filePath: string): number {
  return Buffer.byteLength(JSON.stringify(filePath)) + 64 + '"":,'.length;
}

/** Another provider has another file, so nobody ever reads the vectors of one for those of another. */
export function indexFile({ root, dataDirectory, provider }: IndexPlace): string {
  const name = createHash('sha256')
    .update(`${path.resolve(root)}\0${provider}`)
    .digest('hex');
  return path.join(dataDirectory, 'semantic-index', `${name}.json`);
}

/** Null where there is none, or a damaged one. */
export function readIndex(place: IndexPlace): IndexRows | null {
  const snapshot = storeOf(place).read();
  if (snapshot.status === 'future') throw new Error('document_future_schema');
  return snapshot.value;
}

/** Takes the place of a damaged one, which is set aside. */
export async function writeIndex(place: IndexPlace, rows: IndexRows): Promise<void> {
  const result = await storeOf(place).publish(textOf(place, rows));
  if (!result.ok) throw new Error(result.code);
}

function storeOf(place: IndexPlace): VersionedDocumentStore<IndexRows> {
  return new VersionedDocumentStore({
    file: indexFile(place),
    maxBytes: place.maxBytes,
    mode: 0o600,
    setsDamagedAside: true,
    schema: {
      version: SCHEMA_VERSION,
      // The whole text is large, and is read once as it is.
      storedVersion: (text) => Number(VERSION.exec(text)?.[1] ?? Number.NaN) || null,
      parse: (text) => parseIndex(place, text),
    },
  });
}

function textOf({ provider, dimensions }: IndexPlace, { files, symbols, vectors }: IndexRows): string {
  const bytes = dimensions * BYTES_PER_NUMBER;
  const rows = symbols.map((symbol, index) => {
    const vector = Buffer.from(vectors.buffer, vectors.byteOffset + index * bytes, bytes).toString('base64');
    return `{"symbol":${JSON.stringify(symbol)},"vector":"${vector}"}`;
  });
  const head = `{"schemaVersion":${SCHEMA_VERSION},"provider":${JSON.stringify(provider)}`;
  return `${head},"files":${JSON.stringify(Object.fromEntries(files))},"rows":[${rows.join(',')}]}`;
}

function parseIndex({ provider, dimensions, root }: IndexPlace, text: string): IndexRows | null {
  const document: unknown = JSON.parse(text);
  if (!isRecord(document) || document['provider'] !== provider) return null;
  const { files, rows } = document;
  if (!isRecord(files) || !Array.isArray(rows)) return null;
  const { files: maxFiles, symbolsPerFile } = IDE_INTELLIGENCE_LIMITS;
  const digests = new Map(Object.entries(files) as [string, string][]);
  if (digests.size > maxFiles || rows.length > maxFiles * symbolsPerFile) return null;
  for (const [file, digest] of digests) {
    const isSound = typeof digest === 'string' && DIGEST.test(digest) && path.isAbsolute(file);
    if (!isSound || !isInsideFsPath(file, root)) return null;
  }
  const vectors = sharedVectors(rows.length, dimensions);
  const symbols: IntelligenceSymbol[] = [];
  for (const [index, row] of rows.entries()) {
    const { symbol, vector } = isRecord(row) ? row : {};
    if (!isIntelligenceSymbol(symbol) || typeof vector !== 'string') return null;
    if (digests.get(symbol.filePath) !== symbol.revision) return null;
    const numbers = numbersOf(vector, dimensions);
    if (!numbers) return null;
    vectors.set(numbers, index * dimensions);
    symbols.push(symbol);
  }
  return { files: digests, symbols, vectors };
}

function numbersOf(text: string, dimensions: number): Float32Array | null {
  const bytes = Buffer.from(text, 'base64');
  if (bytes.length !== dimensions * BYTES_PER_NUMBER) return null;
  const numbers = new Float32Array(new Uint8Array(bytes).buffer);
  return numbers.every(Number.isFinite) ? numbers : null;
}
