/*
 * Fetches package archives into the store's downloads folder and hands out the path of a file
 * named by its SHA-256. Call artifact inside the work given to keeping: the first joins a running
 * download of the same digest or starts one, the second delays the file's removal until its last
 * user is done. Chunks are hashed as they arrive, and the partial file gets its final name only
 * once size and digest agree with the target. Running downloads, users and removals are all looked
 * up by digest.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, open, rename, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { type CreateArchiveWorker, digestLspArtifact } from './archive/tasks.ts';
import {
  abortError,
  type Fetch,
  lspPackageError,
  type PackageTarget,
  positiveInteger,
  tellQuietly,
  throwIfAborted,
} from './contract.ts';
import { type ArtifactDigest, createLspArtifactHasher } from './hasher.ts';
import { DOWNLOAD_TIMEOUT_MS } from './limits.ts';
import { exists, removeEntries } from './paths.ts';
import { secureChunks } from './transfer.ts';

export interface DownloaderOptions {
  readonly storeRoot: string;
  readonly fetch?: Fetch | undefined;
  /** The longest silence of the server. */
  readonly downloadTimeoutMs?: number | undefined;
  readonly archiveWorker?: CreateArchiveWorker | undefined;
}

type Artifact = Pick<PackageTarget, 'url' | 'sha256' | 'size'>;

/**
 * One running download and the callers who wait for it. The controller stops the transfer itself,
 * while a caller's own signal ends only that caller's wait.
 */
interface Flight {
  readonly controller: AbortController;
  readonly subscribers: Set<{ readonly onBytes: ((bytes: number) => void) | undefined }>;
  readonly task: Promise<string>;
}

interface WritableFile {
  write(chunk: Uint8Array, offset: number, length: number, position: number): Promise<{ bytesWritten: number }>;
}

/**
 * A write may take fewer bytes than it was given, so the rest is written again from where it
 * stopped. With 10 bytes at position 100, a write of 4 is followed by one of 6 at position 104. A
 * write of nothing throws, as the loop would otherwise never end.
 */
export async function writeChunk(file: WritableFile, chunk: Uint8Array, position: number): Promise<void> {
  for (let offset = 0; offset < chunk.length;) {
    const { bytesWritten } = await file.write(chunk, offset, chunk.length - offset, position + offset);
    if (bytesWritten <= 0) throw lspPackageError('VORN_LSP_DOWNLOAD_FAILED', 'Could not write LSP package download');
    offset += bytesWritten;
  }
}

/** Ends one caller's wait, and not the download. */
export function waitForDownload<Value>(task: Promise<Value>, signal?: AbortSignal): Promise<Value> {
  if (!signal) return task;
  return new Promise((resolve, reject) => {
    const abort = (): void => reject(abortError(signal));
    // A signal that has already fired sends no further event, so the listener alone would miss it.
    if (signal.aborted) abort();
    signal.addEventListener('abort', abort);
    task.finally(() => signal.removeEventListener('abort', abort)).then(resolve, reject);
  });
}

/**
 * The comparison is exact, so the target's digest must be lower-case hex, as the hasher writes it.
 */
function isArtifact({ bytes, sha256 }: ArtifactDigest, target: Artifact): boolean {
  return bytes === target.size && sha256 === target.sha256;
}

/** Fetches each artifact at most once at a time in this process. Leases keep other processes apart. */
export class LspPackageDownloader {
  readonly #directory: string;
  readonly #fetch: Fetch;
  readonly #timeoutMs: number;
  readonly #archiveWorker: CreateArchiveWorker | undefined;
  /**
   * By digest, so two targets with the same digest share one download, from the URL of whichever
   * came first.
   */
  readonly #flights = new Map<string, Flight>();
  /** By digest: how many still need the file. */
  readonly #users = new Map<string, number>();
  /**
   * By digest: the latest removal of the file, which a new user must let finish before it looks
   * for the file.
   */
  readonly #removals = new Map<string, Promise<void>>();

  constructor({ storeRoot, fetch = globalThis.fetch, downloadTimeoutMs, archiveWorker }: DownloaderOptions) {
    if (typeof fetch !== 'function')
      throw lspPackageError('VORN_LSP_DOWNLOAD_UNAVAILABLE', 'No Fetch implementation is available for LSP packages');
    this.#directory = join(resolve(storeRoot), 'downloads');
    this.#fetch = fetch;
    this.#timeoutMs = positiveInteger(downloadTimeoutMs ?? DOWNLOAD_TIMEOUT_MS, 'LSP package download timeout');
    this.#archiveWorker = archiveWorker;
  }

