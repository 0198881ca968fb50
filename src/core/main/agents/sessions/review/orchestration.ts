/** Joins the turns of running sessions to the review of what they change. */
import { randomUUID } from 'node:crypto';
import type { AgentChangeSet } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import type { AgentReviewGroup, ReviewFileImage } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import type { AgentWorkstream } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';
import { capturedImage } from '../../containment/snapshot/captured-image.ts';
import type { ContentCurrency } from '../../content/currency.ts';
import { acceptedCommitImage, acceptedCommitNeedsDocument } from '../../ledger/bridge/commit-images.ts';
import type { AttemptIdentity, LedgerOwner } from '../../ledger/bridge/contract.ts';
import type { AgentWorkspaceLeases } from '../../workspace/contract.ts';
import { AGENT_WORKSPACE_LEASE_LIMITS } from '../../workspace/limits.ts';
import type { SessionTurns } from '../host/contract.ts';
import { type LeaseBinding, SessionWorkstreams, type WorkstreamPorts } from '../workstreams/workstreams.ts';
import { hydrateSnapshot } from './baseline.ts';
import { type CheckpointPorts, SessionCheckpoints } from './checkpoints.ts';
import {
  lastingRefusal,
  reviewError,
  type ReviewLedger,
  type TurnIdentity,
  turnIdentityOf,
  turnKey,
  type TurnWorkspace,
} from './contract.ts';
import { effectiveReviewAfter, proposedImage } from './effective-image.ts';
import { strictText } from './hunks.ts';
import { type ReviewPage, reviewPage } from './review-page.ts';
import { SessionReviewQueue } from './review-queue.ts';
import { SessionTurnChanges, type TurnChangesPorts } from './turn-changes.ts';
import type { TurnChangeDocument } from './turn-document.ts';

/** Who asks for a review. */
export interface ReviewScope extends LedgerOwner {
  readonly signal?: AbortSignal;
  /**
   * Called many times within one read, before and after waits, and has to throw to stop it:
   * nothing looks at a return value.
   */
  assertCurrent(): void;
}

export interface OrchestrationParts {
  readonly turns: SessionTurnChanges;
  readonly checkpoints: SessionCheckpoints;
  readonly reviews: SessionReviewQueue;
  readonly workstreams: SessionWorkstreams;
  readonly reviewLedger: ReviewLedger;
  readonly workstreamLedger: WorkstreamPorts['ledger'];
  /** Throws once a session, a turn or its caller is another one. */
  readonly current: (identity: AttemptIdentity) => void;
  /** The tool's id of the session, once it has one. */
  readonly sessionId: (binding: AttemptIdentity) => Promise<string | null>;
}

/**
 * Leaves out the session's and the turn's own ids. Both can change while a turn is open, and the
 * key has to stay the same from preparing a turn to its end.
 */
function sessionKeyOf({ ownerId, projectKey, taskId, attemptId, generation }: AttemptIdentity): string {
  return JSON.stringify([ownerId, projectKey, taskId, attemptId, generation]);
}

/**
 * Takes a session's turn through prepare, start and finish, or cancel, and answers reads of
 * reviews. Preparing comes before the tool has named the turn, so a turn is opened under a made-up
 * id and bound to the real one in start. Most waits are followed by a currency check, since the
 * session or the caller may have changed meanwhile; keep such a check when adding another wait.
 */
export class SessionOrchestrationService implements SessionTurns {
  readonly turns: SessionTurnChanges;
  readonly checkpoints: SessionCheckpoints;
  readonly reviews: SessionReviewQueue;
  readonly workstreams: SessionWorkstreams;
  readonly #parts: OrchestrationParts;
  /**
   * The one open turn of each session attempt, by sessionKeyOf. An entry appears once prepare has
   * succeeded, is replaced by start, and goes with finish or cancel.
   */
  readonly #open = new Map<string, TurnIdentity>();

  constructor(parts: OrchestrationParts) {
    this.#parts = parts;
    this.turns = parts.turns;
    this.checkpoints = parts.checkpoints;
    this.reviews = parts.reviews;
    this.workstreams = parts.workstreams;
  }

