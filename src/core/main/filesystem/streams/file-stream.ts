import { createHash } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';

import type { FileChunk, FileTextForm } from '#contracts/shared/files/file-records.ts';
import { MAX_TEXT_FILE_BYTES } from '#contracts/shared/files/limits.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { BulkText } from '#contracts/shared/shell/index.ts';
import { failureText } from '#core/shared/text/failure-text.ts';

import { Utf8Pieces } from '../codec/utf8-pieces.ts';
import { fileError } from '../file-errors.ts';
import { closeQuietly } from '../reads/authorized-open.ts';
import { boundedReadChunks, firstBytes } from '../reads/bounded-read.ts';
import { FILE_PIECES_AHEAD, FILE_READ_START_TIMEOUT_MS } from './limits.ts';

/** An opened file whose text form is known and which waits to be sent. */
export interface PreparedRead {
  readonly path: string;
  readonly handle: FileHandle;
  readonly form: FileTextForm;
  /** The bytes that the form tells of. The file may have grown since, as logs do. */
  readonly size: number;
  /** The plugin in whose name the window reads. */
  readonly pluginId: string | undefined;
  /** Throws once the reader has lost the right to the file. */
  readonly assertCurrent: () => void;
}

/** A chunk before the window gets it: long texts leave the host in their UTF-8 bytes. */
export type SentChunk = Omit<FileChunk, 'data'> & { readonly data?: BulkText };

/** One large file on its way to a window, in pieces of text. It ends once: sent, failed, cancelled or never begun. */
export class FileStream {
  readonly requestId: string;
  readonly pluginId: string | undefined;
  readonly #read: PreparedRead;
  readonly #send: (chunk: SentChunk) => void;
  readonly #ended: () => void;
  readonly #stop = new AbortController();
  readonly #startTimer: NodeJS.Timeout;
  #started = false;
  #ahead = 0;
  #goOn = (): void => {};

  constructor(requestId: string, read: PreparedRead, send: (chunk: SentChunk) => void, ended: () => void) {
    this.requestId = requestId;
    this.pluginId = read.pluginId;
    this.#read = read;
    this.#send = send;
    this.#ended = ended;
    this.#startTimer = setTimeout(() => this.cancel(), FILE_READ_START_TIMEOUT_MS).unref();
  }

  /** Sends everything. Only the first call counts. */
  async start(): Promise<void> {
    if (this.#started || this.#stop.signal.aborted) return;
    this.#started = true;
    clearTimeout(this.#startTimer);
    const { requestId } = this;
    try {
      await this.#sendPieces();
      this.#send({ requestId, done: true });
    } catch (error) {
      if (this.#stop.signal.aborted) return;
      this.#send({ requestId, done: true, error: failureText(error) });
    } finally {
      await closeQuietly(this.#read.handle);
      this.#ended();
    }
  }

  /** The window has taken one more piece. */
  received(): void {
    this.#ahead -= 1;
    this.#goOn();
  }

  /** Ends the stream; the window hears nothing more of it but the given error. */
  cancel(error?: string): void {
    if (this.#stop.signal.aborted) return;
    this.#stop.abort();
    clearTimeout(this.#startTimer);
    this.#goOn();
    if (error !== undefined) this.#send({ requestId: this.requestId, done: true, error });
    if (this.#started) return;
    void closeQuietly(this.#read.handle);
    this.#ended();
  }

  async #sendPieces(): Promise<void> {
    const { handle, form, path, size, assertCurrent } = this.#read;
    const { signal } = this.#stop;
    const control = { signal, assertCurrent };
    const utf8 = new Utf8Pieces(form);
    const hash = createHash('sha256');
    const chunks = boundedReadChunks(handle, MAX_TEXT_FILE_BYTES, control, FILE_PIECES_AHEAD);
    for await (const chunk of firstBytes(chunks, size)) {
      signal.throwIfAborted();
      hash.update(chunk);
      await this.#sendPiece([...utf8.add(chunk)]);
    }
    signal.throwIfAborted();
    await this.#sendPiece([...utf8.finish()]);
    await this.#untilAhead(0);
    // The window got the form and revision of the file as it was before: both must still hold.
    if (hash.digest('hex') !== form.revision) throw fileError('ESTALE', t('ipcErrors.fileChanged', { path }));
  }

  /** Sends a piece, and waits while the window has not taken those before it. */
  async #sendPiece(bytes: readonly Uint8Array[]): Promise<void> {
    if (bytes.length === 0 || this.#stop.signal.aborted) return;
    this.#ahead += 1;
    this.#send({ requestId: this.requestId, data: new BulkText(bytes) });
    await this.#untilAhead(FILE_PIECES_AHEAD - 1);
  }

  async #untilAhead(most: number): Promise<void> {
    while (this.#ahead > most && !this.#stop.signal.aborted) {
      const { promise, resolve } = Promise.withResolvers<void>();
      this.#goOn = resolve;
      await promise;
    }
  }
}
