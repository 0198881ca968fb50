/** Keeps what each turn of a session changes, as a group of files that the person reviews. */
import { randomUUID } from 'node:crypto';
import { AI_TASK_CONTENT_LIMITS } from '#contracts/shared/ai-tasks/content.ts';
import {
  type AgentChange,
  type AgentChangeSet,
  MAX_AGENT_CHANGES,
} from '#contracts/shared/ai-tasks/changes/change-set.ts';
import type { AgentReviewFile, AgentReviewGroup } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import type { AgentWorkspaceSharedCapacity } from '../../containment/capacity/shared-capacity.ts';
import { capturedChanges } from '../../containment/snapshot/captured-changes.ts';
import { capturedImage } from '../../containment/snapshot/captured-image.ts';
import { measureOrigin, snapshotCaptureFor } from '../../containment/snapshot/capture.ts';
import { sealChangeSet } from '../../containment/snapshot/changes.ts';
import type { WorkspaceSnapshot } from '../../containment/snapshot/contract.ts';
import { discardGeneration } from '../../containment/snapshot/generations.ts';
import { checkContent, type ContentCurrency } from '../../content/currency.ts';
import { SMALL_CONTENT_BYTES } from '../../content/limits.ts';
import { taskContentNamespace } from '../../content/namespace.ts';
import { runTaskContentProgram } from '../../content/programs/run.ts';
import type { AgentTaskContentStore } from '../../content/store.ts';
import { reviewChars } from '../../ledger/bridge/review-room.ts';
import { LEDGER_REVIEW_LIMITS } from '../../ledger/limits.ts';
import { agentSessionFailureCode } from '../host/failure-code.ts';
import { describeSnapshot, type SnapshotBaseline, type SnapshotImages } from './baseline.ts';
import {
  type ComparedWorkspace,
  lastingRefusal,
  reviewError,
  type ReviewLedger,
  type TurnIdentity,
  turnIdentityOf,
  turnKey,
  type TurnWorkspace,
} from './contract.ts';
import { wholeFileHunk } from './hunks.ts';
import { REVIEW_LIMITS } from './limits.ts';
import { captureSnapshotRevision } from './snapshot-revision.ts';
import { readTurnDocument, TURN_CHANGES_FORMAT, type TurnChangeDocument, withoutRenames } from './turn-document.ts';
import { ignoredPaths, isMadeByTurn, presentCapture } from './workspace-state.ts';

/**
 * `current` is the guard the methods lean on: it is called again after waits, so that a turn which
 * was replaced in the meantime stops with an error instead of storing or publishing something.
 */
export interface TurnChangesPorts {
  readonly capacity: Pick<AgentWorkspaceSharedCapacity, 'reserveSnapshot'>;
  readonly content: Pick<AgentTaskContentStore, 'describe' | 'read' | 'readManyAsync' | 'stageTransferred' | 'release'>;
  readonly ledger: ReviewLedger;
  readonly workspace: (identity: TurnIdentity) => Promise<TurnWorkspace>;
  /** Throws once the turn's session, attempt or caller is another one. */
  readonly current: (identity: TurnIdentity) => void;
  readonly signal?: (identity: TurnIdentity) => AbortSignal | undefined;
  /** Answers an ISO time. */
  readonly now?: () => string;
  readonly namespace?: (identity: TurnIdentity) => string;
  /** Has the workspace's lease keep the baseline. */
  readonly registerBaseline: (identity: TurnIdentity, baseline: SnapshotBaseline) => Promise<void>;
}

/**
 * What an open turn is compared with when it finishes. If `workspace.snapshot` is set, the images
 * belong to the workspace and outlive the turn; otherwise they are a copy made for this turn,
 * which `cancel` has to discard.
 */
interface PendingTurn {
  readonly workspace: ComparedWorkspace;
  readonly snapshot: WorkspaceSnapshot;
  /** What Git ignored when the turn began: the snapshot doesn't know it. */
  readonly ignored: ReadonlySet<string>;
}

type Attribution = NonNullable<AgentReviewGroup['attribution']>;

const NOT_ATTRIBUTED = 'native_direct_change_attribution_unavailable';
/** The turn has changed a file whose name not every system can have. */
const UNNAMED = 'workspace_path_invalid';
const CLEANUP_UNCERTAIN = 'workspace_cleanup_uncertain';
/** So many changes make a document that is written in no time. */
const SMALL_CHANGE_SET = 200;

