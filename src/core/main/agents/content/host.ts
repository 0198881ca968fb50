/** Content as the plugin that owns a task reaches it: by its own tasks in its window's project, and no other way. */
import {
  AgentTaskContentError,
  isTaskContentBlobId,
  isTaskContentDigest,
  isTaskContentMediaType,
  isTaskContentSlot,
  isTaskContentText,
  isTaskContentTrust,
  type TaskContentRow,
} from '#contracts/shared/ai-tasks/content.ts';
import { isAgentTaskId } from '#contracts/shared/ai-tasks/values.ts';
import type { StoredContentReferences } from '../ledger/stored-references.ts';
import type { BlobFacts, MutationNotice, ReachableContent } from './contract.ts';
import { checkContent, pause, type ContentCurrency } from './currency.ts';
import { contentDigest } from './bytes.ts';
import { contentDisplayName } from './display-name.ts';
import { ENTRIES_BETWEEN_PAUSES } from './limits.ts';
import { taskContentNamespace } from './namespace.ts';
import type { AgentTaskContentStore } from './store.ts';

export interface ContentCaller {
  /** The plugin. */
  readonly owner: string;
  readonly installationId: string;
  readonly project: string;
}

/** A snapshot is a copy that the host itself made of what the plugin named. */
export type ContentSource =
  | {
      readonly kind: 'snapshot';
      readonly path: string;
      readonly bytes: number;
      readonly digest: string;
      readonly name: string;
    }
  | { readonly kind: 'text'; readonly text: string };

/**
 * `expectedDigest` has to agree with the source: it is compared with a snapshot's stated digest,
 * or with the digest computed from a text.
 */
export interface ContentStageRequest {
  readonly taskId: string;
  readonly slot: string;
  readonly trust: string;
  readonly mediaType: string;
  readonly expectedDigest: string;
  readonly source: ContentSource;
}

export interface ResolvedBlob {
  readonly path: string;
  readonly bytes: number;
  readonly digest: string;
  readonly name: string;
}

/** A resource that a window holds of a blob. */
export interface ContentReadBack {
  readonly windowOwnerId: string;
}

export interface TaskContentHostPorts<ReadBack extends ContentReadBack> {
  readonly store: AgentTaskContentStore;
  readonly closeReadBack: (readBack: ReadBack) => void;
  readonly onDispatchedEffect?: (owner: string) => void;
}

type RowReference = Pick<TaskContentRow, 'blobId' | 'digest'>;

/**
 * Shared by all openings and releases of one namespace. It stays in the map just as long as one of
 * them is under way.
 */
interface Opening {
  /** Releases of the whole task that are under way. */
  retiring: number;
  /**
   * One token for each running `openAsync`. A release marks it, and the mark outlasts the release,
   * so an opening that was overtaken stays refused after `retiring` is back at 0.
   */
  readonly pending: Set<{ retired: boolean }>;
}

const invalid = (): Error => new AgentTaskContentError('task_content_invalid');
const stale = (): Error => new AgentTaskContentError('task_content_stale');

/**
 * Takes "text/plain", "application/json;charset=utf-8" and "application/ld+json". It refuses
 * "application/jsonp", because the name must be followed by a semicolon or the end, and
 * "image/svg+xml", which is neither text nor application.
 */
const TEXT_MEDIA_TYPE = /^(?:text\/|application\/(?:[a-z0-9.+-]*\+)?(?:json|xml|yaml|x-ndjson|javascript|sql)(?:;|$))/;

/**
 * The content itself lies in the store. The host keeps two maps in memory, both by namespace: the
 * read-backs that windows hold, and the openings and releases under way. Code that runs without an
 * `await` between its check and its change cannot be interleaved with a release, and several
 * methods rely on that.
 */
export class AgentTaskContentHost<ReadBack extends ContentReadBack = ContentReadBack> {
  readonly #ports: TaskContentHostPorts<ReadBack>;
  /**
   * A namespace whose last read-back is gone is removed, so no empty sets stay behind.
   */
  readonly #readBacks = new Map<string, Set<ReadBack>>();
  readonly #openings = new Map<string, Opening>();

  constructor(ports: TaskContentHostPorts<ReadBack>) {
    this.#ports = ports;
  }

