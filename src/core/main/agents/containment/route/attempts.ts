/** The attempts on the disk. Several hosts share them: who works with one holds it, and reads its record anew. */
import { mkdir, readdir, readFile, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { isRecord } from '#contracts/shared/records/members.ts';
import { atomicWriteTextFile } from '../../../filesystem/durable/atomic-write.ts';
import { FileHolds } from '../../../filesystem/durable/file-holds.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../../filesystem/durable/limits.ts';
import { isAttemptId } from './admission.ts';
import { CONTAINED_ATTEMPT_FORMAT, type ContainedAttemptRecord, TERMINAL } from './contract.ts';
import { ATTEMPT_HOLD_WAIT_MS, RETAINED_ATTEMPTS } from './limits.ts';

/**
 * This also ends in ".json", so listing the records has to leave these names out explicitly.
 */
const JOURNAL_END = '.apply.json';

export class ContainedAttempts {
  readonly #directory: string;
  readonly #holds: FileHolds;

  constructor(directory: string) {
    this.#directory = directory;
    // The hold lies beside the record under another ending, so it is not taken for a record.
    this.#holds = new FileHolds({ fileOf: (attemptId) => path.join(directory, `${attemptId}.hold`) });
  }

  /** Runs the work in the attempt's order. Answers null, and runs nothing, while another process works with it. */
  async serial<Result>(
    attemptId: string,
    work: () => Promise<Result>,
    waitMs = ATTEMPT_HOLD_WAIT_MS,
  ): Promise<Result | null> {
    // The hold file lives in this directory, which may not exist before the first attempt.
    await mkdir(this.#directory, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
    try {
      // The await matters: without it the finally block would let go of the hold while the work is
      // still running.
      return await this.#holds.serial(attemptId, work, waitMs);
    } finally {
      // Runs as well when the work throws or the hold was not obtained.
      this.#holds.letGo(attemptId);
    }
  }

  /**
   * Answers null for an invalid id, a missing or unreadable file, broken JSON, or a record of
   * another format or attempt. The id is checked before it becomes part of a path.
   */
  async read(attemptId: string): Promise<ContainedAttemptRecord | null> {
    if (!isAttemptId(attemptId)) return null;
    try {
      const record: unknown = JSON.parse(await readFile(this.#fileOf(attemptId), 'utf8'));
      const isOurs =
        isRecord(record) && record['format'] === CONTAINED_ATTEMPT_FORMAT && record['attemptId'] === attemptId;
      return isOurs ? (Object.freeze(record) as unknown as ContainedAttemptRecord) : null;
    } catch {
      return null;
    }
  }

  /** Once it resolves, a crash leaves this record or a later one. */
  readonly write = async (record: ContainedAttemptRecord): Promise<ContainedAttemptRecord> => {
    // Callers may write without going through serial, so the directory is made here too.
    await mkdir(this.#directory, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
    await atomicWriteTextFile(this.#fileOf(record.attemptId), JSON.stringify(record), { mode: 0o600 });
    // The caller's own object is frozen and returned, so a later state needs a new object. The
    // freeze doesn't reach nested members.
    return Object.freeze(record);
  };

  #fileOf(attemptId: string): string {
    return path.join(this.#directory, `${attemptId}.json`);
  }

  journalFileOf(attemptId: string): string {
    return path.join(this.#directory, `${attemptId}${JOURNAL_END}`);
  }

  /**
   * A directory that can't be listed counts as empty. Of "ws-1.json", "ws-1.apply.json" and
   * "ws-1.hold", only the first gives an id, "ws-1".
   */
  async ids(): Promise<readonly string[]> {
    const names = await readdir(this.#directory).catch(() => []);
    return names
      .filter((name) => name.endsWith('.json') && !name.endsWith(JOURNAL_END))
      .map((name) => name.slice(0, -'.json'.length))
      .filter(isAttemptId);
  }

  /** Forgets the oldest of the attempts that hold nothing. */
  async prune(): Promise<void> {
    const ended: { readonly attemptId: string; readonly endedAt: number }[] = [];
    for (const attemptId of await this.ids()) {
      const record = await this.read(attemptId);
      // Attempts that are unfinished stay however old they are, and so do records that can't be
      // read.
      if (!record || !TERMINAL.includes(record.state)) continue;
      // The time of the last write stands for the end of the attempt. If it can't be had, the
      // attempt counts as ended just now and sorts among the newest.
      const { mtimeMs } = await stat(this.#fileOf(attemptId)).catch(() => ({ mtimeMs: Date.now() }));
      ended.push({ attemptId, endedAt: mtimeMs });
    }
    // Newest first, so the slice leaves the retained number alone and yields only the older ones.
    // Removal is forced because another host may have deleted the same file already.
    ended.sort((left, right) => right.endedAt - left.endedAt);
    for (const { attemptId } of ended.slice(RETAINED_ATTEMPTS)) await rm(this.#fileOf(attemptId), { force: true });
  }
}