  /** For each path the image that the review accepted, or null. What can't be read only makes fewer images known. */
  async commitImages(
    group: AgentReviewGroup,
    paths: readonly string[],
    current?: ContentCurrency,
  ): Promise<readonly (ReviewFileImage | null)[]> {
    current?.();
    const images = (document?: TurnChangeDocument) =>
      paths.map((path) => acceptedCommitImage(group, path, document && (() => document)));
    // A first pass without the turn's document, which has to be loaded. Its result is also the
    // answer if that loading fails.
    const known = images();
    // The document is loaded just when some path has no image yet and the group says that the
    // document could supply it. With two paths, one known and one null but not in need of the
    // document, the first pass is returned as it is.
    const isNeeded = paths.some((path, index) => !known[index] && acceptedCommitNeedsDocument(group, path));
    if (group.changes === null || !isNeeded) return known;
    try {
      return images(await this.turns.documentAsync(group, current));
    } catch (error) {
      // An AggregateError is passed on and never turned into the smaller answer.
      if (error instanceof AggregateError) throw error;
      // The loading may have failed because the caller or session is no longer current. Checking
      // again lets that throw, so that a stale request does not get an answer that looks complete.
      // Without a check from the caller, the group's own identity is checked.
      if (current) current();
      else this.#parts.current(group);
      return known;
    }
  }

