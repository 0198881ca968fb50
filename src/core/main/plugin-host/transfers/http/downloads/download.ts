/** Carries one download from its server to a file. */
import { createHash } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { pluginSecretEchoError } from '../../../secrets/errors.ts';
import type { SecretPatterns } from '../../../secrets/leases.ts';
import { HttpTransferError } from '../errors.ts';
import { fetchNoBlockedHops, type GuardedFetchOptions } from '../network/guarded-fetch.ts';
import { assertPluginResponseEnvelope } from '../scoped/answers.ts';
import type { PreparedScopedRequest } from '../scoped/prepare.ts';

/** One write to the disk. While it runs, the next one gathers. */
const WRITE_BYTES = 1024 * 1024;

export interface DownloadRequest {
  readonly prepared: PreparedScopedRequest;
  readonly guard: GuardedFetchOptions;
  readonly patterns: SecretPatterns;
  readonly maxBytes: number;
  readonly idleTimeoutMs: number;
  readonly totalTimeoutMs: number;
  readonly clock: Clock;
  /** Aborted with the reason for which the download ends. */
  readonly controller: AbortController;
  /** Called with every piece that has come. */
  onProgress(receivedBytes: number, totalBytes: number | null): void;
}

export interface OpenDownload {
  readonly mediaType: string;
  readonly totalBytes: number | null;
  /** Writes the whole body, or throws. */
  writeTo(file: FileHandle): Promise<{ readonly bytes: number; readonly digest: string }>;
}

/**
 * Gives null when the length is missing or malformed, or has more than 15 digits, which a number
 * could no longer hold exactly. Null means that the size is unknown, and then only the count in
 * `writeTo` enforces the cap.
 */
function totalOf(headers: Headers): number | null {
  const length = headers.get('content-length');
  return length !== null && /^\d{1,15}$/.test(length) ? Number(length) : null;
}

/** Runs `use` with the answer's body, under both time-outs. The connection ends with it. */
export async function withDownload<Result>(
  request: DownloadRequest,
  use: (download: OpenDownload) => Promise<Result>,
): Promise<Result> {
  const { prepared, guard, patterns, maxBytes, clock, controller } = request;
  const { signal } = controller;
  const idle = (): HttpTransferError => new HttpTransferError('transfer_idle_timeout', 'the server fell silent');
  const total = (): HttpTransferError => new HttpTransferError('transfer_timeout', 'the download took too long');
  /** Only the server's silence counts, and not the time that the disk takes. */
  let waitingSince = clock.monotonic();
  // Silence is noticed up to one period late: with a limit of 5000 ms the check runs every 1000
  // ms, so the abort comes before 6000 ms have passed.
  const period = Math.min(request.idleTimeoutMs, 1000);
  const stopTimers = [
    clock.after(request.totalTimeoutMs, () => controller.abort(total()), { background: true }),
    clock.every(
      period,
      () => {
        // While `waitingSince` is Infinity the difference is -Infinity and never reaches the
        // limit, which is how the idle time-out is paused.
        if (clock.monotonic() - waitingSince >= request.idleTimeoutMs) controller.abort(idle());
      },
      { background: true },
    ),
  ];
  let response: Response | undefined;
  try {
    response = await fetchNoBlockedHops(prepared.url, { ...prepared.request, signal }, guard);
    // The answer has begun, and what `use` does before it reads, such as opening a file, is not
    // the server's time.
    waitingSince = Infinity;
    assertPluginResponseEnvelope(response);
    const { ok, status, headers, body } = response;
    if (!ok) throw new HttpTransferError('transfer_refused', `the server answered ${status}`);
    const totalBytes = totalOf(headers);
    const tooLarge = (): HttpTransferError =>
      new HttpTransferError('transfer_byte_cap', 'the download is larger than this transfer may be');
    // An announced size is refused before `use` opens a file. An unknown one counts as 0 and
    // passes here.
    if ((totalBytes ?? 0) > maxBytes) throw tooLarge();

    async function writeTo(file: FileHandle) {
      const scanner = patterns.byteScanner();
      const hash = createHash('sha256');
      let bytes = 0;
      let gathered: Uint8Array[] = [];
      let gatheredBytes = 0;
      let writing: Promise<unknown> = Promise.resolve();
      // Waits for the write before and then starts one with what has gathered. At most one write
      // runs while one batch gathers, so a slow disk holds back the reading instead of filling the
      // memory. A write that failed earlier throws here.
      async function flush(): Promise<void> {
        const pieces = gathered;
        const size = gatheredBytes;
        [gathered, gatheredBytes] = [[], 0];
        await writing;
        writing = pieces.length === 0 ? Promise.resolve() : writeAll(file, pieces, size);
        // Met at the next `await`, and by nobody when the server fails first.
        writing.catch(() => {});
      }
      waitingSince = clock.monotonic();
      for await (const piece of body ?? []) {
        signal.throwIfAborted();
        waitingSince = Infinity;
        bytes += piece.length;
        // Checked before the piece is gathered, so no byte past the cap reaches the file.
        if (bytes > maxBytes) throw tooLarge();
        // The piece that completes a secret is not written, but earlier ones may be on the disk
        // already, so the caller has to throw the file away when this fails.
        if (scanner.push(piece)) throw pluginSecretEchoError();
        hash.update(piece);
        gathered.push(piece);
        gatheredBytes += piece.length;
        if (gatheredBytes >= WRITE_BYTES) await flush();
        request.onProgress(bytes, totalBytes);
        waitingSince = clock.monotonic();
      }
      waitingSince = Infinity;
      await flush();
      // `flush` only starts the last write. Without this wait its failure would go unnoticed,
      // since the empty `catch` above silences it.
      await writing;
      signal.throwIfAborted();
      return { bytes, digest: `sha256:${hash.digest('hex')}` };
    }
    // 'Text/HTML; charset=utf-8' becomes 'text/html'.
    const mediaType = (headers.get('content-type') ?? '').split(';', 1)[0]!.trim().toLowerCase();
    return await use({ mediaType, totalBytes, writeTo });
  } catch (error) {
    // An abort can surface as an error of the fetch or of the body, so the reason is thrown
    // instead, which carries a code such as 'transfer_idle_timeout'.
    throw signal.aborted ? signal.reason : error;
  } finally {
    for (const stop of stopTimers) stop();
    // A body that nobody read, as after a refused status, would keep its connection. For one read
    // to its end the cancel does nothing.
    if (response?.body?.locked === false) void response.body.cancel().catch(() => {});
  }
}

/**
 * `size` has to be the sum of the pieces. If the disk takes 600 of 1000 bytes, the remaining 400
 * follow from the file's current position.
 */
async function writeAll(file: FileHandle, pieces: readonly Uint8Array[], size: number): Promise<void> {
  const { bytesWritten } = await file.writev(pieces);
  // A disk that is nearly full may take only a part.
  if (bytesWritten < size) await file.writeFile(Buffer.concat(pieces).subarray(bytesWritten));
}
