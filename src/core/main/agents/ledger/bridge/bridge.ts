/** The host's way into a plugin's task ledger: sessions, reviews, workstreams and measurements are kept there. */
import { randomUUID } from 'node:crypto';
import { MAX_COMMIT_ATTRIBUTIONS, TASK_LEDGER_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import type { TaskLedgerDocument, TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import type { AgentReviewGroup } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import { isFinalSessionState, type AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import type { AgentWorkstream } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';
import type { ExecutionMeasurement } from '#contracts/shared/ai-tasks/metrics.ts';
import type { AgentLedgerPublication, AgentLedgerRead } from '#contracts/shared/channels/agents/tasks.ts';
import { appendTaskMetricMeasurement } from '../../metrics/measurements.ts';
import { parseTaskLedger, serializeTaskLedger } from '../format.ts';
import { ownRecord } from '../sound-records.ts';
import type { AgentLedgerStore } from '../store.ts';
import { admitsAdoption } from './adoption.ts';
import { acceptedImages, attributionRows } from './commit-images.ts';
import { contentFor } from './content-rows.ts';
import { withRoomForReviews } from './review-room.ts';
import type {
  AttemptIdentity,
  CommitAttributionRow,
  CommitImageSource,
  CommitReview,
  ExpectedGroup,
  LedgerOwner,
  WorkstreamIdentity,
} from './contract.ts';

/** Answers the next document, the very same one to leave it, or nothing to refuse. */
export type LedgerMutation = (document: TaskLedgerDocument) => TaskLedgerDocument | undefined;

type Ledgers = Pick<AgentLedgerStore, 'readProject' | 'publishProject' | 'changeProject'>;

/**
 * One parsed ledger together with the text it came from, so that a later read can tell by
 * comparing text whether parsing again is needed.
 */
interface ReadLedger {
  readonly key: string;
  readonly text: string;
  readonly document: TaskLedgerDocument;
}

/**
 * The pair is encoded as JSON rather than joined by a separator, so that owner "a" with project
 * "b:c" and owner "a:b" with project "c" can't end up under one key.
 */
function keyOf({ ownerId, projectKey }: LedgerOwner): string {
  return JSON.stringify([ownerId, projectKey]);
}

/**
 * Both parts must match: an attempt with the same id but another generation is a different
 * attempt.
 */
function isAttempt({ attemptId, generation }: AttemptIdentity) {
  return (attempt: { readonly id: string; readonly generation: number }): boolean =>
    attempt.id === attemptId && attempt.generation === generation;
}

/**
 * Replaces the record with the same task id and keeps its place. A record whose task isn't in the
 * document is not added.
 */
function withRecord(document: TaskLedgerDocument, next: TaskLedgerRecord): TaskLedgerDocument {
  return { ...document, records: document.records.map((entry) => (entry.task.id === next.task.id ? next : entry)) };
}

/** What changed as data of its own, so that nothing stands in two places and nobody changes it later. */
function withOwnRecords({ records, ...next }: TaskLedgerDocument): TaskLedgerDocument {
  // The round trip through JSON also drops fields whose value is undefined. Records take their own
  // path through `ownRecord`.
  const envelope = JSON.parse(JSON.stringify(next)) as typeof next;
  return { ...envelope, records: records.map(ownRecord) };
}

/**
 * Reads go straight to the store and parse its text; changes go through `mutate`, which queues
 * them for each owner and project and publishes a whole new document. The groups `sessions`,
 * `reviews` and `workstreams` are thin views over the same two paths. A change carries the
 * revision its writer last saw, and it is refused with false when the stored revision differs,
 * while a missing ledger or a failed publication throws.
 */
export class AgentSessionLedgerBridge {
  readonly #ledgers: Ledgers;
  readonly #images: CommitImageSource;
  /**
   * The tail of the running mutations for each ledger key. An entry exists only while something is
   * queued or running for that key.
   */
  readonly #queues = new Map<string, Promise<unknown>>();
  /**
   * Only the ledger read last is remembered, so reading two projects in turn parses each time.
   */
  #last: ReadLedger | null = null;

  /** Without a source of images, commits are attributed to nobody. */
  constructor(ledgers: Ledgers, images: CommitImageSource = async (_group, paths) => paths.map(() => null)) {
    this.#ledgers = ledgers;
    this.#images = images;
  }

  /** Null when there is no ledger. A damaged one is an error. The same text answers the same frozen document. */
  readOptional(owner: LedgerOwner): TaskLedgerDocument | null {
    const { text } = this.#ledgers.readProject(owner.ownerId, owner.projectKey);
    if (text === null) {
      this.#last = null;
      return null;
    }
    const key = keyOf(owner);
    // The key is compared as well as the text, since two owners could hold ledgers with equal
    // text.
    if (this.#last?.key === key && this.#last.text === text) return this.#last.document;
    const { value: document } = parseTaskLedger(text);
    this.#last = { key, text, document };
    return document;
  }

  /**
   * For callers to whom a missing ledger is an error and not an empty state.
   */
  read(owner: LedgerOwner): TaskLedgerDocument {
    const document = this.readOptional(owner);
    if (!document) throw new Error('agent_session_task_missing');
    return document;
  }

  /** The entry of a session's task, proven to be of this attempt; with `allowPrevious` also of an earlier one. */
  entry(identity: AttemptIdentity, allowPrevious = false): TaskLedgerRecord {
    const entry = this.readOptional(identity)?.records.find(({ task }) => task.id === identity.taskId);
    const isOwn = entry?.task.ownerPlugin === identity.ownerId && entry.task.kind === 'structured-session';
    // The task must still stand at this generation and also list the attempt. With `allowPrevious`
    // neither is compared, so only task id, owner and kind remain as proof.
    const isCurrent = entry?.task.generation === identity.generation && entry.attempts.some(isAttempt(identity));
    if (!entry || !isOwn || !(allowPrevious || isCurrent)) throw new Error('agent_session_stale');
    return entry;
  }

  /**
   * Ends the sessions of programs that are gone: a crash leaves them as they were, and no later attempt could begin.
   * Answers how many there were.
   */
  async interruptAbandoned(owner: LedgerOwner, isAlive: (instanceId: string) => boolean): Promise<number> {
    // A session without an instance id counts as abandoned too, since no running program can be
    // asked about it. Sessions in a final state are left alone.
    const isAbandoned = ({ session }: TaskLedgerRecord): boolean =>
      session !== null &&
      !isFinalSessionState(session.state) &&
      (session.instanceId === undefined || !isAlive(session.instanceId));
    let interrupted = 0;
    const interrupt = (document: TaskLedgerDocument): TaskLedgerDocument => {
      // Assigned and not added up, because the mutation may run a second time over a newer
      // document; the count then belongs to the last run.
      interrupted = document.records.filter(isAbandoned).length;
      if (interrupted === 0) return document;
      const records = document.records.map((entry) =>
        isAbandoned(entry) ? { ...entry, session: entry.session && interruptedSession(entry.session) } : entry,
      );
      return { ...document, records };
    };
    // `mutate` throws for a missing ledger, so that case is sorted out first and answers 0.
    if (this.readOptional(owner) !== null) await this.mutate(owner, interrupt);
    return interrupted;
  }

  /** False when the mutation refused. */
  mutate(owner: LedgerOwner, mutation: LedgerMutation, assertCurrent?: () => void): Promise<boolean> {
    const key = keyOf(owner);
    const run = (): Promise<boolean> => this.#mutateNow(owner, mutation, assertCurrent);
    // `run` follows the previous mutation whether it succeeded or failed, so one failure doesn't
    // block those queued behind it. Mutations of different keys don't wait for each other.
    const mutated = (this.#queues.get(key) ?? Promise.resolve()).then(run, run);
    this.#queues.set(key, mutated);
    // Only the last in line may clear the entry. If B was queued while A ran, the map holds B's
    // promise when A ends; deleting it then would let a third mutation start beside B.
    const forget = (): void => {
      if (this.#queues.get(key) === mutated) this.#queues.delete(key);
    };
    // Both outcomes are handled here, so this side branch never becomes an unhandled rejection;
    // the caller still gets the failure through `mutated`.
    mutated.then(forget, forget);
    return mutated;
  }

  /** The session of a task, as it is kept. Every change replaces it whole, over the revision that its writer knew. */
  readonly sessions = Object.freeze({
    read: (identity: AttemptIdentity): AgentSessionRecord | null =>
      this.#ownEntry(this.readOptional(identity), identity)?.session ?? null,
    compareAndSwap: (
      identity: AttemptIdentity,
      expectedRevision: number | null,
      next: AgentSessionRecord,
      assertCurrent?: () => void,
    ): Promise<boolean> =>
      this.mutate(
        identity,
        (document) => {
          const entry = this.#ownEntry(document, identity);
          // A null expectation means that no session is stored yet. With a stored revision of 3, a
          // writer expecting null or 2 is refused. The new revision is taken from `next` as given,
          // not counted up here.
          if (!entry || (entry.session?.revision ?? null) !== expectedRevision) return undefined;
          // A late word of an attempt must not take the place of the session that came after it.
          const place = entry.attempts.findIndex(isAttempt(identity));
          // Attempts are compared by their place in the list. With attempts A and B and a stored
          // session of B, a write from A has place 0, below 1, and is refused even if it knows the
          // right revision.
          const isSuperseded = entry.session && place < entry.attempts.findIndex(isAttempt(entry.session));
          if (place < 0 || isSuperseded) return undefined;
          // The content row depends on session and reviews, so it is made anew in the same change
          // and can't lag behind them.
          return withRecord(document, { ...entry, session: next, content: contentFor(entry, next, entry.reviews) });
        },
        assertCurrent,
      ),
  });

  /** The reviewed turns of all tasks, in the ledger's order. */
  readonly reviews = Object.freeze({
    read: (identity: AttemptIdentity, id: string): AgentReviewGroup | null =>
      this.#ownEntry(this.readOptional(identity), identity)?.reviews.find((group) => group.id === id) ?? null,
    list: (ownerId: string, projectKey: string): readonly AgentReviewGroup[] =>
      (this.readOptional({ ownerId, projectKey })?.records ?? [])
        .filter(({ task }) => task.ownerPlugin === ownerId)
        .flatMap(({ reviews }) => reviews),
    compareAndSwap: (identity: AttemptIdentity, expectedRevision: number | null, group: AgentReviewGroup) =>
      this.reviewMutation(identity, [{ id: group.id, revision: expectedRevision }], [group]),
    compareAndSwapMany: (
      identity: AttemptIdentity,
      expected: readonly ExpectedGroup[],
      groups: readonly AgentReviewGroup[],
    ) => this.reviewMutation(identity, expected, groups),
  });

  readonly workstreams = Object.freeze({
    read: (identity: WorkstreamIdentity): AgentWorkstream | null =>
      this.readOptional(identity)?.workstreams.find(({ id }) => id === identity.id) ?? null,
    list: (ownerId: string, projectKey: string): readonly AgentWorkstream[] =>
      (this.readOptional({ ownerId, projectKey })?.workstreams ?? []).filter((each) => each.ownerId === ownerId),
    compareAndSwap: (identity: WorkstreamIdentity, expectedRevision: number | null, next: AgentWorkstream) =>
      this.mutate(identity, (document) => nextWorkstream(document, identity, expectedRevision, next)),
    captureCommit: (identity: WorkstreamIdentity, review: CommitReview) => this.captureCommit(identity, review),
    recordCommit: (identity: LedgerOwner, sha: string, rows: readonly CommitAttributionRow[]) =>
      this.recordCommit(identity, sha, rows),
  });

  /** What a structured session was seen to take. */
  async record(identity: AttemptIdentity, values: readonly ExecutionMeasurement[]): Promise<void> {
    // Only the attempt that holds the task's current session may add here, and a refusal becomes
    // an error. `recordNativeMetrics` instead accepts each attempt listed on the task and answers
    // false.
    const isRecorded = await this.#measure(identity, 'session-metric-', values, ({ task, session }) => {
      return task.generation === identity.generation && session?.attemptId === identity.attemptId;
    });
    if (!isRecorded) throw new Error('agent_session_metric_stale');
  }

  /** What an agent in a terminal took, by its tool's own files. */
  recordNativeMetrics(identity: AttemptIdentity, values: readonly ExecutionMeasurement[]): Promise<boolean> {
    return this.#measure(identity, 'native-metric-', values, ({ task, attempts }) => {
      return (
        task.kind === 'native-session' && task.ownerPlugin === identity.ownerId && attempts.some(isAttempt(identity))
      );
    });
  }

  /** Replaces and adds groups of one task, all of them or none. The oldest make room for new ones. */
  reviewMutation(
    identity: AttemptIdentity,
    expected: readonly ExpectedGroup[],
    next: readonly AgentReviewGroup[],
  ): Promise<boolean> {
    return this.mutate(identity, (document) => {
      const entry = this.#ownEntry(document, identity);
      if (!entry) return undefined;
      const revisions = new Map(expected.map(({ id, revision }) => [id, revision]));
      const changed = new Map(next.map((group) => [group.id, group]));
      // Both lists must name the same ids, each once. Two expectations for "a" shrink to one map
      // entry, 1 against 2, and the whole call is refused.
      const areSameGroups =
        revisions.size === expected.length &&
        changed.size === next.length &&
        next.length === expected.length &&
        next.every(({ id }) => revisions.has(id));
      const stored = new Map(entry.reviews.map((group) => [group.id, group]));
      // A null revision states that the group is new, so it fails if the id is already stored.
      const areCurrent = expected.every(({ id, revision }) => (stored.get(id)?.revision ?? null) === revision);
      // Each group is checked against its own attempt and not the caller's, so a group of an
      // earlier attempt of the same task may still be changed.
      const areOwn = next.every(
        (group) =>
          group.taskId === identity.taskId &&
          group.ownerId === identity.ownerId &&
          group.projectKey === identity.projectKey &&
          entry.attempts.some(isAttempt(group)),
      );
      if (!areSameGroups || !areCurrent || !areOwn) return undefined;
      const added = next.filter(({ id }) => !stored.has(id));
      // Replaced groups keep their place and new ones go to the end, which keeps the ledger's
      // order. With g1 and g2 stored, a change of g1 that adds g3 gives g1, g2, g3.
      const reviews = [...entry.reviews.map((group) => changed.get(group.id) ?? group), ...added];
      const changedEntry = { ...entry, reviews, content: contentFor(entry, entry.session, reviews) };
      const changedDocument = withRecord(document, changedEntry);
      return added.length === 0 ? changedDocument : withRoomForReviews(changedDocument, new Set(changed.keys()));
    });
  }

  /** Which reviewed turns of a workstream its commit will contain. `review` is what its lease has to deliver. */
  async captureCommit(identity: WorkstreamIdentity, review: CommitReview): Promise<CommitAttributionRow[]> {
    // An unknown workstream gives no rows and no error.
    const taskIds = this.workstreams.read(identity)?.taskIds;
    return taskIds ? this.captureReviewed(identity, review, taskIds) : [];
  }

  /** The same for the reviewed turns of a whole project, or for those of some tasks. */
  async captureReviewed(
    owner: LedgerOwner,
    review: CommitReview,
    taskIds?: readonly string[],
  ): Promise<CommitAttributionRow[]> {
    if (review.truncated) return [];
    const isWanted = ({ taskId }: AgentReviewGroup): boolean => taskIds?.includes(taskId) ?? true;
    const read = () => (this.readOptional(owner)?.records ?? []).flatMap((entry) => entry.reviews.filter(isWanted));
    const groups = read();
    // For a whole project, images that differ from the commit are dropped before claims are
    // counted. If turns 1 and 2 both changed a file and only turn 2's image is in the commit, turn
    // 2 gets it. With `taskIds` both images stay as claims, and the file is attributed to neither.
    const accepted = await acceptedImages(groups, this.#images, taskIds ? undefined : review);
    // Ids, revisions and their order make up the text. "g1 3,g2 1" turns into "g1 4,g2 1" when g1
    // is decided anew while images load, and the capture fails instead of using old decisions.
    const revisions = (rows: readonly AgentReviewGroup[]): string =>
      rows.map(({ id, revision }) => `${id} ${revision}`).join();
    // Sessions that stream change the ledger all the time; only the reviews must be the same.
    if (revisions(read()) !== revisions(groups)) throw new Error('agent_review_stale');
    return attributionRows(groups, accepted, review, new Date().toISOString());
  }

  async recordCommit(owner: LedgerOwner, sha: string, rows: readonly CommitAttributionRow[]): Promise<void> {
    if (rows.length === 0) return;
    const isRecorded = await this.mutate(owner, (document) => {
      // A copy, since rows are pushed onto it below and the document handed in must stay as it was
      // read.
      const attributions = [...(document.commitAttributions ?? [])];
      for (const row of rows) {
        // Recording the same commit again adds nothing, and a changeset repeated within `rows` is
        // taken once, because the list grows as the loop runs.
        if (attributions.some((each) => each.sha === sha && each.changesetId === row.changesetId)) continue;
        attributions.push({ ...row, sha });
      }
      const isNews = attributions.length > (document.commitAttributions?.length ?? 0);
      // Sorted by time, the end of the list holds the newest, so the oldest attributions fall away
      // once the limit is passed.
      const latest = attributions
        .toSorted((left, right) => (left.recordedAt < right.recordedAt ? -1 : 1))
        .slice(-MAX_COMMIT_ATTRIBUTIONS);
      return isNews ? { ...document, commitAttributions: latest } : document;
    });
    if (!isRecorded) throw new Error('agent_commit_attribution_stale');
  }

  /**
   * Reads, changes and publishes against the digest that was read. `mutation` can run twice, the
   * second time over a newer document, so it must work from its argument alone.
   */
  async #mutateNow(owner: LedgerOwner, mutation: LedgerMutation, assertCurrent?: () => void): Promise<boolean> {
    const { ownerId, projectKey } = owner;
    let isAdmitted = false;
    const changed = ({ text }: AgentLedgerRead): string | null => {
      if (text === null) throw new Error('agent_session_task_missing');
      const { value: document } = parseTaskLedger(text);
      const next = mutation(document);
      // Kept outside the closure because null stands for both a refusal and an unchanged document.
      // The first ends in false, the second in true, and neither is written.
      isAdmitted = next !== undefined;
      if (!next || next === document) return null;
      // The revision counts from the document just parsed and overrides what the mutation put
      // there: 7 becomes 8 for one publication, however much changed.
      return serializeTaskLedger(withOwnRecords({ ...next, ledgerRevision: document.ledgerRevision + 1 }));
    };
    const stored = this.#ledgers.readProject(ownerId, projectKey);
    const text = changed(stored);
    if (text === null) return isAdmitted;
    let published: AgentLedgerPublication | null = await this.#ledgers.publishProject(
      ownerId,
      projectKey,
      stored.digest,
      text,
      assertCurrent,
    );
    // Somebody was faster. Several tasks at once would be so again and again.
    if (!published.ok && published.code === 'ledger_concurrent_owner') {
      // `changed` is handed over so that it can be applied to the ledger as it stands now, which
      // also sets `isAdmitted` anew. Other failure codes are not retried and are thrown below.
      published = await this.#ledgers.changeProject(ownerId, projectKey, changed, assertCurrent);
    }
    if (published && !published.ok) throw new Error(published.code);
    return isAdmitted;
  }

  /**
   * Proves task and owner but not the attempt; callers that need the attempt check it themselves.
   */
  #ownEntry(document: TaskLedgerDocument | null, { taskId, ownerId }: AttemptIdentity): TaskLedgerRecord | undefined {
    return document?.records.find(({ task }) => task.id === taskId && task.ownerPlugin === ownerId);
  }

  #measure(
    identity: AttemptIdentity,
    eventPrefix: string,
    values: readonly ExecutionMeasurement[],
    accepts: (entry: TaskLedgerRecord) => boolean,
  ): Promise<boolean> {
    return this.mutate(identity, (document) => {
      const entry = document.records.find(({ task }) => task.id === identity.taskId);
      if (!entry || !accepts(entry)) return undefined;
      // Each value is added to the entry that the one before it produced. With no values the entry
      // comes back as it was, and the document is left unwritten.
      const measured = values.reduce(
        (current, value) =>
          appendTaskMetricMeasurement(current, value, {
            eventId: eventPrefix + randomUUID(),
            correlationId: identity.attemptId,
          }),
        entry,
      );
      return measured === entry ? document : withRecord(document, measured);
    });
  }
}