/**
 * A discard that fails and one that answers false end in the same error, so a caller can't go on
 * as if the copy were gone.
 */
async function discardSnapshot(generationsRoot: string, { receipt }: SnapshotImages): Promise<void> {
  if (!(await discardGeneration(generationsRoot, receipt).catch(() => false))) throw reviewError(CLEANUP_UNCERTAIN);
}

export class SessionTurnChanges {
  readonly #ports: TurnChangesPorts;
  /**
   * Keyed by `turnKey`. An entry is set once its baseline is registered, moved by `bindPrepared`,
   * altered by `rebase`, and removed when the turn is published or cancelled.
   */
  readonly #pending = new Map<string, PendingTurn>();
  /** Why the changes of a turn won't be known. */
  readonly #unsupported = new Map<string, string>();

  constructor(ports: TurnChangesPorts) {
    this.#ports = ports;
  }

  /**
   * The result is a function that throws once the turn is stale, with the abort signal as a
   * property. The signal is looked up once, here, while the check asks the port anew at each call.
   */
  currencyOf(identity: TurnIdentity): ContentCurrency {
    return Object.assign(() => this.#ports.current(identity), { signal: this.#ports.signal?.(identity) });
  }

  /**
   * Checked on both sides of the wait, because the turn can be replaced while its workspace is
   * being looked up.
   */
  async workspaceFor(identity: TurnIdentity): Promise<TurnWorkspace> {
    this.#ports.current(identity);
    const workspace = await this.#ports.workspace(identity);
    this.#ports.current(identity);
    return workspace;
  }

  /** Takes the baseline before the tool has named its turn. Nothing is published. */
  async prepare(identity: TurnIdentity): Promise<void> {
    // With false, a refusal is kept in `#unsupported` rather than published, and `finish`
    // publishes it under the turn's real name after `bindPrepared` has moved it.
    await this.begin(identity, false);
  }

  /** Answers the group that says why there won't be one, if it was to be published at once. */
  async begin(identity: TurnIdentity, publishUnavailable = true): Promise<AgentReviewGroup | null> {
    const current = this.currencyOf(identity);
    checkContent(current);
    const key = turnKey(identity);
    // A second baseline would take the place of the first, and with it the reference that `cancel`
    // needs to discard the first copy.
    if (this.#pending.has(key)) throw reviewError('agent_turn_already_started');
    // A refusal isn't an error: the turn may run, but its changes can't be shown. The reason is
    // either published now or kept for `finish`.
    const refuse = async (code: string): Promise<AgentReviewGroup | null> => {
      if (publishUnavailable) return await this.unavailable(identity, code);
      this.#unsupported.set(key, code);
      return null;
    };
    const workspace = await this.workspaceFor(identity);
    // Without a copy to compare with, the turn's work can't be told from other edits. A reason
    // that the workspace gives goes before the general one.
    if (workspace.mode === 'native-direct') return await refuse(workspace.reasonCode ?? NOT_ATTRIBUTED);
    const capture = await presentCapture(workspace, current.signal);
    // The workspace brings its own snapshot, so this path reserves no capacity and has nothing to
    // discard when it fails. It only captures the state at the start of this turn.
    if (workspace.snapshot) {
      let snapshot: WorkspaceSnapshot;
      try {
        snapshot = await captureSnapshotRevision(workspace.snapshot, capture, current);
      } catch (error) {
        // A stale turn throws here, before the failure is read as a refusal, so no reason is
        // published or kept for it. After that, only failures for which `lastingRefusal` has a
        // code become refusals; the others are thrown on.
        current();
        const code = lastingRefusal(error);
        if (code === null) throw error;
        return await refuse(code);
      }
      current();
      // Read now because the turn itself may change the ignore rules, and `finish` must know what
      // was hidden before it.
      const ignored = await ignoredPaths(capture);
      // Registered before the turn is opened: if the lease doesn't take the baseline, no pending
      // entry is left behind that relies on it.
      await this.#ports.registerBaseline(identity, describeSnapshot(snapshot));
      current();
      this.#pending.set(key, { workspace, snapshot, ignored });
      return null;
    }
    const { generationsRoot, originIdentity } = workspace;
    // The answer is either a reservation with `release` and `limits`, or a refusal with a code. It
    // comes before the copy, which is made within those limits.
    const reservation = await this.#ports.capacity.reserveSnapshot(originIdentity, capture, generationsRoot);
    if (!('release' in reservation)) return await refuse(reservation.code);
    try {
      current();
      const { limits } = reservation;
      const admission = { ...capture, limits, storeRoot: generationsRoot, attemptId: identity.attemptId };
      // `hasLinks` is written after the spread on purpose: `presentCapture` sets it to true, and
      // the copy needs false.
      const copy = await snapshotCaptureFor({ ...admission, hasLinks: false, now: () => this.#now() });
      // From here on a copy exists that no pending entry leads to yet, so each later failure has
      // to discard it. If the discard fails as well, its error replaces the first one.
      try {
        const snapshot = await captureSnapshotRevision(copy, capture, current);
        const ignored = await ignoredPaths(capture);
        await this.#ports.registerBaseline(identity, describeSnapshot(snapshot));
        current();
        this.#pending.set(key, { workspace, snapshot, ignored });
      } catch (error) {
        await discardSnapshot(generationsRoot, copy);
        throw error;
      }
      return null;
    } finally {
      // Given back after success too: the reservation spans the making of the copy, not the turn.
      reservation.release();
    }
  }

  /** The tool has named the turn. */
  bindPrepared(prepared: TurnIdentity, actual: TurnIdentity): void {
    this.#ports.current(actual);
    // Blanks the session and the turn, the two parts that may differ before the tool has named
    // them. A prepared turn "p" without a session and an actual turn "t1" of session "s" give the
    // same key if the rest agrees.
    const attemptOf = (identity: TurnIdentity): string => turnKey({ ...identity, sessionId: null, turnId: '' });
    if (attemptOf(prepared) !== attemptOf(actual)) throw reviewError('agent_turn_stale');
    const [from, to] = [turnKey(prepared), turnKey(actual)];
    // Equal keys are allowed: the entry is then taken out and put back under the same name.
    // Another open turn under the new key would be overwritten, and its copy lost.
    if (from !== to && this.#pending.has(to)) throw reviewError('agent_turn_already_started');
    const pending = this.#pending.get(from);
    const reason = this.#unsupported.get(from);
    if (!pending && reason === undefined) throw reviewError('agent_turn_baseline_missing');
    // All checks come before the first removal, and nothing is awaited, so a refused binding
    // leaves the prepared turn as it was.
    this.#pending.delete(from);
    this.#unsupported.delete(from);
    if (pending) this.#pending.set(to, pending);
    if (reason !== undefined) this.#unsupported.set(to, reason);
  }

  /** What a workstream's copy holds beside its baseline. The same changes are published once. */
  async observeWorkspace(
    identity: TurnIdentity,
    workspace: TurnWorkspace,
    workstreamId: string,
  ): Promise<AgentReviewGroup | null> {
    const current = this.currencyOf(identity);
    checkContent(current);
    // Only an isolated copy with its own snapshot has a baseline that its whole content can be
    // held against.
    if (workspace.mode !== 'isolated' || !workspace.snapshot) throw reviewError(NOT_ATTRIBUTED);
    const { snapshot } = workspace;
    const { repositoryState, repositoryStateDigest } = await measureOrigin(
      await presentCapture(workspace, current.signal),
    );
    current();
    // With another head, what was committed since the baseline would be mixed with what the
    // workstream did.
    if (repositoryState.head !== snapshot.baselineCommit) throw reviewError('workspace_input_stale');
    // A copy begins without the files that Git ignores, and without those whose names not every system can have.
    const manifest = { ...snapshot.manifest, repositoryState, repositoryStateDigest, unnamed: '' };
    const key = turnKey(identity);
    // Opens a turn for the length of this call so that `finish` can do the work. Nothing counts as
    // ignored before, so each created file is taken as the workstream's.
    this.#pending.set(key, { workspace, snapshot: { ...snapshot, manifest }, ignored: new Set() });
    try {
      return await this.finish(identity, { kind: 'workstream', workstreamId });
    } finally {
      // `finish` throws for an observation without closing the turn, so the entry is removed here;
      // otherwise it would stay and block a `begin` with the same key. The snapshot is the
      // workspace's and isn't discarded.
      this.#pending.delete(key);
    }
  }

  /**
   * Publishes the changes of a turn; null when there are none. If they can't be told, a group says why, so that the
   * session can go on. An observation fails instead.
   */
  async finish(identity: TurnIdentity, attribution?: Attribution): Promise<AgentReviewGroup | null> {
    const key = turnKey(identity);
    this.#ports.current(identity);
    const reason = this.#unsupported.get(key);
    if (reason !== undefined) {
      // Published before the reason is forgotten, so that `finish` can be called again if the
      // ledger refuses the group.
      const group = await this.unavailable(identity, reason);
      this.#unsupported.delete(key);
      return group;
    }
    const pending = this.#pending.get(key);
    if (!pending) throw reviewError('agent_turn_baseline_missing');
    try {
      const group = await this.#publish(identity, pending, attribution);
      // A published group names this baseline, so only the entry goes and the images stay. Without
      // changes nothing refers to them, and `cancel` discards a copy that was made for the turn.
      if (group) this.#pending.delete(key);
      else await this.cancel(identity);
      return group;
    } catch (error) {
      // If the turn was replaced, that error is thrown and no group is written in its name. The
      // turn is cancelled only after the group that explains the failure has been stored.
      this.#ports.current(identity);
      if (attribution) throw error;
      const group = await this.unavailable(identity, agentSessionFailureCode(error, 'agent_turn_finish_failed'));
      await this.cancel(identity);
      return group;
    }
  }

  /**
   * Used for a refusal at the start as well as for a failure at the end. The group has no changes,
   * baseline or files, so `documentAsync` and `document` refuse it.
   */
  async unavailable(identity: TurnIdentity, reasonCode: string): Promise<AgentReviewGroup> {
    return await this.#insert(identity, {
      ...this.#groupOf(identity),
      status: 'unavailable',
      changes: null,
      baseline: null,
      files: [],
      reasonCode,
    });
  }

  /** The changes behind a group, proven to be its own and of its present revision. */
  async documentAsync(
    group: AgentReviewGroup,
    current: ContentCurrency = this.currencyOf(turnIdentityOf(group)),
  ): Promise<TurnChangeDocument> {
    const { id, revision, changes } = group;
    const key = turnKey(group);
    checkContent(current);
    if (!changes) throw reviewError('agent_review_unavailable');
    const { blobId, digest, bytes } = changes;
    const [blob] = await this.#ports.content.readManyAsync(this.#namespace(group), [{ blobId, digest }], current);
    // A blob that wasn't answered fails here as well, since its length is then undefined and
    // differs from `bytes`.
    if (blob?.length !== bytes) throw reviewError('agent_review_integrity');
    const program = { kind: 'turn-read', chunks: [blob] } as const;
    const document = await runTaskContentProgram(program, current, bytes <= SMALL_CONTENT_BYTES);
    // The right length isn't enough: the document also names its turn, and one that was written
    // for another turn is refused.
    if (turnKey(document.identity) !== key) throw reviewError('agent_review_integrity');
    // Asked after the reads, because the group may have been revised or removed meanwhile. A
    // missing group has no revision and so counts as stale.
    const now = this.#ports.ledger.read(group, id);
    checkContent(current);
    const isSame =
      now?.revision === revision &&
      turnKey(now) === key &&
      now.changes?.digest === digest &&
      now.changes.blobId === blobId;
    if (!isSame) throw reviewError('agent_review_stale');
    return document;
  }

  /** Holds the host while it reads, and doesn't ask the ledger again; prefer `documentAsync`. */
  document(group: AgentReviewGroup): TurnChangeDocument {
    const { changes } = group;
    if (!changes) throw reviewError('agent_review_unavailable');
    const namespace = this.#namespace(group);
    // `read` is given only the blob's id; the digest is passed to `describe` alone, so this call
    // has to stay although its answer isn't used.
    this.#ports.content.describe(namespace, changes.blobId, changes.digest);
    const blob = this.#ports.content.read(namespace, changes.blobId);
    if (blob.length !== changes.bytes) throw reviewError('agent_review_integrity');
    const document = readTurnDocument({ chunks: [blob] });
    if (turnKey(document.identity) !== turnKey(group)) throw reviewError('agent_review_integrity');
    return document;
  }

  /** Forgets a turn. Nothing happens to one that is not open. */
  async cancel(identity: TurnIdentity): Promise<void> {
    const key = turnKey(identity);
    this.#unsupported.delete(key);
    const pending = this.#pending.get(key);
    if (!pending) return;
    const { workspace, snapshot } = pending;
    // Discarded before the entry is removed: if that fails, the turn stays known and `cancel` can
    // be tried again.
    if (!workspace.snapshot) await discardSnapshot(workspace.generationsRoot, snapshot);
    this.#pending.delete(key);
  }

  /** The person has put files back while a turn goes on: that is not the turn's work. */
  rebase(images: SnapshotImages, entries: readonly AgentChange[]): void {
    // Null stands for a path that is gone now. With a.txt put back and b.txt removed, the old
    // entries of both leave the manifest and only a.txt is added again, so neither shows up as a
    // change of the turn.
    const changed = new Map(entries.map(({ path, after }) => [path, after && { path, ...after }]));
    for (const [key, pending] of this.#pending) {
      const { snapshot } = pending;
      // Only turns whose snapshot has the same layout as the given images are concerned; others
      // have a baseline of their own.
      if (snapshot.layout.id !== images.layout.id) continue;
      const kept = snapshot.manifest.entries.filter(({ path }) => !changed.has(path));
      const restored = [...changed.values()].filter((entry) => entry !== null);
      const manifest = { ...snapshot.manifest, entries: [...kept, ...restored] };
      // The entry is replaced, not altered, since a snapshot may be the workspace's own object.
      // Setting a key that exists doesn't disturb the loop over the map.
      this.#pending.set(key, { ...pending, snapshot: { ...snapshot, manifest } });
    }
  }

  async #publish(
    identity: TurnIdentity,
    { workspace, snapshot, ignored }: PendingTurn,
    attribution: Attribution | undefined,
  ): Promise<AgentReviewGroup | null> {
    const current = this.currencyOf(identity);
    // Looked up again rather than kept from `begin`, because the head may have moved while the
    // turn ran.
    const capture = await presentCapture(workspace, current.signal);
    const { changeSet: captured, isWhole } = await capturedChanges(snapshot, capture, identity.attemptId);
    // The digest covers the entries as captured. They are split and filtered below, so the set is
    // sealed anew with its own digest.
    const { digest: _, ...facts } = captured;
    checkContent(current);
    const entries: AgentChange[] = [];
    // Renames are split first, because `isMadeByTurn` judges creations and deletions one by one.
    for (const entry of withoutRenames(facts.entries)) {
      if (await isMadeByTurn(entry, capture.originRoot, ignored)) entries.push(entry);
    }
    checkContent(current);
    // An empty list means "no changes" only if the capture is whole. Otherwise something was left
    // out, and null would hide it; with some entries left, the group is published with the reason
    // beside them.
    if (entries.length === 0 && !isWhole) throw reviewError(UNNAMED);
    if (entries.length === 0) return null;
    // Counted after the split, so a move counts as two changes.
    if (entries.length > MAX_AGENT_CHANGES) throw reviewError('workspace_change_limit');
    const changeSet = sealChangeSet({ ...facts, entries });
    const observed = attribution && (await this.#sameObservation(identity, changeSet, attribution, current));
    if (observed) return observed;
    const files = await this.#reviewedFiles(changeSet, snapshot, current);
    if (reviewChars({ files }) > LEDGER_REVIEW_LIMITS.chars) throw reviewError('workspace_change_limit');
    const baseline = describeSnapshot(snapshot);
    const document = { format: TURN_CHANGES_FORMAT, identity: turnIdentityOf(identity), baseline, changeSet } as const;
    const isSmall = entries.length <= SMALL_CHANGE_SET;
    const bytes = await runTaskContentProgram({ kind: 'turn-write', document }, current, isSmall);
    if (bytes.length > AI_TASK_CONTENT_LIMITS.blobBytes) throw reviewError('workspace_change_limit');
    const namespace = this.#namespace(identity);
    const type = { mediaType: 'application/json', displayName: null };
    // The content is stored before the group that points to it, so the ledger never names a blob
    // that isn't there yet.
    const staged = await this.#ports.content.stageTransferred(namespace, bytes, type, current);
    try {
      return await this.#insert(identity, {
        ...this.#groupOf(identity),
        status: 'pending',
        ...(!isWhole && { reasonCode: UNNAMED }),
        changes: { blobId: staged.blobId, digest: staged.digest, bytes: staged.bytes },
        baseline,
        files,
        ...(attribution && { attribution }),
      });
    } catch (error) {
      // Otherwise the next sweep takes it.
      await this.#ports.content.release(namespace, staged.blobId, () => undefined).catch(() => undefined);
      // A failed release is swallowed above so that the caller gets the reason why the group
      // wasn't stored.
      throw error;
    }
  }

  async #sameObservation(
    identity: TurnIdentity,
    { digest }: AgentChangeSet,
    { workstreamId }: Attribution,
    current: ContentCurrency,
  ): Promise<AgentReviewGroup | null> {
    const groups = this.#ports.ledger.list(identity.ownerId, identity.projectKey);
    // Only the last listed group of this workstream and attempt is compared. If A and then B were
    // published and the copy is back at A, it is published again, as it differs from B.
    const last = groups.findLast(
      (group) =>
        group.attribution?.workstreamId === workstreamId &&
        group.taskId === identity.taskId &&
        group.attemptId === identity.attemptId &&
        group.generation === identity.generation,
    );
    if (!last) return null;
    // A document that can't be read counts as different, so the changes are published anew. The
    // catch would also hide a stale turn, which is why `current` is checked right after.
    const document = await this.documentAsync(last, current).catch(() => null);
    checkContent(current);
    return document?.changeSet.digest === digest ? last : null;
  }