  /** The path of a file that has the target's size and digest. The download stops when its last caller gives up. */
  async artifact(target: Artifact, onBytes?: (bytes: number) => void, signal?: AbortSignal): Promise<string> {
    throwIfAborted(signal);
    // Nothing is awaited between the lookup and the registration in #startFlight, so two callers
    // can't both start a download.
    const flight = this.#flights.get(target.sha256) ?? this.#startFlight(target);
    const subscriber = { onBytes };
    flight.subscribers.add(subscriber);
    try {
      return await waitForDownload(flight.task, signal);
    } finally {
      flight.subscribers.delete(subscriber);
      // The identity check spares a newer flight for the same digest, which may have taken the
      // place of this one.
      if (flight.subscribers.size === 0 && this.#flights.get(target.sha256) === flight) {
        // Whoever comes next must not join a download that is ending.
        this.#flights.delete(target.sha256);
        flight.controller.abort();
        // Waits until the stopped download has closed and removed its partial file. Its outcome no
        // longer concerns anybody.
        await Promise.allSettled([flight.task]);
      }
    }
  }

  /** Keeps the artifact's file for the time of the work; the last of those who share it removes it. */
  async keeping<Result>({ sha256 }: Artifact, work: () => Promise<Result>): Promise<Result> {
    // Counted before the first await, so that a user who is finishing sees the newcomer and leaves
    // the file alone.
    this.#users.set(sha256, (this.#users.get(sha256) ?? 0) + 1);
    try {
      await this.#removals.get(sha256);
      return await work();
    } finally {
      const users = this.#users.get(sha256)! - 1;
      this.#users.set(sha256, users);
      if (users === 0) {
        const removal = rm(join(this.#directory, sha256), { force: true }).catch((error: unknown) =>
          console.warn('[lsp] A downloaded archive could not be removed', error),
        );
        // Registered in the same turn in which the count fell to zero, so whoever arrives next
        // finds the removal and waits for it.
        this.#removals.set(sha256, removal);
        await removal;
      }
    }
  }

  /** Only for the heir of a stale lease: a living download has such a file too. */
  cleanupPartialArtifacts({ sha256 }: Artifact): Promise<void> {
    return removeEntries(this.#directory, (name) => name.startsWith(`.${sha256}-`) && name.endsWith('.part'));
  }

  #startFlight(target: Artifact): Flight {
    const controller = new AbortController();
    const subscribers: Flight['subscribers'] = new Set();
    const report = (bytes: number): void => subscribers.forEach(({ onBytes }) => tellQuietly(onBytes, bytes));
    const task = this.#download(target, report, controller.signal).finally(() => {
      // This callback runs only after the flight below has been assigned, since a promise never
      // calls back synchronously.
      if (this.#flights.get(target.sha256) === flight) this.#flights.delete(target.sha256);
    });
    const flight: Flight = { controller, subscribers, task };
    this.#flights.set(target.sha256, flight);
    return flight;
  }

  async #download(target: Artifact, report: (bytes: number) => void, signal: AbortSignal): Promise<string> {
    const accepted = join(this.#directory, target.sha256);
    if (await this.#holds(accepted, target, signal)) return accepted;
    await mkdir(this.#directory, { recursive: true });
    const partial = join(this.#directory, `.${target.sha256}-${randomUUID()}.part`);
    const hasher = createLspArtifactHasher();
    // The random name and the exclusive flag keep two downloads from writing into one file. Only
    // the owner may read it.
    const file = await open(partial, 'wx', 0o600);
    try {
      report(0);
      for await (const chunk of secureChunks(this.#fetch, target.url, this.#timeoutMs, signal)) {
        const position = hasher.bytes;
        hasher.update(chunk);
        // Stops a server that sends more than was promised. For a size of 100 and two chunks of 60
        // bytes, the count reaches 120, the second chunk is not written, and the size check below
        // rejects the file.
        if (hasher.bytes > target.size) break;
        await writeChunk(file, chunk, position);
        report(hasher.bytes);
      }
      // Closed before the rename, because Windows may refuse to rename an open file.
      await file.close();
      if (!isArtifact(hasher.digest(), target)) {
        const message = 'The download differs in size or SHA-256 from the catalog, and was discarded';
        throw lspPackageError('VORN_LSP_INTEGRITY_FAILED', message);
      }
      await rename(partial, accepted);
      return accepted;
    } finally {
      // Closes the file after a failure; on a handle that is already closed it does nothing. After
      // the rename the partial name is gone, which the forced removal accepts.
      await file.close();
      await rm(partial, { force: true });
    }
  }

  /** An instance that died while it unpacked has left the whole file. */
  async #holds(file: string, target: Artifact, signal: AbortSignal): Promise<boolean> {
    if (!(await exists(file))) return false;
    // A file that can't be read or digested counts as absent, and is replaced by the new
    // download's rename.
    const digest = await digestLspArtifact(file, signal, this.#archiveWorker).catch(() => null);
    return digest !== null && isArtifact(digest, target);
  }
}
