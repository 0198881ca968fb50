import { Text } from '@codemirror/state';
import { normalizeEol, type LineEnding } from '#core/shared/text/line-endings.ts';

/** What the host answers to a read: a small file's text at once, or the id of a stream that waits to be started. */
export interface FileReadAnswer {
  readonly streamed?: boolean | undefined;
  readonly requestId?: string | undefined;
  readonly size: number;
  readonly content?: string | undefined;
  readonly encoding?: string | undefined;
  readonly eol?: LineEnding | undefined;
  /** The file lies outside the window's workspace folders. */
  readonly external?: boolean | undefined;
  /** The digest of the file's bytes, which a save sends back as the revision it expects. */
  readonly revision?: string | null | undefined;
}

/** A piece of a streamed read, its end, or its failure. */
export interface FileChunk {
  readonly requestId: string;
  readonly data?: string | undefined;
  readonly done?: boolean | undefined;
  readonly error?: string | undefined;
}

/** The part of the host API that reads files. */
export interface FileReadHost {
  readFile(path: string, options?: { readonly encoding?: string }, principal?: string): Promise<FileReadAnswer>;
  fileReadStart(requestId: string): unknown;
  fileReadCancel(requestId: string): unknown;
  onFileChunk(listener: (chunk: FileChunk) => void): () => void;
}

/** A file as an editor takes it. */
export interface FileContent {
  /** Lines with line feeds only, for the editor's `doc`. A large file never stands as one string. */
  readonly text: Text;
  readonly size: number;
  readonly encoding: string;
  readonly eol: LineEnding;
  readonly external: boolean;
  readonly revision: string | null;
}

export interface FileReadOptions {
  readonly signal?: AbortSignal | undefined;
  /** Decodes with this encoding in place of the detected one. */
  readonly encoding?: string | undefined;
  /** The plugin on whose behalf the window reads. */
  readonly principal?: string | undefined;
}

/** Reads a file for an editor. Rejects with the signal's reason when it aborts, else with the host's failure. */
export async function readFileContent(
  host: FileReadHost,
  path: string,
  { signal, encoding, principal }: FileReadOptions = {},
): Promise<FileContent> {
  signal?.throwIfAborted();
  const answer = await host.readFile(path, encoding === undefined ? undefined : { encoding }, principal);
  if (signal?.aborted) cancelStream(host, answer);
  signal?.throwIfAborted();
  const text = new TextCollector();
  if (answer.streamed) await collectStream(host, answer, (piece) => text.append(piece), signal);
  else text.append(answer.content ?? '');
  return {
    text: text.finish(),
    size: answer.size,
    encoding: answer.encoding ?? 'utf8',
    eol: answer.eol ?? 'lf',
    external: answer.external === true,
    revision: answer.revision ?? null,
  };
}

export type FilePreviewResult =
  | { readonly ok: true; readonly content: string; readonly size: number }
  | { readonly ok: false; readonly reason: 'too-large' | 'unavailable' };

/** Reads a file for a preview, if it has at most `maxBytes`. Never rejects. */
export async function readFilePreview(host: FileReadHost, path: string, maxBytes: number): Promise<FilePreviewResult> {
  try {
    const answer = await host.readFile(path);
    if (answer.size > maxBytes) {
      cancelStream(host, answer);
      return { ok: false, reason: 'too-large' };
    }
    const pieces: string[] = [];
    if (answer.streamed) await collectStream(host, answer, (piece) => pieces.push(piece));
    else pieces.push(answer.content ?? '');
    return { ok: true, content: normalizeEol(pieces.join(''), 'lf'), size: answer.size };
  } catch {
    return { ok: false, reason: 'unavailable' };
  }
}

/** Starts a streamed read and hands on its pieces in order. */
async function collectStream(
  host: FileReadHost,
  answer: FileReadAnswer,
  take: (piece: string) => void,
  signal?: AbortSignal,
): Promise<void> {
  const { requestId } = answer;
  if (requestId === undefined) throw new Error('The host answered a streamed read without its id');
  const settled = new AbortController();
  let unsubscribe = (): void => undefined;
  try {
    await new Promise<void>((resolve, reject) => {
      signal?.addEventListener(
        'abort',
        () => {
          cancelStream(host, answer);
          reject(signal.reason as Error);
        },
        { signal: settled.signal },
      );
      unsubscribe = host.onFileChunk((chunk) => {
        if (chunk.requestId !== requestId) return;
        if (chunk.error !== undefined) reject(new Error(chunk.error));
        else if (chunk.done) resolve();
        else take(chunk.data ?? '');
      });
      Promise.resolve(host.fileReadStart(requestId)).catch(reject);
    });
  } finally {
    settled.abort();
    unsubscribe();
  }
}

/** Nobody waits for the host to drop a stream, and one that it no longer knows is dropped already. */
function cancelStream(host: FileReadHost, { streamed, requestId }: FileReadAnswer): void {
  if (!streamed || requestId === undefined) return;
  Promise.resolve(host.fileReadCancel(requestId)).catch(() => undefined);
}

/** Builds the editor's text piece by piece, so that no step of a large file holds the page. */
class TextCollector {
  #text = Text.empty;
  /** A carriage return at the end of a piece may belong to a line feed at the start of the next. */
  #held = '';

  append(piece: string): void {
    const text = this.#held + piece;
    this.#held = text.endsWith('\r') ? '\r' : '';
    this.#add(this.#held ? text.slice(0, -1) : text);
  }

  finish(): Text {
    this.#add(this.#held);
    return this.#text;
  }

  #add(text: string): void {
    if (text !== '') this.#text = this.#text.append(Text.of(normalizeEol(text, 'lf').split('\n')));
  }
}
