/** The index on the disk: every operation reads it anew, and every change writes it whole. */
import path from 'node:path';
import { AgentTaskContentError, AI_TASK_CONTENT_LIMITS } from '#contracts/shared/ai-tasks/content.ts';
import { type FileLeaseOptions, withCrossProcessFileLease } from '../../filesystem/durable/file-lease.ts';
import { errorCode, isNotFound } from '../../filesystem/file-errors.ts';
import { withAuthorizedFileChunks } from '../../filesystem/reads/authorized-read.ts';
import { readRegularFileBoundedSync } from '../../filesystem/reads/bounded-read.ts';
import { checkContent, readControlOf, type ContentCurrency } from './currency.ts';
import { atomicWrite } from './files.ts';
import { emptyContentIndex, readContentIndex, type ContentIndex, type ContentIndexFacts } from './index-document.ts';
import { SMALL_CONTENT_BYTES } from './limits.ts';
import { ContentOperation } from './operation.ts';
import { runTaskContentProgram } from './programs/run.ts';

const { indexBytes } = AI_TASK_CONTENT_LIMITS;

/** What a change may add to the index. */
const CHANGE_BYTES = 4096;

/** The disk has no room for the work, or its quota has none. */
const NO_ROOM: readonly unknown[] = ['ENOSPC', 'EDQUOT'];

/** What a change failed by. A plugin gets to read it, and the texts of the file system name paths. */
function refusalOf(error: unknown, isHeld: boolean): unknown {
  const code = errorCode(error);
  if (code === undefined || !/^E[A-Z0-9]+$/.test(code)) return error;
  const isBusy = code === 'EBUSY' && !isHeld;
  const refusal = isBusy || NO_ROOM.includes(code) ? 'task_content_quota_exceeded' : 'task_content_integrity_failure';
  return new AgentTaskContentError(refusal, { cause: error });
}

interface Facts {
  readonly bytes: number;
  readonly profileBytes: number;
  /** Only some namespaces were read, so the document must not be written back. */
  readonly isSelective: boolean;
}

export class ContentIndexStore {
  readonly file: string;
  readonly #lease: FileLeaseOptions & { readonly maxWaitMs: number };
  readonly #facts = new WeakMap<ContentIndex, Facts>();
  #tail: Promise<unknown> = Promise.resolve();

  constructor(root: string, lease: FileLeaseOptions & { readonly maxWaitMs: number }) {
    this.file = path.join(root, 'index.json');
    this.#lease = lease;
  }

  read(): ContentIndex {
    try {
      const facts = readContentIndex({ chunks: [readRegularFileBoundedSync(this.file, indexBytes)] });
      return this.#remember(facts, false);
    } catch (error) {
      return this.#unread(error);
    }
  }

  async readAsync(
    current: ContentCurrency,
    operation: ContentOperation,
    taskIds?: string | readonly string[],
  ): Promise<ContentIndex> {
    checkContent(current);
    try {
      const { value } = await withAuthorizedFileChunks(
        this.file,
        (asked) => asked,
        indexBytes,
        readControlOf(current),
        async (read, size) => {
          operation.reserve(6 * (size + 1));
          const chunks = await read();
          const bytes = chunks.reduce((sum, { length }) => sum + length, 0);
          if (bytes > size) operation.reserve(6 * (bytes - size));
          const selection = taskIds === undefined ? {} : { taskIds: typeof taskIds === 'string' ? [taskIds] : taskIds };
          const program = { kind: 'index-read', chunks, ...selection } as const;
          return await runTaskContentProgram<'index-read'>(program, current, bytes <= SMALL_CONTENT_BYTES);
        },
      );
      checkContent(current);
      return this.#remember(value, taskIds !== undefined);
    } catch (error) {
      if (error instanceof AggregateError) throw error;
      checkContent(current);
      // A writer put a new index in its place between the opening of the old one and the look at its name.
      if (errorCode(error) === 'ESTALE' && Date.now() < operation.deadlineAt) {
        return await this.readAsync(current, operation, taskIds);
      }
      return this.#unread(error);
    }
  }

  /** The size of all blobs, as the index had them when it was read. */
  profileBytes(index: ContentIndex): number {
    return this.#facts.get(index)?.profileBytes ?? 0;
  }

  async prepare(index: ContentIndex, current: ContentCurrency): Promise<Uint8Array> {
    const facts = this.#facts.get(index);
    if (facts?.isSelective) throw new AgentTaskContentError('task_content_integrity_failure');
    const isSmall = facts !== undefined && facts.bytes + CHANGE_BYTES <= SMALL_CONTENT_BYTES;
    return await runTaskContentProgram<'index-write'>({ kind: 'index-write', document: index }, current, isSmall);
  }

  /** `beforePublish` runs before every attempt to put the new index in its place. */
  async publish(index: ContentIndex, current: ContentCurrency, beforePublish: () => void = current): Promise<void> {
    const bytes = await this.prepare(index, current);
    // One byte more, and nobody could read the index again.
    if (bytes.length > indexBytes) throw new AgentTaskContentError('task_content_limit_exceeded');
    await atomicWrite(this.file, bytes, beforePublish);
  }

  /**
   * Runs one change of the index while nobody else changes it, in this process or another. `prepare` may begin while
   * earlier changes are still under way.
   */
  async serial<Answer>(
    run: (operation: ContentOperation) => Promise<Answer>,
    current: ContentCurrency,
    bytes = 0,
    prepare?: (operation: ContentOperation) => Promise<void>,
  ): Promise<Answer> {
    const previous = this.#tail;
    const change = this.#change(previous, run, current, bytes, prepare);
    this.#tail = Promise.allSettled([previous, change]);
    return await change;
  }

  async #change<Answer>(
    previous: Promise<unknown>,
    run: (operation: ContentOperation) => Promise<Answer>,
    current: ContentCurrency,
    bytes: number,
    prepare?: (operation: ContentOperation) => Promise<void>,
  ): Promise<Answer> {
    using operation = new ContentOperation(this.#lease.maxWaitMs, bytes);
    await prepare?.(operation);
    await previous;
    checkContent(current);
    const maxWaitMs = operation.deadlineAt - Date.now();
    if (maxWaitMs <= 0) throw new AgentTaskContentError('task_content_quota_exceeded');
    let isHeld = false;
    const change = async (): Promise<Answer> => {
      isHeld = true;
      checkContent(current);
      return await run(operation);
    };
    try {
      const { signal = this.#lease.signal } = current;
      return await withCrossProcessFileLease(this.file, change, { ...this.#lease, signal, maxWaitMs });
    } catch (error) {
      throw refusalOf(error, isHeld);
    }
  }

  #remember({ document, bytes, profileBytes }: ContentIndexFacts, isSelective: boolean): ContentIndex {
    this.#facts.set(document, { bytes, profileBytes, isSelective });
    return document;
  }

  #unread(error: unknown): ContentIndex {
    if (isNotFound(error)) return this.#remember({ document: emptyContentIndex(), bytes: 0, profileBytes: 0 }, false);
    if (error instanceof AgentTaskContentError) throw error;
    const code = errorCode(error) === 'EFBIG' ? 'task_content_limit_exceeded' : 'task_content_integrity_failure';
    throw new AgentTaskContentError(code, { cause: error });
  }
}