  /** Checks the caller every time, and tells once that it changes something. */
  mutationNotice(owner: string, assertCurrent: ContentCurrency): MutationNotice {
    let isTold = false;
    const notice = (): void => {
      // Comes before the telling, so refused work never reports an effect.
      assertCurrent();
      if (isTold) return;
      // Set before the callback runs, so a callback that throws is not called a second time.
      isTold = true;
      this.#ports.onDispatchedEffect?.(owner);
    };
    // `check` leads past the effect, so that `currencyOf` can ask about currency without telling
    // the owner.
    return Object.assign(notice, { signal: assertCurrent.signal, check: () => assertCurrent() });
  }

  /** Answers the row by which the ledger is to know the content. */
  async stage(
    caller: ContentCaller,
    request: ContentStageRequest,
    assertCurrent: ContentCurrency,
  ): Promise<TaskContentRow> {
    checkContent(assertCurrent);
    const { taskId, slot, trust, mediaType, expectedDigest } = request;
    const isSound =
      isAgentTaskId(taskId) &&
      isTaskContentSlot(slot) &&
      isTaskContentMediaType(mediaType) &&
      isTaskContentDigest(expectedDigest);
    // All fields are tested before the source is looked at, so an invalid request reaches neither
    // the hashing nor the store.
    if (!isSound || !isTaskContentTrust(trust)) throw invalid();
    const staged = await this.#stageSource(caller, request, assertCurrent);
    // The caller may have gone while the store worked, and then gets an error instead of a row.
    checkContent(assertCurrent);
    return Object.freeze({ ...staged, slot, trust });
  }

  /**
   * The way of `resolveAsync` without waiting, and so without currency checks.
   */
  resolve(caller: ContentCaller, taskId: string, { blobId, digest }: RowReference): ResolvedBlob {
    const namespace = this.#rowNamespace(caller, taskId, { blobId, digest });
    return this.#resolved(namespace, this.#ports.store.describe(namespace, blobId, digest));
  }

  async resolveAsync(
    caller: ContentCaller,
    taskId: string,
    { blobId, digest }: RowReference,
    current: ContentCurrency,
  ): Promise<ResolvedBlob> {
    checkContent(current);
    const namespace = this.#rowNamespace(caller, taskId, { blobId, digest });
    const facts = await this.#ports.store.describeAsync(namespace, blobId, digest, current);
    // Facts that arrive after the work became unwanted are not handed out.
    checkContent(current);
    return this.#resolved(namespace, facts);
  }