  /**
   * Opens a turn before the agent works on it. A second call for the same session attempt is
   * refused while a turn is open.
   */
  async prepare(binding: AttemptIdentity): Promise<void> {
    const { current, sessionId } = this.#parts;
    current(binding);
    const key = sessionKeyOf(binding);
    if (this.#open.has(key)) throw reviewError('agent_turn_already_started');
    const { ownerId, projectKey, taskId, attemptId, generation } = binding;
    const attempt = { ownerId, projectKey, taskId, attemptId, generation };
    // The session id may still be null here. The random part keeps two prepared turns of one
    // session apart until start puts in the real turn id.
    const identity = { ...attempt, sessionId: await sessionId(binding), turnId: `prepared-${randomUUID()}` };
    current(binding);
    await this.turns.prepare(identity);
    try {
      current(binding);
    } catch (error) {
      // The turn is prepared but not yet in the map of open turns, so cancel of this class would
      // not find it. It has to be undone here, under the same made-up identity.
      await this.turns.cancel(identity);
      throw error;
    }
    this.#open.set(key, identity);
  }

  /**
   * Gives the open turn its real ids. It can be called again for the same turn: finish does so to
   * pick up a session id that was still null at the first call.
   */
  async start(binding: AttemptIdentity, turnId: string): Promise<void> {
    const key = sessionKeyOf(binding);
    const prepared = this.#open.get(key);
    if (!prepared) throw reviewError('agent_turn_baseline_missing');
    const actual = { ...prepared, turnId, sessionId: await this.#parts.sessionId(binding) };
    this.#parts.current(binding);
    // Needs both the identity used so far and the new one. The map is changed after this, so if
    // the binding throws, the turn stays findable under its old identity.
    this.turns.bindPrepared(prepared, actual);
    this.#open.set(key, actual);
  }

  async finish(binding: AttemptIdentity, turnId: string): Promise<void> {
    const key = sessionKeyOf(binding);
    // A turn that was prepared but never started still has its made-up id, so finishing it under
    // the tool's id is refused as well.
    if (this.#open.get(key)?.turnId !== turnId) throw reviewError('agent_turn_stale');
    // Some tools tell the session's id only within its first turn.
    await this.start(binding, turnId);
    // The entry is read again because start has just replaced it, perhaps with a session id that
    // was missing before.
    await this.turns.finish(this.#open.get(key)!);
    this.#parts.current(binding);
    // Reached when finishing and the check both went through. If either throws, the entry stays,
    // and prepare refuses a new turn until cancel removes it.
    this.#open.delete(key);
  }

  async cancel(binding: AttemptIdentity): Promise<void> {
    const key = sessionKeyOf(binding);
    const identity = this.#open.get(key);
    if (!identity) return;
    // Removed before the wait, so a second cancel in the meantime finds nothing and returns.
    this.#open.delete(key);
    await this.turns.cancel(identity);
  }

  async reviewRead(
    scope: ReviewScope,
    identity: TurnIdentity,
    id: string,
    revision: number,
  ): Promise<{ readonly group: AgentReviewGroup; readonly changeSet: AgentChangeSet | null }> {
    const { group, document } = await this.#read(scope, identity, id, revision);
    return { group, changeSet: document?.changeSet ?? null };
  }

  /**
   * Builds a page from three texts of one file: before the turn, as the agent proposes it, and
   * after the person's decisions so far.
   */
  async reviewFile(
    scope: ReviewScope,
    identity: TurnIdentity,
    id: string,
    revision: number,
    filePath: string,
    cursor?: unknown,
  ): Promise<{ readonly group: AgentReviewGroup; readonly page: ReviewPage }> {
    const { group, document } = await this.#read(scope, identity, id, revision);
    const entry = document?.changeSet.entries.find(({ path }) => path === filePath);
    if (!document || !entry) throw reviewError('agent_review_file_missing');
    const current = this.#exactnessOf(scope, identity);
    const workspace = await this.turns.workspaceFor(turnIdentityOf(group));
    current();
    if (workspace.mode === 'native-direct') throw reviewError('agent_review_unavailable');
    const snapshot = await hydrateSnapshot(workspace.generationsRoot, document.baseline);
    // An absent file gives an empty text, whereas null means that there is a file but no text to
    // show: it is over the size limit or not strict UTF-8.
    const textOf = async (image: ReviewFileImage | null): Promise<string | null> => {
      if (image === null) return '';
      if (image.size > AGENT_WORKSPACE_LEASE_LIMITS.fileBytes) return null;
      const bytes = await capturedImage(snapshot, image.digest);
      current();
      return strictText(bytes);
    };
    const { image, bytes } = await effectiveReviewAfter(group, entry, snapshot, current);
    const before = await textOf(entry.before);
    const file = group.files.find(({ path }) => path === filePath);
    const proposed = await textOf(proposedImage(file, entry));
    const isFitting = bytes && bytes.length <= AGENT_WORKSPACE_LEASE_LIMITS.fileBytes;
    // Bytes come along when some but not all of the file was rejected; that mix stands in no
    // snapshot. With one of three hunks rejected, the text is decoded from those bytes, under the
    // same size limit as textOf. With none rejected, there are no bytes and the image is read from
    // the snapshot.
    const after = bytes ? (isFitting ? strictText(bytes) : null) : await textOf(image);
    const { digest } = document.changeSet;
    return { group, page: reviewPage(group, filePath, digest, { before, proposed, after }, cursor) };
  }

  async #read(scope: ReviewScope, identity: TurnIdentity, id: string, revision: number) {
    const current = this.#exactnessOf(scope, identity);
    current();
    const group = this.#parts.reviewLedger.read(identity, id);
    // A missing group fails here too, as its revision is undefined. A caller who asks for revision
    // 4 when the ledger holds 5 is refused and has to read again.
    if (group?.revision !== revision || turnKey(group) !== turnKey(identity)) throw reviewError('agent_review_stale');
    const document = group.changes ? await this.turns.documentAsync(group, current) : null;
    current();
    return { group, document };
  }

  /** Throws once the caller may no longer read what belongs to the turn's owner and project. */
  #exactnessOf(scope: ReviewScope, { ownerId, projectKey }: LedgerOwner): ContentCurrency {
    const check = (): void => {
      scope.assertCurrent();
      if (scope.ownerId !== ownerId || scope.projectKey !== projectKey) throw reviewError('agent_review_stale');
    };
    // The signal travels on the check itself, so code that takes a ContentCurrency gets both in
    // one value.
    return Object.assign(check, { signal: scope.signal });
  }
}

export interface OrchestrationPorts
  extends
    Pick<TurnChangesPorts, 'capacity' | 'content' | 'signal' | 'now'>,
    Pick<CheckpointPorts, 'history' | 'journalFile'>,
    Pick<OrchestrationParts, 'sessionId'> {
  readonly current: (identity: LedgerOwner) => void;
  /** The lease whose workspace a turn works in; a reason where none can be had. */
  readonly resolveTurnLease: (identity: TurnIdentity) => Promise<LeaseBinding | { readonly reasonCode: string }>;
  /** The agent in a terminal that writes into a workstream's copy, if one does. */
  readonly resolveNativeAttempt?: (stream: AgentWorkstream, binding: LeaseBinding) => Promise<AttemptIdentity | null>;
  readonly leases: AgentWorkspaceLeases;
  readonly checkpointTransaction?: CheckpointPorts['transaction'];
  readonly reviews: ReviewLedger;
  /**
   * The two left out are filled in by the factory below, which shares its leases and supplies its
   * own observer.
   */
  readonly workstreams: Omit<WorkstreamPorts, 'leases' | 'observeNative'>;
}

export function createSessionOrchestrationService(ports: OrchestrationPorts): SessionOrchestrationService {
  const { current, leases, reviews, resolveTurnLease, resolveNativeAttempt, sessionId } = ports;

  async function workspace(identity: TurnIdentity): Promise<TurnWorkspace> {
    current(identity);
    const binding = await resolveTurnLease(identity);
    current(identity);
    if ('reasonCode' in binding) return { mode: 'native-direct', reasonCode: binding.reasonCode };
    try {
      return await leases.sessionWorkspace(binding.owner, binding.leaseId, binding.directPolicy);
    } catch (error) {
      // A refusal that will last turns into a workspace without comparison, provided the lease has
      // a direct policy. For example, "workspace_change_limit" gives native-direct, while
      // "workspace_snapshot_capture_race" may pass next time and is thrown on.
      const reasonCode = binding.directPolicy ? lastingRefusal(error) : null;
      if (reasonCode === null) throw error;
      return { mode: 'native-direct', reasonCode };
    } finally {
      // Runs on each way out after the lease is resolved. If it throws, its error replaces the
      // returned workspace or the earlier error.
      current(identity);
    }
  }

  const turns = new SessionTurnChanges({
    ...ports,
    ledger: reviews,
    workspace,
    // Resolves the lease anew. Where there is none, the reason becomes an error, as there is no
    // lease to register the generation with.
    async registerBaseline(identity, { generationId }) {
      const binding = await resolveTurnLease(identity);
      current(identity);
      if ('reasonCode' in binding) throw reviewError(binding.reasonCode);
      await leases.registerSessionBaseline(binding.owner, binding.leaseId, generationId);
      current(identity);
    },
  });
  const { history, journalFile, checkpointTransaction: transaction } = ports;
  const checkpoints = new SessionCheckpoints({
    turns,
    ledger: reviews,
    history,
    workspace,
    current,
    journalFile,
    ...(transaction && { transaction }),
  });

  // Records what an agent in a terminal left in a workstream's copy. Does nothing when no such
  // agent is found or no resolver was given.
  async function observeNative(stream: AgentWorkstream, binding: LeaseBinding): Promise<void> {
    const attempt = await resolveNativeAttempt?.(stream, binding);
    current(stream);
    if (!attempt) return;
    const { owner, leaseId } = binding;
    const scanned = await leases.scan(owner, leaseId);
    current(stream);
    // A failed scan comes back as a value, so it is turned into an error here before the workspace
    // is asked for.
    if (!scanned.ok) throw reviewError(scanned.code);
    const found = await leases.sessionWorkspace(owner, leaseId);
    current(stream);
    // Such an agent's turns are not announced here, so every observation counts as a turn of its
    // own, with a fresh id and no session id.
    const identity = { ...attempt, sessionId: null, turnId: `observation-${randomUUID()}` };
    await turns.observeWorkspace(identity, found, stream.id);
    current(stream);
  }

  return new SessionOrchestrationService({
    turns,
    checkpoints,
    reviews: new SessionReviewQueue(reviews, checkpoints),
    workstreams: new SessionWorkstreams({ ...ports.workstreams, leases, observeNative }),
    reviewLedger: reviews,
    workstreamLedger: ports.workstreams.ledger,
    current,
    sessionId,
  });
}