  async #reviewedFiles(
    { entries }: AgentChangeSet,
    snapshot: SnapshotImages,
    current: ContentCurrency,
  ): Promise<AgentReviewFile[]> {
    const files: AgentReviewFile[] = [];
    // Shared by all files in the order of the entries. With room for 10, a file with 12 hunks
    // becomes one whole-file hunk and uses none of it; a next one with 4 fits and leaves 6.
    let room = REVIEW_LIMITS.hunksPerTurn;
    for (const entry of entries) {
      const ids = (await this.#hunksOf(entry, snapshot, current)) ?? [];
      const isFitting = ids.length > 0 && ids.length <= room;
      if (isFitting) room -= ids.length;
      const hunks = isFitting ? ids : [wholeFileHunk(entry.path)];
      files.push({ path: entry.path, hunks: hunks.map((id) => ({ id, status: 'pending' })) });
    }
    return files;
  }

  async #hunksOf(
    { path, content, before, after, modeChanged }: AgentChange,
    snapshot: SnapshotImages,
    current: ContentCurrency,
  ): Promise<readonly string[] | null> {
    const size = Math.max(before?.size ?? 0, after?.size ?? 0);
    // Null makes the caller review the file as a whole: created, deleted, not text, with a changed
    // mode, or too large. The larger image decides, so a big file that was cut down to a few lines
    // is still too large.
    if (!before || !after || modeChanged || content !== 'text' || size > REVIEW_LIMITS.hunkFileBytes) return null;
    const [old, changed] = [await capturedImage(snapshot, before.digest), await capturedImage(snapshot, after.digest)];
    checkContent(current);
    const program = { kind: 'review-hunks', path, before: old, after: changed } as const;
    return await runTaskContentProgram(program, current, size <= SMALL_CONTENT_BYTES);
  }

  async #insert(identity: TurnIdentity, group: AgentReviewGroup): Promise<AgentReviewGroup> {
    this.#ports.current(identity);
    // Null as the expected value means that the group has to be new. If the ledger declines,
    // nothing was stored, and the caller gets an error instead of a group that doesn't exist.
    if (!(await this.#ports.ledger.compareAndSwap(identity, null, group))) throw reviewError('agent_review_stale');
    return group;
  }

  /**
   * Each call makes a new id at revision 1, so a second attempt to publish never reuses the group
   * of the first.
   */
  #groupOf(identity: TurnIdentity) {
    const id = `review-${randomUUID()}`;
    return { schemaVersion: 1, id, revision: 1, ...turnIdentityOf(identity), observedAt: this.#now() } as const;
  }

  /**
   * By default it is made of owner, task and project without the turn, so the turns of a task
   * share one namespace. Writing, reading and releasing must all use the same one.
   */
  #namespace(identity: TurnIdentity): string {
    const { ownerId, taskId, projectKey } = identity;
    return this.#ports.namespace?.(identity) ?? taskContentNamespace(ownerId, taskId, projectKey);
  }

  #now(): string {
    return this.#ports.now?.() ?? new Date().toISOString();
  }
}