  /** `publish` makes the resource of the caller's window, which is closed with the task. */
  async openAsync<Value>(
    caller: ContentCaller,
    taskId: string,
    row: RowReference,
    publish: (blob: ResolvedBlob) => { readonly value: Value; readonly readBack: ReadBack },
    current: ContentCurrency,
  ): Promise<Value> {
    checkContent(current);
    if (!isAgentTaskId(taskId)) throw invalid();
    const namespace = namespaceOf(caller, taskId);
    const opening = this.#openingOf(namespace);
    // Needs no clean-up: a record with a release under way was there before, and that release will
    // forget it.
    if (opening.retiring > 0) throw stale();
    const open = { retired: false };
    // Must happen before the first `await`, or a release that starts meanwhile would not find this
    // opening.
    opening.pending.add(open);
    const check = Object.assign(
      () => {
        checkContent(current);
        // The three conditions cover a release that marked this opening, one still running, and a
        // record that is no longer the namespace's own. If a release starts and ends while the
        // store answers, `retiring` is 0 again and `retired` alone tells of it.
        if (open.retired || opening.retiring > 0 || this.#openings.get(namespace) !== opening) throw stale();
      },
      { signal: current.signal },
    );
    try {
      const blob = await this.resolveAsync(caller, taskId, row, check);
      // Nothing waits between this check and `publish`, so no resource is made for a task whose
      // release has already begun.
      check();
      const { value, readBack } = publish(blob);
      try {
        // `publish` is the caller's code and may itself have ended the work or released the task.
        // The resource is not recorded yet, so a release would not close it, and the catch below
        // has to.
        check();
        this.recordReadBack(caller, taskId, readBack);
        return value;
      } catch (error) {
        // Throws an error of its own when the closing fails too; the next line runs only after a
        // successful closing.
        this.#closeAfter(error, readBack);
        throw error;
      }
    } finally {
      opening.pending.delete(open);
      // After the token is deleted, since a record with pending tokens is kept.
      this.#forgetOpening(namespace, opening);
    }
  }

  /**
   * Hands the read-back to the next release of the task. It does not look whether a release is
   * under way; `openAsync` checks that directly before the call. The same object recorded twice is
   * held once.
   */
  recordReadBack(caller: ContentCaller, taskId: string, readBack: ReadBack): void {
    const namespace = namespaceOf(caller, taskId);
    const held = this.#readBacks.get(namespace) ?? new Set();
    this.#readBacks.set(namespace, held.add(readBack));
  }

  /** Drops one reference to a blob, or with null all content of the task. */
  async release(
    caller: ContentCaller,
    taskId: string,
    blobId: string | null,
    assertCurrent: ContentCurrency,
  ): Promise<void> {
    checkContent(assertCurrent);
    if (!isAgentTaskId(taskId) || !(blobId === null || isTaskContentBlobId(blobId))) throw invalid();
    const namespace = namespaceOf(caller, taskId);
    const notice = this.mutationNotice(caller.owner, assertCurrent);
    // Only the release of the whole task closes read-backs and retires openings. Dropping one
    // reference goes straight to the store.
    if (blobId === null) await this.#releaseTask(namespace, notice);
    else await this.#ports.store.release(namespace, blobId, notice);
  }

  /** The window's resources are gone already. */
  forgetWindow(windowOwnerId: string): void {
    for (const [namespace, held] of this.#readBacks) {
      // Deletes without calling `closeReadBack`. A Set and a Map may lose the current entry while
      // they are iterated.
      for (const readBack of held) if (readBack.windowOwnerId === windowOwnerId) held.delete(readBack);
      if (held.size === 0) this.#readBacks.delete(namespace);
    }
  }

  /** At the start: removes what a crash left, and what no ledger names any more. */
  async recover(
    ledgers: readonly StoredContentReferences[],
    current: ContentCurrency,
  ): Promise<{ readonly removed: number; readonly dropped: number; readonly recounted: number }> {
    const { store } = this.#ports;
    const { removed } = await store.recover(current);
    // The rows are counted completely before the store compares them with its index. A null from
    // an unreadable ledger is passed on, and the store then drops nothing.
    const counts = await store.retainReachable(await reachableContent(ledgers, current), current);
    return Object.freeze({ removed, ...counts });
  }

  async #stageSource(
    caller: ContentCaller,
    { taskId, mediaType, expectedDigest, source }: ContentStageRequest,
    assertCurrent: ContentCurrency,
  ): Promise<BlobFacts> {
    const { store } = this.#ports;
    const namespace = namespaceOf(caller, taskId);
    const notice = this.mutationNotice(caller.owner, assertCurrent);
    if (source.kind === 'snapshot') {
      const { path, bytes, digest, name } = source;
      // Compares two stated digests; the file is not read here. Its stated size and digest go on
      // to the store together with the path.
      if (digest !== expectedDigest) throw stale();
      const facts = { mediaType, displayName: contentDisplayName(name) };
      return await store.stageFile(namespace, path, { bytes, digest }, facts, notice);
    }
    // Half a surrogate pair has no UTF-8 form, and `TextEncoder` would silently put a replacement
    // character in its place. Such a text is refused, so the stored bytes are the text that was
    // given.
    if (!isTaskContentText(source.text) || !TEXT_MEDIA_TYPE.test(mediaType)) throw invalid();
    const bytes = new TextEncoder().encode(source.text);
    // Hashes under the plain currency check and not the notice, so a text with the wrong digest is
    // refused before the owner is told of any change.
    if ((await contentDigest(bytes, 'sha256', assertCurrent)) !== expectedDigest) throw stale();
    return await store.stageTransferred(namespace, bytes, { mediaType, displayName: null }, notice);
  }

