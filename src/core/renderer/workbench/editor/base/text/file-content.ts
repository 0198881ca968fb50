import { Text } from '@codemirror/state';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { FileRead, FileReadOptions, FileTextForm } from '#contracts/shared/files/file-records.ts';
import { normalizeEol, type LineEnding } from '#core/shared/text/line-endings.ts';
import { OddBreakCollector, type OddBreaks } from './line-breaks.ts';

/** The part of the host API that reads files. */
export type FileReadHost = Pick<
  HostApi,
  'readFile' | 'fileReadStart' | 'fileReadReceived' | 'fileReadCancel' | 'onFileChunk'
>;

/** A file as an editor takes it, and how it stands on disk. */
export interface FileContent extends FileTextForm {
  /** Lines with line feeds only, for the editor's `doc`. A large file never stands as one string. */
  readonly text: Text;
  /** For the editor that shows the text, so that a save leaves them as they are. */
  readonly oddBreaks: OddBreaks;
  readonly size: number;
  readonly external: boolean;
}

export interface ReadFileContentOptions extends FileReadOptions {
  readonly signal?: AbortSignal | undefined;
  /** The plugin on whose behalf the window reads. */
  readonly principal?: string | undefined;
}

/** Reads a file for an editor. Rejects with the signal's reason when it aborts, else with the host's failure. */
export async function readFileContent(
  host: FileReadHost,
  path: string,
  { signal, principal, ...options }: ReadFileContentOptions = {},
): Promise<FileContent> {
  signal?.throwIfAborted();
  const answer = await host.readFile(path, options, principal);
  if (signal?.aborted) cancelStream(host, answer);
  signal?.throwIfAborted();
  const text = new TextCollector(answer.eol);
  await collectText(host, answer, (piece) => text.append(piece), signal);
  const { size, encoding, eol, revision, lossy, external } = answer;
  return { ...text.finish(), size, encoding, eol, revision, lossy, external };
}

/** A file's whole text as an editor takes it. */
export function editorTextOf(content: string, eol: LineEnding): Pick<FileContent, 'text' | 'oddBreaks'> {
  const text = new TextCollector(eol);
  text.append(content);
  return text.finish();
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
    await collectText(host, answer, (piece) => pieces.push(piece));
    return { ok: true, content: normalizeEol(pieces.join(''), 'lf'), size: answer.size };
  } catch {
    return { ok: false, reason: 'unavailable' };
  }
}

/** Hands on the pieces of a read in order; starts a streamed one. */
async function collectText(
  host: FileReadHost,
  answer: FileRead,
  take: (piece: string) => void,
  signal?: AbortSignal,
): Promise<void> {
  if (!answer.streamed) {
    take(answer.content);
    return;
  }
  const { requestId } = answer;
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
        else {
          chunk.data?.forEach(take);
          host.fileReadReceived(requestId);
        }
      });
      host.fileReadStart(requestId).catch(reject);
    });
  } finally {
    settled.abort();
    unsubscribe();
  }
}

function cancelStream(host: FileReadHost, answer: FileRead): void {
  if (answer.streamed) host.fileReadCancel(answer.requestId);
}

/** Builds the editor's text piece by piece, so that no step of a large file holds the page. */
class TextCollector {
  #text = Text.empty;
  readonly #oddBreaks: OddBreakCollector;
  /** Carriage returns at the end of a piece may belong to a line feed at the start of the next. */
  #held = '';

  constructor(eol: LineEnding) {
    this.#oddBreaks = new OddBreakCollector(eol);
  }

  append(piece: string): void {
    const text = this.#held + piece;
    let end = text.length;
    while (text[end - 1] === '\r') end--;
    this.#held = text.slice(end);
    this.#add(text.slice(0, end));
  }

  finish(): Pick<FileContent, 'text' | 'oddBreaks'> {
    this.#add(this.#held);
    return { text: this.#text, oddBreaks: this.#oddBreaks.finish() };
  }

  #add(piece: string): void {
    if (piece === '') return;
    const text = normalizeEol(piece, 'lf');
    this.#oddBreaks.add(piece, text, this.#text.length);
    this.#text = this.#text.append(Text.of(text.split('\n')));
  }
}
