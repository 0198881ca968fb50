/** Unpacking and hashing off the host's loop: one task, one worker, which is gone before its result is used. */
import { existsSync } from 'node:fs';
import { Worker } from 'node:worker_threads';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { joinParserWorkerTermination, type ParserWorker } from '#core/shared/lifecycle/parser-worker.ts';
import { fileError } from '../../../filesystem/file-errors.ts';
import { isSha256 } from '../catalog/validation.ts';
import { lspPackageError, throwIfAborted } from '../contract.ts';
import type { ArtifactDigest } from '../hasher.ts';
import { ARCHIVE_WORKER_HEAP_MIB, MAX_WORKER_ERROR_CHARS } from '../limits.ts';
import type { ExtractionPolicy } from './rules.ts';
import type { ArchiveAnswer, ArchiveSuccess, ArchiveTask } from './work.ts';

export type CreateArchiveWorker = () => ParserWorker;

export const ARCHIVE_WORKER_NAME = 'lsp-package-archive-worker';
const WORKER = 'LSP package archive worker';

/** Nothing where the script was not built; the work is then done on the host's loop. */
export function archiveWorkerAt(script: URL): CreateArchiveWorker | undefined {
  if (!existsSync(script)) return undefined;
  // The cap applies to the worker's own heap: running over it ends the worker with an error event
  // and leaves the host running.
  return () => new Worker(script, { resourceLimits: { maxOldGenerationSizeMb: ARCHIVE_WORKER_HEAP_MIB } });
}

function workerFailure(message: string, cause?: unknown): Error {
  return lspPackageError('VORN_LSP_ARCHIVE_INVALID', message, cause);
}

/**
 * Admits a reply only if it fits the task. A failure needs a message within the limit and, if it
 * has a code, one of 1 to 128 plain characters. A successful extraction must carry no digest at
 * all, while a successful digest needs a whole byte count from 0 up and a valid hash.
 */
function acceptsAnswer({ kind }: ArchiveTask, reply: unknown): reply is ArchiveAnswer {
  if (!isPlainRecord(reply)) return false;
  const { ok, digest, error } = reply;
  if (ok === false && isPlainRecord(error)) {
    const { message, code } = error;
    const isCode = code === undefined || (typeof code === 'string' && /^[\w.:-]{1,128}$/.test(code));
    return isCode && typeof message === 'string' && message.length <= MAX_WORKER_ERROR_CHARS;
  }
  if (ok !== true) return false;
  if (kind === 'extract') return !('digest' in reply);
  // Without a proper digest, bytes is undefined and fails the integer check.
  const { bytes, sha256 } = isPlainRecord(digest) ? digest : {};
  return Number.isSafeInteger(bytes) && (bytes as number) >= 0 && isSha256(sha256);
}

/**
 * Sends one task and waits for whichever comes first: a reply, an error or the exit. Later events
 * change nothing, as a promise settles once. The worker is ended before the outcome is returned or
 * thrown.
 */
export async function runLspArchiveWorker(
  create: CreateArchiveWorker,
  task: ArchiveTask,
  signal?: AbortSignal,
): Promise<ArchiveAnswer> {
  let worker: ParserWorker;
  try {
    worker = create();
  } catch (error) {
    throw workerFailure(`Could not start the ${WORKER}`, error);
  }
  const exit = Promise.withResolvers<void>();
  // A failure is a value here and not a rejection, so the wait below never throws and the worker
  // is stopped in either case.
  const { promise: settled, resolve: settle } = Promise.withResolvers<ArchiveAnswer | Error>();
  const abort = (): void => {
    try {
      worker.postMessage({ kind: 'abort' });
    } catch {
      // It is ending by itself.
    }
  };
  worker.on('message', (reply) =>
    settle(acceptsAnswer(task, reply) ? reply : workerFailure(`${WORKER} sent an invalid reply`)),
  );
  worker.on('error', (error) => settle(workerFailure(`${WORKER} failed`, error)));
  worker.on('exit', (code) => {
    // Kept apart from the outcome, since a reply normally arrives while the worker is still
    // running and its end has to be awaited separately.
    exit.resolve();
    settle(workerFailure(`${WORKER} exited (${code})`));
  });
  signal?.addEventListener('abort', abort);
  try {
    worker.postMessage(task);
  } catch (error) {
    settle(workerFailure(`Could not reach the ${WORKER}`, error));
  }
  // A listener added to a signal that is already aborted is not called.
  if (signal?.aborted) abort();

  const outcome = await settled;
  signal?.removeEventListener('abort', abort);
  await joinParserWorkerTermination(worker, exit.promise).catch((error: unknown) => {
    throw workerFailure(`${WORKER} did not stop cleanly`, error);
  });
  if (outcome instanceof Error) throw outcome;
  return outcome;
}

/** Null without a worker. A success that arrives after a cancellation is still the result. */
export async function answered(
  task: ArchiveTask,
  signal: AbortSignal | undefined,
  create: CreateArchiveWorker | undefined,
): Promise<ArchiveSuccess | null> {
  const subject = `LSP package archive task "${task.kind}"`;
  throwIfAborted(signal, subject);
  if (!create) return null;
  try {
    const answer = await runLspArchiveWorker(create, task, signal);
    if (answer.ok) return answer;
    // Only a code and a message came across from the worker, so an error is built from them. Being
    // thrown and not returned as null, it does not lead to a second try on the host's loop.
    throw fileError(answer.error.code ?? 'VORN_LSP_ARCHIVE_INVALID', answer.error.message);
  } catch (error) {
    // After a cancellation, whatever error the worker gave is replaced by the cancellation itself.
    throwIfAborted(signal, subject);
    throw error;
  }
}

async function perform(task: ArchiveTask, signal?: AbortSignal, create?: CreateArchiveWorker): Promise<ArchiveSuccess> {
  // Null means that no worker was given. Only then is the module that does the work loaded into
  // this thread.
  return (await answered(task, signal, create)) ?? (await (await import('./work.ts')).performArchiveTask(task, signal));
}

/** The destination is a fresh directory, which the caller removes after a failure. */
export async function extractLspArchive(
  archivePath: string,
  destination: string,
  target: ExtractionPolicy,
  signal?: AbortSignal,
  create?: CreateArchiveWorker,
): Promise<void> {
  await perform({ kind: 'extract', archivePath, destination, target }, signal, create);
}

export async function digestLspArtifact(
  filePath: string,
  signal?: AbortSignal,
  create?: CreateArchiveWorker,
): Promise<ArtifactDigest> {
  // For a worker's reply, acceptsAnswer has already made sure that the digest is there.
  return (await perform({ kind: 'digest', filePath }, signal, create)).digest!;
}