  #rowNamespace(caller: ContentCaller, taskId: string, { blobId, digest }: RowReference): string {
    // Runs before the ids reach the store, where the blob id also serves to build a path.
    if (!isAgentTaskId(taskId) || !isTaskContentBlobId(blobId) || !isTaskContentDigest(digest)) throw invalid();
    return namespaceOf(caller, taskId);
  }

  #resolved(namespace: string, { blobId, bytes, digest, displayName }: BlobFacts): ResolvedBlob {
    const path = this.#ports.store.blobPath(namespace, blobId);
    // Content staged from text has no display name and is shown as "attachment".
    return Object.freeze({ path, bytes, digest, name: displayName ?? 'attachment' });
  }

  /**
   * Creates the record if there is none. Whoever takes it for use has to end with
   * `#forgetOpening`, or it stays in the map.
   */
  #openingOf(namespace: string): Opening {
    const known = this.#openings.get(namespace);
    if (known) return known;
    const opening: Opening = { retiring: 0, pending: new Set() };
    this.#openings.set(namespace, opening);
    return opening;
  }

  #forgetOpening(namespace: string, opening: Opening): void {
    const isUsed = opening.retiring > 0 || opening.pending.size > 0;
    // Compares identity, so a record made later for the same namespace is not removed by the user
    // of an older one.
    if (!isUsed && this.#openings.get(namespace) === opening) this.#openings.delete(namespace);
  }

  /**
   * Returns normally when the closing succeeds and leaves it to the caller to throw `error`. When
   * it fails, both errors are thrown together.
   */
  #closeAfter(error: unknown, readBack: ReadBack): void {
    try {
      this.#ports.closeReadBack(readBack);
    } catch (closing) {
      throw new AggregateError([error, closing], 'Task content read-back cleanup failed');
    }
  }

  async #releaseTask(namespace: string, notice: MutationNotice): Promise<void> {
    const opening = this.#openingOf(namespace);
    // Runs before anything waits: from here on new openings are refused, and the next line marks
    // those already running.
    opening.retiring += 1;
    for (const open of opening.pending) open.retired = true;
    const failures: unknown[] = [];
    const held = this.#readBacks.get(namespace);
    for (const readBack of held ?? []) {
      try {
        this.#ports.closeReadBack(readBack);
        // Only after a successful closing. A read-back that could not be closed stays held, so a
        // later release tries it again.
        held?.delete(readBack);
      } catch (error) {
        failures.push(error);
      }
    }
    // Noted before the deletion can add its own failure to the list.
    const areClosed = failures.length === 0;
    if (held?.size === 0) this.#readBacks.delete(namespace);
    try {
      // Tried even when a read-back could not be closed.
      await this.#ports.store.deleteTask(namespace, notice);
    } catch (error) {
      failures.push(error);
    } finally {
      // Also after a failed deletion, since the count would otherwise refuse every later opening
      // of the task.
      opening.retiring -= 1;
      this.#forgetOpening(namespace, opening);
    }
    // A failed deletion alone is thrown as it is. One failed closing gives an aggregate of one
    // error, and together with a failed deletion an aggregate of two.
    if (areClosed && failures.length === 1) throw failures[0];
    if (failures.length > 0) throw new AggregateError(failures, 'Task content release cleanup failed');
  }
}

function namespaceOf({ owner, project }: ContentCaller, taskId: string): string {
  return taskContentNamespace(owner, taskId, project);
}

/**
 * Counts rows, not distinct blobs: two rows of a task that name the same blob give it a count of
 * 2. With no ledgers the map is empty, which says that nothing is named, whereas null says that it
 * is not known.
 */
async function reachableContent(
  ledgers: readonly StoredContentReferences[],
  current: ContentCurrency,
): Promise<ReachableContent> {
  const reachable = new Map<string, Map<string, number>>();
  let seen = 0;
  for (const { owner, project, references } of ledgers) {
    checkContent(current);
    // Its content could not be told from garbage.
    if (references === null) return null;
    for (const { taskId, blobId } of references) {
      // `seen` runs on across ledgers, so many short ones lead to pauses as well as a single long
      // one.
      if (++seen % ENTRIES_BETWEEN_PAUSES === 0) await pause();
      // Derived as in `namespaceOf`, so the keys match those under which content was staged.
      const namespace = taskContentNamespace(owner, taskId, project);
      const counts = reachable.get(namespace) ?? new Map<string, number>();
      // `set` returns the map itself, so this line stores a new map or puts the known one back.
      reachable.set(namespace, counts.set(blobId, (counts.get(blobId) ?? 0) + 1));
    }
  }
  return reachable;
}