/** Nobody can answer its requests any more. */
function interruptedSession(session: AgentSessionRecord): AgentSessionRecord {
  // Rows already answered keep their status, and only pending ones are cancelled.
  const cancelled = <Row extends { readonly status: string }>(row: Row): Row =>
    row.status === 'pending' ? { ...row, status: 'cancelled' } : row;
  // The raised revision shuts out a writer that still holds the former one: after 4 becomes 5, a
  // swap expecting 4 is refused.
  return {
    ...session,
    state: 'interrupted',
    revision: session.revision + 1,
    permissions: session.permissions.map(cancelled),
    questions: session.questions.map(cancelled),
  };
}

/**
 * Answers the document with the workstream added or replaced, or undefined when revision, identity
 * or one of its tasks doesn't fit.
 */
function nextWorkstream(
  document: TaskLedgerDocument,
  identity: WorkstreamIdentity,
  expectedRevision: number | null,
  next: AgentWorkstream,
): TaskLedgerDocument | undefined {
  const stored = document.workstreams.find(({ id }) => id === identity.id);
  if ((stored?.revision ?? null) !== expectedRevision || next.id !== identity.id) return undefined;
  if (next.ownerId !== identity.ownerId || next.projectKey !== identity.projectKey) return undefined;
  // Every task must be in the ledger; one unknown id refuses the whole change.
  const areAdmitted = next.taskIds.every((taskId) => {
    const entry = document.records.find(({ task }) => task.id === taskId);
    if (!entry) return false;
    // A task of another owner may stay if the stored workstream already had it, but can join only
    // when the workstream is created. With foreign t1 stored, a change to t1 and foreign t2 is
    // refused because of t2.
    const isOwn = entry.task.ownerPlugin === identity.ownerId || stored?.taskIds.includes(taskId) === true;
    return isOwn || (!stored && admitsAdoption(entry, next));
  });
  if (!areAdmitted) return undefined;
  const others = document.workstreams.filter((each) => each !== stored);
  // A replaced workstream moves to the end of the list. Room is made only for a new one, since a
  // replacement doesn't lengthen the list.
  return { ...document, workstreams: [...(stored ? others : withRoom(others)), next] };
}

/** For one more: of those that have ended, the oldest goes. */
function withRoom(workstreams: readonly AgentWorkstream[]): readonly AgentWorkstream[] {
  if (workstreams.length < TASK_LEDGER_LIMITS.tasks) return workstreams;
  // Active workstreams are no candidates, however long ago they were updated.
  const [oldest] = workstreams
    .filter(({ state }) => state !== 'active')
    .toSorted((left, right) => (left.updatedAt < right.updatedAt ? -1 : 1));
  return workstreams.filter((each) => each !== oldest);
}
