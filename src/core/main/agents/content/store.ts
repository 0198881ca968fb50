/** The bytes that agents' tasks refer to: blob files, and one index that says what they must be. */
import { hash, randomBytes } from 'node:crypto';
import { readdir, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import {
  AgentTaskContentError,
  AI_TASK_CONTENT_LIMITS as LIMITS,
  isTaskContentBlobId,
  isTaskContentDigest,
  isTaskContentDisplayName,
  isTaskContentMediaType,
} from '#contracts/shared/ai-tasks/content.ts';
import { pluginSpoolVolumeReserve } from '#contracts/plugin-api/resources/spool-entries.ts';
import { isRecord, isWholeNumber } from '#contracts/shared/records/members.ts';
import { syncDirectory } from '../../filesystem/durable/atomic-write.ts';
import type { FileLeaseOptions } from '../../filesystem/durable/file-lease.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../filesystem/reads/bounded-read.ts';
import { contentDigest, readContentBlob } from './bytes.ts';
import {
  currencyOf,
  type BlobFacts,
  type BlobRequest,
  type MutationNotice,
  type ReachableContent,
  type StagedFacts,
} from './contract.ts';
import { checkContent, pause, type ContentCurrency } from './currency.ts';
import { atomicWrite, copyToTemp } from './files.ts';
import {
  blobsOf,
  contentEntry,
  fitsNamespace,
  isContentNamespace,
  namespaceUse,
  type ContentBlobs,
  type ContentIndex,
  type ContentIndexEntry,
} from './index-document.ts';
import { ContentIndexStore } from './index-store.ts';
import {
  AGENT_TASK_CONTENT_RECOVERY_GRACE_MS,
  CONTENT_LEASE_WAIT_MS,
  CONTENT_READ_WAIT_MS,
  ENTRIES_BETWEEN_PAUSES,
  SMALL_CONTENT_BYTES,
} from './limits.ts';
import { ContentOperation } from './operation.ts';
import { acquireContentCpu, type ContentRelease } from './quotas.ts';

export interface VolumeMeasure {
  readonly freeBytes: number;
  readonly capacityBytes: number;
}

/**
 * Builds the error without throwing it, so each caller writes `throw refused(...)` and the
 * compiler sees that the path ends there. An undefined cause is left off instead of being recorded
 * as one.
 */
function refused(code: ConstructorParameters<typeof AgentTaskContentError>[0], cause?: unknown): AgentTaskContentError {
  return new AgentTaskContentError(code, cause === undefined ? undefined : { cause });
}

/**
 * Picks the five fields by name, which leaves `refs` and `stagedAt` behind: the bookkeeping of an
 * entry doesn't leave the store with the answer.
 */
export function blobFacts({ blobId, digest, bytes, mediaType, displayName }: ContentIndexEntry): BlobFacts {
  return Object.freeze({ blobId, digest, bytes, mediaType, displayName });
}

/**
 * Takes `unknown` because both names become path segments in `blobPath`, so they are tested at run
 * time whatever their declared types say.
 */
function assertBlobName(namespace: unknown, blobId: unknown): void {
  if (!isContentNamespace(namespace) || !isTaskContentBlobId(blobId)) throw refused('task_content_invalid');
}

/**
 * The list is taken or refused as a whole. An empty list passes and so do repeated blobs; a
 * request's digest isn't looked at here but compared later, in `requestedEntry`.
 */
export function assertBlobRequests(requests: unknown): asserts requests is readonly BlobRequest[] {
  const areSound =
    Array.isArray(requests) &&
    requests.length <= LIMITS.referencesPerTask &&
    requests.every((request) => isRecord(request) && isTaskContentBlobId(request['blobId']));
  if (!areSound) throw refused('task_content_invalid');
}

/** The entry that a caller means. */
export function requestedEntry(
  index: ContentIndex,
  namespace: string,
  { blobId, digest }: BlobRequest,
): ContentIndexEntry {
  const entry = contentEntry(index, namespace, blobId);
  if (!entry) throw refused('task_content_not_found');
  // A request without a digest takes whatever the entry holds now. One with a digest is refused
  // when the content differs, which callers can tell apart from a blob that isn't there.
  if (digest !== undefined && digest !== entry.digest) throw refused('task_content_stale');
  return entry;
}

/**
 * Keeps blobs by namespace. A blob's file is there before the index names it, and goes only after the index has dropped
 * it, so that a crash leaves unnamed files and never a name without its bytes. Answers and refusals are content errors.
 */
export class AgentTaskContentStore {
  readonly #blobs: string;
  readonly #index: ContentIndexStore;
  readonly #root: string;
  readonly #volume: (directory: string) => VolumeMeasure;
  /**
   * Stamps `stagedAt` and also sets the cutoff in `retainReachable`, so both sides of that
   * comparison come from one clock.
   */
  readonly #now: () => number;

  constructor(
    root: string,
    volume: (directory: string) => VolumeMeasure,
    now: () => number = Date.now,
    lease: FileLeaseOptions = {},
  ) {
    this.#root = root;
    this.#blobs = path.join(root, 'blobs');
    this.#volume = volume;
    this.#now = now;
    // The wait comes after the spread, so a caller's `maxWaitMs` wins and only a missing one falls
    // back to the default.
    this.#index = new ContentIndexStore(root, { ...lease, maxWaitMs: lease.maxWaitMs ?? CONTENT_LEASE_WAIT_MS });
  }

  readIndex(): ContentIndex {
    return this.#index.read();
  }

  /** With `taskIds` only those namespaces are read, and the answer can't be written back. */
  readIndexAsync(
    current: ContentCurrency,
    operation: ContentOperation,
    taskIds?: string | readonly string[],
  ): Promise<ContentIndex> {
    return this.#index.readAsync(current, operation, taskIds);
  }

  prepareIndex(index: ContentIndex, current: ContentCurrency): Promise<Uint8Array> {
    return this.#index.prepare(index, current);
  }

  /**
   * `prepare` is for work that `run` depends on: `#stage` computes its digest there and reads it
   * inside `run`.
   */
  serial<Answer>(
    run: (operation: ContentOperation) => Promise<Answer>,
    current: ContentCurrency,
    bytes?: number,
    prepare?: (operation: ContentOperation) => Promise<void>,
  ): Promise<Answer> {
    return this.#index.serial(run, current, bytes, prepare);
  }

  /**
   * Joins the names without testing them. Callers first check them or take them from an index
   * entry.
   */
  blobPath(namespace: string, blobId: string): string {
    return path.join(this.#blobs, namespace, blobId);
  }

  /**
   * Asks whether the volume keeps its reserve after `bytes` more are written. With 100 free and a
   * reserve of 70, 30 bytes pass because exactly 70 remain, and 31 are refused.
   */
  assertVolume(bytes: number): void {
    let volume: VolumeMeasure;
    try {
      volume = this.#volume(this.#root);
    } catch (error) {
      // A volume that can't be measured is treated like a full one, with the failure kept as the
      // cause.
      throw refused('task_content_quota_exceeded', error);
    }
    const { freeBytes, capacityBytes } = volume;
    // Needed because a comparison with NaN is false: without this test an unknown amount of free
    // space would pass as enough.
    const isKnown = Number.isFinite(freeBytes) && Number.isFinite(capacityBytes);
    if (!isKnown || freeBytes - bytes < pluginSpoolVolumeReserve(capacityBytes)) {
      throw refused('task_content_quota_exceeded');
    }
  }

  /**
   * Answers from the index alone; the blob's file isn't opened, so the answer doesn't prove that
   * its bytes are still sound.
   */
  describe(namespace: string, blobId: string, digest: string): BlobFacts {
    assertBlobName(namespace, blobId);
    return blobFacts(requestedEntry(this.readIndex(), namespace, { blobId, digest }));
  }

  async describeAsync(namespace: string, blobId: string, digest: string, current: ContentCurrency): Promise<BlobFacts> {
    assertBlobName(namespace, blobId);
    // `using` disposes of the operation on every way out, including a throw from the index read or
    // from the lookup.
    using operation = new ContentOperation(CONTENT_READ_WAIT_MS);
    const index = await this.readIndexAsync(current, operation, namespace);
    return blobFacts(requestedEntry(index, namespace, { blobId, digest }));
  }

  /** Holds the host while it reads: for small blobs, where nobody can wait. */
  readMany(namespace: string, requests: readonly BlobRequest[]): Buffer[] {
    // The total size is judged from the index before the first file is opened, so an oversized
    // batch costs no blob reads.
    const index = this.#admitted(namespace, requests, () => this.readIndex());
    return requests.map((request) => {
      const entry = requestedEntry(index, namespace, request);
      let bytes: Buffer;
      try {
        bytes = readRegularFileBoundedSync(this.blobPath(namespace, entry.blobId), LIMITS.blobBytes);
      } catch (error) {
        throw refused('task_content_not_found', error);
      }
      // The length is compared first, so a file of the wrong size is turned down without hashing
      // it. The prefix is needed because entries store the digest as `sha256:` and hex.
      const isWhole = bytes.length === entry.bytes && `sha256:${hash('sha256', bytes)}` === entry.digest;
      if (!isWhole) throw refused('task_content_integrity_failure');
      return bytes;
    });
  }

  read(namespace: string, blobId: string): Buffer {
    // One request gives either one buffer or a throw, so the first element is there.
    return this.readMany(namespace, [{ blobId }])[0]!;
  }

  async readManyAsync(
    namespace: string,
    requests: readonly BlobRequest[],
    current: ContentCurrency,
  ): Promise<Buffer[]> {
    // `readEntries` tests the same things again for its direct callers; testing here first saves
    // an index read for a malformed request.
    if (!isContentNamespace(namespace)) throw refused('task_content_invalid');
    assertBlobRequests(requests);
    using operation = new ContentOperation(CONTENT_READ_WAIT_MS);
    const index = await this.readIndexAsync(current, operation, namespace);
    const { data, release } = await this.readEntries(index, namespace, requests, current);
    // The reservation ends here while the buffers go on to the caller. A caller that wants them
    // counted for as long as it holds them uses `readEntries`.
    release();
    return data;
  }

  /** The proven bytes of what an index names, with the memory that they take: it is the caller's to release. */
  async readEntries(
    index: ContentIndex,
    namespace: string,
    requests: readonly BlobRequest[],
    current: ContentCurrency,
  ): Promise<{ readonly data: Buffer[]; readonly release: ContentRelease }> {
    // Called for its checks only: the index is already at hand, so the callback just returns it
    // and the result is dropped.
    this.#admitted(namespace, requests, () => index);
    const entries = requests.map((request) => requestedEntry(index, namespace, request));
    // A blob that is requested twice counts twice, because it is also read into two buffers.
    const bytes = entries.reduce((sum, entry) => sum + entry.bytes, 0);
    using operation = new ContentOperation(CONTENT_READ_WAIT_MS, bytes);
    // Small reads skip the queue for the CPU. Larger ones wait for a turn, but no longer than the
    // operation's own deadline.
    const leave = bytes > SMALL_CONTENT_BYTES ? await acquireContentCpu(current, operation.deadlineAt) : null;
    try {
      const data = [];
      // One blob at a time, which also keeps the answers in the order of the requests.
      for (const entry of entries) data.push(await this.#provenBlob(namespace, entry, current));
      // The credit has to be taken over before `using` disposes of the operation at the return.
      // When a read fails this line isn't reached, and the credit stays with the operation.
      return { data, release: operation.takeCredit() };
    } finally {
      leave?.();
    }
  }

  /** Copies a file of which the caller says what it holds. */
  async stageFile(
    namespace: string,
    source: string,
    expected: { readonly bytes: number; readonly digest: string },
    facts: StagedFacts,
    beforeMutation: MutationNotice,
  ): Promise<BlobFacts> {
    // The expected digest goes into the index entry as given, so its form is settled before
    // anything else happens.
    if (!isWholeNumber(expected.bytes) || !isTaskContentDigest(expected.digest)) throw refused('task_content_invalid');
    const current = currencyOf(beforeMutation);
    const { bytes: size } = expected;
    return await this.#stage(
      namespace,
      size,
      () => expected.digest,
      facts,
      beforeMutation,
      async (target) => {
        const { temp, bytes, digest } = await copyToTemp(source, target, current);
        try {
          // Compares what was really copied with what the caller promised. A source that changed
          // in between is refused while the target is still untouched.
          if (bytes !== expected.bytes || digest !== expected.digest) throw refused('task_content_stale');
          // The copy may have taken a while, so the caller's currency is tested once more right
          // before the file gets its final name.
          checkContent(current);
          // The rename puts the complete file in place in one step, and also replaces a damaged
          // blob when `#stage` writes an existing id again.
          await rename(temp, target);
        } catch (error) {
          // `force` keeps a temp file that is already gone from hiding the first error.
          await rm(temp, { force: true });
          throw error;
        }
        // Makes the new name durable before `#stage` goes on to publish the index that refers to
        // it.
        await syncDirectory(path.dirname(target));
      },
    );
  }

  async stageTransferred(
    namespace: string,
    bytes: Uint8Array,
    facts: StagedFacts,
    beforeMutation: MutationNotice,
  ): Promise<BlobFacts> {
    // Passed as a function so that hashing starts only after `#stage` has accepted the names and
    // the size. The caller must leave `bytes` unchanged until the promise settles, since they are
    // hashed first and written later.
    const digestOf = () => contentDigest(bytes, 'sha256', currencyOf(beforeMutation));
    return await this.#stage(namespace, bytes.length, digestOf, facts, beforeMutation, (target) =>
      atomicWrite(target, bytes),
    );
  }

  /** Drops one reference; with the last one the blob goes. */
  async release(namespace: string, blobId: string, beforeMutation: MutationNotice): Promise<void> {
    assertBlobName(namespace, blobId);
    const current = currencyOf(beforeMutation);
    await this.#index.serial(async (operation) => {
      // Reads the whole index, without a namespace, because a partial one can't be published.
      const index = await this.readIndexAsync(current, operation);
      const blobs = blobsOf(index, namespace);
      const entry = contentEntry(index, namespace, blobId);
      // Releasing a blob that isn't there is no error and writes nothing, so a repeated release
      // does no harm.
      if (!blobs || !entry) return;
      // The entry is replaced by a copy, so `entry.refs` still holds the old count further down.
      // With 3 references the index gets 2 and the file stays; with 1 the entry is dropped and the
      // file is removed after the publish.
      if (entry.refs > 1) blobs[blobId] = { ...entry, refs: entry.refs - 1 };
      else dropEntry(index, namespace, blobs, blobId);
      await this.#index.publish(index, current, beforeMutation);
      if (entry.refs === 1) await rm(this.blobPath(namespace, blobId), { force: true });
    }, current);
  }

  /**
   * Reference counts don't matter here: the namespace goes with all its blobs.
   */
  async deleteTask(namespace: string, beforeMutation: MutationNotice): Promise<void> {
    if (!isContentNamespace(namespace)) throw refused('task_content_invalid');
    const current = currencyOf(beforeMutation);
    await this.#index.serial(async (operation) => {
      const index = await this.readIndexAsync(current, operation);
      if (!blobsOf(index, namespace)) return;
      delete index.tasks[namespace];
      await this.#index.publish(index, current, beforeMutation);
      // Removes the folder itself, and with it files that the index never named.
      await rm(path.join(this.#blobs, namespace), { recursive: true, force: true });
    }, current);
  }

  /** Drops what no ledger names any more. Content that was staged a moment ago may still get its row. */
  async retainReachable(
    reachable: ReachableContent,
    current: ContentCurrency,
  ): Promise<{ readonly dropped: number; readonly recounted: number }> {
    return await this.#index.serial(async (operation) => {
      // `null` means that nobody can say what is reachable, so nothing is touched. An empty map is
      // different: it would drop every settled entry.
      if (reachable === null) return { dropped: 0, recounted: 0 };
      const index = await this.readIndexAsync(current, operation);
      const settledAt = this.#now() - AGENT_TASK_CONTENT_RECOVERY_GRACE_MS;
      const gone: string[] = [];
      let recounted = 0;
      let seen = 0;
      // `Object.entries` and `Object.values` return arrays made beforehand, so `dropEntry` may
      // delete from the index while the loops run.
      for (const [namespace, blobs] of Object.entries(index.tasks)) {
        for (const entry of Object.values(blobs)) {
          if (++seen % ENTRIES_BETWEEN_PAUSES === 0) await pause();
          // An entry without a stamp counts as settled. With a grace of 100 and the clock at 1000,
          // one staged at 901 is skipped and one staged at 900 is judged.
          if ((entry.stagedAt ?? 0) > settledAt) continue;
          const count = reachable.get(namespace)?.get(entry.blobId) ?? 0;
          if (count === 0) {
            dropEntry(index, namespace, blobs, entry.blobId);
            gone.push(this.blobPath(namespace, entry.blobId));
          } else if (count < entry.refs) {
            blobs[entry.blobId] = { ...entry, refs: count };
            recounted += 1;
          }
        }
      }
      if (gone.length === 0 && recounted === 0) return { dropped: 0, recounted: 0 };
      await this.#index.publish(index, current);
      for (const file of gone) {
        // Stopping between two removals is harmless to the index, which has already dropped these
        // names; `recover` removes the files that stay behind.
        checkContent(current);
        await rm(file, { force: true });
      }
      return { dropped: gone.length, recounted };
    }, current);
  }

  /** Removes the files that the index doesn't name: a crash left them. */
  async recover(current: ContentCurrency): Promise<{ readonly removed: number }> {
    // The lease matters here: `#stage` writes a file before the index names it, and without the
    // lease that file would look like a leftover.
    return await this.#index.serial(async (operation) => {
      const index = await this.readIndexAsync(current, operation);
      let removed = 0;
      for (const namespace of await namesIn(this.#blobs)) {
        checkContent(current);
        for (const name of await namesIn(path.join(this.#blobs, namespace))) {
          if (contentEntry(index, namespace, name)) continue;
          checkContent(current);
          await rm(path.join(this.#blobs, namespace, name), { force: true });
          removed += 1;
        }
      }
      return { removed };
    }, current);
  }

  /**
   * Takes the index as a callback so that a malformed request is refused before any index is read.
   */
  #admitted(namespace: string, requests: readonly BlobRequest[], readIndex: () => ContentIndex): ContentIndex {
    if (!isContentNamespace(namespace)) throw refused('task_content_invalid');
    assertBlobRequests(requests);
    const index = readIndex();
    // A blob that the index doesn't know adds 0, which leaves it to `requestedEntry` to answer
    // that it wasn't found.
    const bytes = requests.reduce((sum, { blobId }) => sum + (contentEntry(index, namespace, blobId)?.bytes ?? 0), 0);
    if (bytes > LIMITS.taskBytes) throw refused('task_content_invalid');
    return index;
  }

  async #provenBlob(namespace: string, entry: ContentIndexEntry, current: ContentCurrency): Promise<Buffer> {
    try {
      return await readContentBlob(this.blobPath(namespace, entry.blobId), entry, current);
    } catch (error) {
      // Comes first so that a caller that is no longer current hears that, and not that its blob
      // is missing.
      checkContent(current);
      if (error instanceof AgentTaskContentError) throw error;
      // A file over the read bound is there but can't be the content that was indexed, so it
      // counts as damaged and not as absent.
      const isTooLarge = errorCode(error) === 'EFBIG';
      throw refused(isTooLarge ? 'task_content_integrity_failure' : 'task_content_not_found', error);
    }
  }

  /** All of it happens under the index's lease, so that no sweep takes the new file for garbage. */
  async #stage(
    namespace: string,
    bytes: number,
    digestOf: () => string | Promise<string>,
    { mediaType, displayName }: StagedFacts,
    beforeMutation: MutationNotice,
    write: (target: string) => Promise<void>,
  ): Promise<BlobFacts> {
    const isNamed = displayName === null || isTaskContentDisplayName(displayName);
    if (!isContentNamespace(namespace) || !isTaskContentMediaType(mediaType) || !isNamed) {
      throw refused('task_content_invalid');
    }
    if (bytes > LIMITS.blobBytes) throw refused('task_content_limit_exceeded');
    const current = currencyOf(beforeMutation);
    // Stays empty until the last argument of `serial` fills it in, which has to happen before the
    // main callback uses it.
    let digest = '';
    return await this.#index.serial(
      async (operation) => {
        const index = await this.readIndexAsync(current, operation);
        const blobs = blobsOf(index, namespace) ?? {};
        const facts = { digest, bytes, mediaType, displayName };
        // Content is shared only when type and display name match too. The same bytes under
        // another name get a blob of their own.
        const same = Object.values(blobs).find((entry) => hasFacts(entry, facts));
        const blobId = same?.blobId ?? `blob-${randomBytes(16).toString('hex')}`;
        // A reused blob goes from, say, 2 references to 3, and its stamp is renewed, so its grace
        // period starts again.
        const entry = { blobId, ...facts, refs: (same?.refs ?? 0) + 1, stagedAt: this.#now() };
        // A reused blob adds no bytes to the profile, since its size is already in the sum.
        const profileBytes = this.#index.profileBytes(index) + (same ? 0 : bytes);
        // Entered before the quota test so that `namespaceUse` measures the namespace with the new
        // entry in it. A refusal leaves before the publish.
        index.tasks[namespace] = { ...blobs, [blobId]: entry };
        if (!fitsNamespace(namespaceUse(index.tasks[namespace])) || profileBytes > LIMITS.profileBytes) {
          throw refused('task_content_quota_exceeded');
        }
        // A reused blob is read and proven first. If its file is missing or damaged, it is written
        // again under the same id, which mends it for the earlier references as well.
        if (!same || !(await this.#isIntact(namespace, same, current))) {
          this.assertVolume(bytes);
          await write(this.blobPath(namespace, blobId));
        }
        await this.#index.publish(index, current, beforeMutation);
        return blobFacts(entry);
      },
      current,
      bytes,
      async () => {
        digest = await digestOf();
      },
    );
  }

  /**
   * Content errors mean that the blob has to be written again. Anything else, such as the error of
   * a caller that is no longer current, ends the staging.
   */
  async #isIntact(namespace: string, entry: ContentIndexEntry, current: ContentCurrency): Promise<boolean> {
    try {
      await this.#provenBlob(namespace, entry, current);
      return true;
    } catch (error) {
      if (error instanceof AgentTaskContentError) return false;
      throw error;
    }
  }
}

function hasFacts(entry: ContentIndexEntry, facts: Omit<BlobFacts, 'blobId'>): boolean {
  return (
    entry.digest === facts.digest &&
    entry.bytes === facts.bytes &&
    entry.mediaType === facts.mediaType &&
    entry.displayName === facts.displayName
  );
}

/**
 * `blobs` has to be the index's own object for this namespace, not a copy, or the deletion
 * wouldn't reach the index. The last blob takes its namespace along.
 */
function dropEntry(index: ContentIndex, namespace: string, blobs: ContentBlobs, blobId: string): void {
  delete blobs[blobId];
  if (Object.keys(blobs).length === 0) delete index.tasks[namespace];
}

/** Nothing for what can't be listed. */
async function namesIn(directory: string): Promise<readonly string[]> {
  try {
    // A folder that doesn't exist yet gives an empty list, so `recover` has nothing to do on a
    // fresh store.
    return await readdir(directory);
  } catch {
    return [];
  }
}
