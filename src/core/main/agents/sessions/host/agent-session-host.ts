/** Owns every running session of this process. */
import type { TaskContentRow } from '#contracts/shared/ai-tasks/content.ts';
import type { AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import { AGENT_SESSION_EVENT_BYTES } from '#contracts/shared/ai-tasks/limits.ts';
import type { ExecutionMeasurement } from '#contracts/shared/ai-tasks/metrics.ts';
import type { AgentQuestionAnswer } from '#contracts/shared/ai-tasks/questions.ts';
import { agentSessionUtf8Bytes, type AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import type { AgentSessionSelection } from '#contracts/shared/ai-tasks/session-models.ts';
import { createResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import type { AgentSessionBinding } from '../contract.ts';
import { assertSessionSelection } from '../models/selection.ts';
import { AGENT_PERMISSION_ANSWERS, type AgentPermissionAnswer } from '../providers/contract.ts';
import { checkSessionAttachments, mergedAttachments } from './attachments.ts';
import type {
  AdmittedSession,
  LiveSession,
  PromptSending,
  SessionEventPorts,
  SessionHostPorts,
  SessionIdentity,
  SessionImageReference,
  SessionPatch,
  SessionPermissionPolicy,
  SessionPrompt,
} from './contract.ts';
import { cancelTurn, finishTurn, indexTurnMessages, isSessionText, processSessionEvent } from './event-processor.ts';
import { agentSessionFailureCode } from './failure-code.ts';
import {
  nextSessionRecord,
  sameSessionAttempt,
  sessionBlockedState,
  sessionImageBinding,
  sessionImageCurrent,
  sessionKey,
  sessionReady,
} from './live-session.ts';
import { FinalRecords } from './final-records.ts';
import { createPromptQueue } from './prompt-queue.ts';
import { askSessionQuestion, assertSessionQuestion } from './questions.ts';
import { markSessionRead } from './read-marks.ts';
import { answerSessionQuestion, createPermissionRequests, type RequestPorts } from './requests.ts';
import { keepsLastWords, retireDeletedSessions, retireLiveSession, retireSessions } from './retirement.ts';
import { firstSessionRecord } from './first-record.ts';
import { sessionTransportEvents } from './transport-events.ts';

const TURN_INTERRUPTED = 'agent_session_turn_interrupted';

/**
 * Sessions are kept by key, one at a time for each key. Work that changes a session goes through
 * its queue, and a new record is written to the ledger before the session takes it over. Since a
 * session can be retired during any wait, methods check with `current` again after they have
 * waited.
 */
export class AgentSessionHost {
  readonly live = new Map<string, LiveSession>();
  readonly writes = createResourceScope('main:agent-session-writes');
  readonly ports: SessionHostPorts;
  closed = false;
  /**
   * Read anew for each event, so a change applies from the next event on, also to sessions that
   * already run.
   */
  #policy: SessionPermissionPolicy | null = null;
  readonly #finalRecords: FinalRecords;

  constructor(ports: SessionHostPorts) {
    this.ports = ports;
    this.#finalRecords = new FinalRecords(ports);
  }

  get transcript(): SessionHostPorts['transcript'] {
    return this.ports.transcript;
  }

  now(): number {
    return this.ports.now?.() ?? Date.now();
  }

  setPermissionPolicy(policy: SessionPermissionPolicy | null): void {
    this.#policy = policy;
  }

  /** Answers the first record with which the session takes turns. A session that can't start has ended when it fails. */
  async start(admitted: AdmittedSession, signal: AbortSignal): Promise<AgentSessionRecord> {
    const { selection, resume, ...binding } = admitted;
    const key = sessionKey(binding);
    const previous = this.live.get(key);
    // The same attempt can't start twice while it runs. Another attempt under the key, or one that
    // is already stopping, is ended first, so two of them don't share the key.
    if (previous) {
      const isSame = sameSessionAttempt(previous.binding, binding) && previous.stopping === undefined;
      if (isSame) throw new Error('agent_session_already_started');
      await this.stopLive(previous, 'superseded');
    }
    // Checked after the wait above, during which the host may have closed, the caller given up or
    // another start taken the key. Nothing waits between here and the entry in `live`, so of two
    // starts at once the later one fails here.
    if (this.closed || signal.aborted || this.live.has(key)) throw new Error('agent_session_stale');
    const live = this.#createLive(binding, resume);
    this.live.set(key, live);
    this.#finalRecords.forget(binding);
    // Ending the session makes the start below fail. The rejection is swallowed because nobody
    // awaits an event listener.
    const abort = (): void => void this.stopLive(live, 'cancelled').catch(() => undefined);
    signal.addEventListener('abort', abort, { once: true });
    try {
      const stored = this.ports.ledger.read(binding);
      const first = firstSessionRecord(binding, selection, stored, {
        isResumed: resume,
        instanceId: this.ports.instanceId,
        startedAt: new Date(this.now()).toISOString(),
      });
      // The ledger must still hold the revision that was read, or no record at all where null was
      // read. Otherwise someone else has written in between, and this start gives way.
      if (!(await this.ports.ledger.compareAndSwap(binding, stored?.revision ?? null, first))) {
        throw new Error('agent_session_ledger_conflict');
      }
      // Set before the tool starts, because `publish` throws without a record and the tool may
      // send events while it is starting.
      live.record = first;
      this.ports.changed?.(first);
      await live.transport.start();
      // Goes through the queue, so that events which came during the start are handled first. If
      // they left the session blocked, that state is published instead of "awaiting-input".
      await this.enqueue(live, async () => {
        live.awaitingInput = true;
        await this.publish(live, { state: sessionBlockedState(live.record!) ?? 'awaiting-input' });
      });
      return live.record;
    } catch (error) {
      // The queued work above has settled by now, so `fail` can use the queue. It returns at once
      // if the session is already being stopped, for instance by the abort.
      await this.fail(live, agentSessionFailureCode(error));
      throw error;
    } finally {
      signal.removeEventListener('abort', abort);
    }
  }

  /**
   * The key alone isn't enough: a later attempt may hold it by now, and a caller with the earlier
   * identity must not reach that one.
   */
  exact(identity: SessionIdentity): LiveSession {
    const live = this.live.get(sessionKey(identity));
    if (!live || !sameSessionAttempt(live.binding, identity)) throw new Error('agent_session_stale');
    return live;
  }

  /**
   * Throws once the session is stopping, has lost its place in `live` or has a disposed scope, and
   * also when the port refuses the caller. Comparing the object itself tells it from a successor
   * under the same key.
   */
  current(live: LiveSession): void {
    const isLive = live.stopping === undefined && this.live.get(sessionKey(live.binding)) === live;
    if (!isLive || live.scope.disposed) throw new Error('agent_session_retired');
    this.ports.assertCaller?.(live.binding);
  }

  /** Runs work that changes the session, after all that was asked for before. */
  enqueue<Result>(live: LiveSession, work: () => Promise<Result>): Promise<Result> {
    // The caller gets the failure of its own work, but the tail swallows it: if the first of two
    // works fails, the second still runs. Work in the queue must not await another `enqueue` of
    // the same session, as it would wait for itself.
    const done = live.tail.then(work);
    const settled = (): void => undefined;
    live.tail = done.then(settled, settled);
    return done;
  }

  /**
   * `stopped` leaves out the check for a current session, so that one which is being retired can
   * still store its last record.
   */
  async publish(live: LiveSession, patch: SessionPatch, stopped = false): Promise<void> {
    if (!stopped) this.current(live);
    const { record, binding } = live;
    if (!record) throw new Error('agent_session_not_started');
    const next = nextSessionRecord(record, patch);
    if (!(await this.ports.ledger.compareAndSwap(binding, record.revision, next))) {
      throw new Error('agent_session_ledger_conflict');
    }
    // Taken over after the ledger has accepted it, so a failed write leaves the old record and its
    // revision in place.
    live.record = next;
    // The session may have been retired during the write. Its record is stored then, but listeners
    // aren't told, unless this was a final record.
    const isSeen = live.stopping === undefined && this.live.get(sessionKey(binding)) === live;
    if (stopped || isSeen) this.ports.changed?.(next);
  }

  /** Always from within the session's queue. */
  event(live: LiveSession, event: AgentSessionEvent, hostQuestion = false): Promise<void> {
    const ports = this.#eventPorts();
    return processSessionEvent(live, event, hostQuestion, isSessionText(event) ? this.#textPorts(ports) : ports);
  }

  /** One turn, within the queue. `known` is a prompt that an interrupt reaches already. */
  async dispatchInput(
    live: LiveSession,
    text: string,
    selection: AgentSessionSelection,
    attachments: readonly TaskContentRow[],
    known?: PromptSending,
  ): Promise<void> {
    if (!sessionReady(live)) throw new Error('agent_session_not_awaiting_input');
    const send = (sending: PromptSending): Promise<void> => this.#send(live, text, selection, attachments, sending);
    await (known ? send(known) : this.#whileSending(live, send));
  }

  /**
   * Keeps the prompt in `live.sending` for as long as the work lasts, where `interrupt` finds and
   * marks it. It is taken out again whether the work succeeds or fails.
   */
  async #whileSending(live: LiveSession, work: (sending: PromptSending) => Promise<void>): Promise<void> {
    const sending = { interrupted: false };
    live.sending.add(sending);
    try {
      await work(sending);
    } finally {
      live.sending.delete(sending);
    }
  }

  async #send(
    live: LiveSession,
    text: string,
    selection: AgentSessionSelection,
    attachments: readonly TaskContentRow[],
    sending: PromptSending,
  ): Promise<void> {
    const { binding } = live;
    // All checks come before the turn is prepared and the state changes, so a refused prompt
    // leaves nothing to undo.
    assertSessionSelection(binding, selection, live.record ?? null);
    await this.checkedAttachments(live, attachments, selection);
    const { onTurn } = this.ports;
    // Where nothing can be changed, there is nothing to review.
    if (onTurn && binding.workspace.kind !== 'read-only') {
      await onTurn.prepare(binding);
      // The id is null while the turn has none yet. If the session ends before it gets one,
      // `#endTurn` cancels the turn instead of finishing it.
      live.turn = { id: null };
    }
    // The ledger says "running" before the tool receives the text. If that can't be written, the
    // prepared turn is cancelled and the prompt isn't sent.
    try {
      this.current(live);
      await this.publish(live, {
        selection,
        state: 'running',
        attachments: mergedAttachments(live.record?.attachments ?? [], attachments),
        imageCapabilities: sessionImageBinding(live, selection).imageCapabilities,
      });
    } catch (error) {
      await cancelTurn(live, { host: this.ports });
      throw error;
    }
    live.awaitingInput = false;
    try {
      // The interrupt may have come during the checks or the writing above. The tool hasn't seen
      // the prompt yet, so it is dropped, and the catch brings the session back to
      // "awaiting-input".
      if (sending.interrupted) throw new Error(TURN_INTERRUPTED);
      await live.transport.input(text, selection, attachments);
    } catch (error) {
      // The end of the session decides what becomes of the turn.
      if (live.stopping !== undefined || live.scope.signal.aborted) throw error;
      // The session lives on, so the steps from above are taken back: it can receive input, the
      // turn is cancelled and the record says so. The caller still gets the error.
      live.awaitingInput = true;
      await cancelTurn(live, { host: this.ports });
      await this.publish(live, { state: 'awaiting-input' });
      throw error;
    }
    this.current(live);
    // The tool may have been asked to stop before it had the turn.
    if (sending.interrupted) {
      // A failure is just reported, because the prompt itself has already been handed over.
      await live.transport.interrupt().catch((error) => this.ports.report(agentSessionFailureCode(error), error));
    }
  }

  async input(
    identity: SessionIdentity,
    text: unknown,
    selection: AgentSessionSelection,
    attachments: readonly TaskContentRow[] = [],
  ): Promise<void> {
    // The limit counts UTF-8 bytes, not characters: "é" has a length of 1 but counts as 2.
    if (typeof text !== 'string' || agentSessionUtf8Bytes(text) > AGENT_SESSION_EVENT_BYTES) {
      throw new Error('agent_session_input_invalid');
    }
    const live = this.exact(identity);
    // Registered before it enters the queue, so an interrupt also reaches a prompt that still
    // waits behind other work. Such a prompt fails when its time comes, without being sent.
    await this.#whileSending(live, (sending) =>
      this.enqueue(live, () => {
        if (sending.interrupted) throw new Error(TURN_INTERRUPTED);
        return this.dispatchInput(live, text, selection, attachments, sending);
      }),
    );
  }

  async permission(identity: SessionIdentity, requestId: string, answer: unknown): Promise<void> {
    const live = this.exact(identity);
    // Looks the answer up among the known ones, which turns an unknown value into a typed one
    // before anything is queued.
    const given = AGENT_PERMISSION_ANSWERS.find((known): known is AgentPermissionAnswer => known === answer);
    if (given === undefined) throw new Error('agent_permission_answer_invalid');
    await this.enqueue(live, async () => {
      this.current(live);
      await live.permissions.answer(requestId, given);
      // The answer may have removed what held the session up, so a waiting prompt gets its chance
      // now.
      await live.queue.advance();
    });
  }

  /** The person's answer to a question of the tool or of the host. */
  async answer(identity: SessionIdentity, answer: AgentQuestionAnswer): Promise<void> {
    const live = this.exact(identity);
    await this.enqueue(live, async () => {
      this.current(live);
      await answerSessionQuestion(live, answer, this.#requestPorts(live));
      await live.queue.advance();
    });
  }

  /** Ends the turn; the session goes on. A long stream of events can't hold it up. */
  async interrupt(identity: SessionIdentity): Promise<void> {
    const live = this.exact(identity);
    const { transport } = live;
    if (!('interrupt' in transport)) throw new Error('agent_session_interrupt_unsupported');
    // Copied and marked before the first wait, so prompts that arrive after the interrupt aren't
    // affected by it.
    const sending = Array.from(live.sending);
    for (const each of sending) each.interrupted = true;
    if (live.record?.permissions.some(({ status }) => status === 'pending')) {
      await this.enqueue(live, async () => {
        // Read again inside the queue, since work ahead of this may have answered some requests or
        // added others.
        const { permissions = [] } = live.record ?? {};
        for (const { requestId, status } of permissions) {
          if (status === 'pending') await live.permissions.answer(requestId, 'deny', false);
        }
      });
    }
    this.current(live);
    // The tool may have no turn to end while a prompt is still on its way. With one marked prompt
    // and an answer of false this succeeds, because the mark stops the prompt; with no prompt it
    // is an error.
    if (!(await transport.interrupt()) && sending.length === 0) throw new Error('agent_session_not_running');
    this.current(live);
  }

  async ask(identity: SessionIdentity, request: unknown, signal: AbortSignal): Promise<AgentQuestionAnswer> {
    assertSessionQuestion(request, signal);
    const live = this.exact(identity);
    // Not run in the queue as a whole, since waiting for the person there would hold up the very
    // work that brings the answer. Just the question's event is queued.
    return await askSessionQuestion(live, identity, request, signal, {
      current: () => this.current(live),
      publish: (event) => this.enqueue(live, () => this.event(live, event, true)),
      stop: () => this.stopLive(live, 'failure'),
    });
  }

  async queueAdd(identity: SessionIdentity, prompt: SessionPrompt): Promise<void> {
    const live = this.exact(identity);
    await this.#whileSending(live, (sending) =>
      this.enqueue(live, async () => {
        await this.#checkPrompt(live, prompt);
        await live.queue.add(prompt);
        // An interrupted prompt stays in the queue but doesn't set it going.
        if (sending.interrupted) return;
        // It is in the queue, also when the first one there can't be sent now.
        await live.queue.advance().catch((error) => {
          if (live.stopping === undefined) this.ports.report(agentSessionFailureCode(error), error);
        });
      }),
    );
  }

  /** Null takes the prompt out of the queue. */
  async queueEdit(identity: SessionIdentity, id: string, prompt: SessionPrompt | null): Promise<void> {
    const live = this.exact(identity);
    await this.enqueue(live, async () => {
      if (prompt) await this.#checkPrompt(live, prompt);
      await live.queue.edit(id, prompt);
    });
  }

  async stageImage(
    identity: SessionIdentity,
    reference: SessionImageReference,
    selection?: AgentSessionSelection,
  ): Promise<TaskContentRow> {
    const live = this.exact(identity);
    return await this.enqueue(live, async () => {
      this.current(live);
      const chosen = selection ?? live.record!.selection;
      const unsupported = (): Error => new Error('agent_image_provider_unsupported');
      // The binding is captured before staging, and `current` throws once it no longer holds.
      // Support for images is asked again afterwards, because the session can change while the
      // image is being stored.
      const captured = sessionImageBinding(live, chosen);
      const { images } = this.ports;
      if (!images || !captured.imageCapabilities.images) throw unsupported();
      const current = sessionImageCurrent(live, captured, () => this.current(live));
      const row = await images.stager(captured, current).stage(reference);
      current();
      if (!sessionImageBinding(live, chosen).imageCapabilities.images) throw unsupported();
      return row;
    });
  }

  /**
   * Doesn't use `exact`, so a missing session is no error here and `live` may be undefined. The
   * two callbacks at the end rely on a live session and may be used just when there is one.
   */
  markRead(identity: SessionIdentity, seq: unknown): Promise<void> {
    const live = this.live.get(sessionKey(identity));
    const { ledger, changed } = this.ports;
    return markSessionRead(identity, seq, live, {
      ledger,
      ...(changed && { changed }),
      closed: this.closed,
      writes: this.writes,
      enqueue: (work) => this.enqueue(live!, work),
      publish: (patch) => this.publish(live!, patch),
    });
  }

  checkedAttachments(
    live: LiveSession,
    attachments: readonly TaskContentRow[],
    selection: AgentSessionSelection,
  ): Promise<void> {
    return checkSessionAttachments(attachments, {
      binding: () => sessionImageBinding(live, selection),
      currentFor: (captured) => sessionImageCurrent(live, captured, () => this.current(live)),
      verify: this.ports.images && ((...images) => this.ports.images!.verify(...images)),
    });
  }

  /** Records why a session fails, and ends it. Never from within its queue. */
  async fail(live: LiveSession, code: string, propagateCleanup = false): Promise<void> {
    // Whoever stops the session first decides its end, so a failure that comes later changes
    // nothing.
    if (live.stopping !== undefined) return;
    // The first code is kept and goes into the final record, even if another failure follows.
    live.failureCode ??= code;
    // The session must end even if this can't be written, so the error is dropped.
    // `propagateCleanup` decides whether a failed stop reaches the caller or is just reported.
    await this.enqueue(live, () => this.publish(live, { state: 'failed', failureCode: code })).catch(() => undefined);
    const stopped = this.stopLive(live, 'failure');
    await (propagateCleanup
      ? stopped
      : stopped.catch((error) => this.ports.report('agent_session_stop_failed', error)));
  }

  stopLive(live: LiveSession, reason: string, publishFinal = true): Promise<void> {
    return retireLiveSession(live, reason, {
      publishFinal,
      endTurn: () => this.#endTurn(live),
      publish: (patch) => this.#publishFinal(live, patch),
      release: () => {
        const key = sessionKey(live.binding);
        // Another session may hold the key by now, and it must keep its entry.
        if (this.live.get(key) === live) this.live.delete(key);
      },
    });
  }

  async #publishFinal(live: LiveSession, patch: SessionPatch): Promise<void> {
    const { failureCode } = live;
    const final = patch.state === 'failed' && failureCode !== undefined ? { ...patch, failureCode } : patch;
    try {
      await this.publish(live, final, true);
    } catch (error) {
      // Kept so that a later `stop` can try to store it again, when the session itself is gone.
      // Once the host is closing, nothing is kept.
      if (!this.closed) this.#finalRecords.add(live.binding, final);
      throw error;
    }
  }

  async stop(identity: SessionIdentity, reason = 'stopped'): Promise<void> {
    // Without a live session there may still be a final record whose writing failed. Storing it is
    // then all that is left to do; if there was none, `exact` throws.
    if (!this.live.has(sessionKey(identity)) && (await this.#finalRecords.store(identity))) return;
    await this.stopLive(this.exact(identity), reason);
  }

  windowLost(windowId: number): Promise<void> {
    return this.#stopAll('window-lost', (binding) => binding.windowId === windowId);
  }

  stopWindowOwner(ownerId: string, windowId: number): Promise<void> {
    return this.#stopAll('plugin-disabled', (binding) => binding.ownerId === ownerId && binding.windowId === windowId);
  }

  /** Every attempt of a task that its owner has deleted. */
  stopDeleted(task: Pick<SessionIdentity, 'ownerId' | 'projectKey' | 'taskId'>): Promise<void> {
    return retireDeletedSessions(
      this.live.values(),
      task,
      (live) => this.stopLive(live, 'deleted'),
      (live) => this.live.get(sessionKey(live.binding)) !== live,
    );
  }

  /** At the application's end. */
  async close(): Promise<void> {
    // Set before anything is awaited, so that no new session starts while the others end.
    this.closed = true;
    this.#finalRecords.close();
    // Both are waited for, even if one fails. A failure to stop the sessions is thrown afterwards,
    // one of the writes is not.
    const [stopped] = await Promise.allSettled([this.#stopAll('app-exit', () => true), this.writes.dispose()]);
    if (stopped.status === 'rejected') throw stopped.reason;
  }

  #stopAll(reason: string, fits: (binding: LiveSession['binding']) => boolean): Promise<void> {
    return retireSessions(this.live.values(), fits, (live) => this.stopLive(live, reason));
  }

  /**
   * Checked when the prompt is queued, so the person learns of a mistake at once. `#send` checks
   * again, because the models or the attachments may no longer fit by then.
   */
  async #checkPrompt(live: LiveSession, { selection, attachments }: SessionPrompt): Promise<void> {
    this.current(live);
    assertSessionSelection(live.binding, selection, live.record ?? null);
    await this.checkedAttachments(live, attachments, selection);
  }

  #createLive(binding: AgentSessionBinding, resume: boolean): LiveSession {
    const scope = createResourceScope(`main:agent-session:${binding.windowId}`);
    // Read through a function because `live` is declared further down. The transport, the queue
    // and the permissions must not call it while they are being created, or it throws.
    const own = (): LiveSession => live;
    const requests: RequestPorts = {
      publish: (patch) => this.publish(live, patch),
      measure: (make) => this.#measure(live, make),
    };
    let transport: LiveSession['transport'];
    try {
      const last = resume ? this.ports.ledger.read(binding) : null;
      // An id is of use just to the tool that gave it. If the last record belongs to another
      // provider, the id is null and the resume fails instead of starting an empty session.
      const resumeSessionId = last?.providerId === binding.providerId ? last.sessionId : null;
      if (resume && resumeSessionId === null) throw new Error('agent_session_resume_unavailable');
      transport = this.ports.createTransport({
        binding,
        scope,
        signal: scope.signal,
        resumeSessionId,
        events: sessionTransportEvents(own, this),
      });
    } catch (error) {
      void scope.dispose('failure');
      throw error;
    }
    // The scope owns the tool, so disposing the scope also stops it, with the reason of the
    // retirement if there is one.
    scope.own(() => transport.stop(live.stopping ?? 'session-end'));
    const live: LiveSession = {
      binding,
      scope,
      transport,
      queue: createPromptQueue(own, {
        publish: requests.publish,
        // Runs within the session's queue already, so it calls `dispatchInput` directly. No
        // sending is passed, so the prompt gets one of its own that an interrupt can mark.
        dispatch: ({ text, selection, attachments }) => this.dispatchInput(live, text, selection, attachments),
      }),
      permissions: createPermissionRequests(own, requests),
      asks: new Map(),
      awaitingInput: false,
      sending: new Set(),
      tail: Promise.resolve(),
      unlock: [],
      turn: null,
      messages: new Map(),
      backlog: 0,
    };
    return live;
  }

  #requestPorts(live: LiveSession): RequestPorts {
    return { publish: (patch) => this.publish(live, patch), measure: (make) => this.#measure(live, make) };
  }

  /**
   * A measurement that can't be stored is reported but doesn't fail the work that it measures.
   * While the session is stopping, even the report is left out.
   */
  async #measure(live: LiveSession, make: (observedAt: string) => ExecutionMeasurement): Promise<void> {
    try {
      await this.ports.record?.(live.binding, [make(new Date(this.now()).toISOString())]);
    } catch (error) {
      if (live.stopping === undefined) this.ports.report(agentSessionFailureCode(error), error);
    }
  }

  /** The tool has ended, so what it changed is complete. Without its caller nobody could review it. */
  async #endTurn(live: LiveSession): Promise<void> {
    const host = this.ports;
    // Questions still open are rejected first, so whoever asked doesn't wait for an answer that
    // can't come any more.
    for (const waiter of live.asks.values()) waiter.reject(new Error('agent_question_cancelled'));
    indexTurnMessages(live, { host });
    const turnId = live.turn?.id;
    if (!live.turn) return;
    // The turn is finished just when it has an id and its caller is still accepted; in any other
    // case it is cancelled.
    let isCurrent = turnId != null;
    try {
      host.assertCaller?.(live.binding);
    } catch {
      isCurrent = false;
    }
    if (isCurrent && turnId != null) await finishTurn(live, turnId, { host });
    else await cancelTurn(live, { host });
  }

  /** What the tool had said when its session was stopped is still stored. Anything else that it wanted is not. */
  #textPorts(ports: SessionEventPorts): SessionEventPorts {
    const current = (live: LiveSession): void => {
      // For the reasons that `keepsLastWords` accepts, a stopping session passes here. Any other
      // stopped session is refused as usual.
      if (!keepsLastWords(live.stopping)) this.current(live);
    };
    return {
      ...ports,
      current,
      publish: async (live, patch) => {
        current(live);
        // Published as stopped, because the check in `publish` would refuse a stopping session
        // after the one above has let it pass.
        await this.publish(live, patch, live.stopping !== undefined);
      },
    };
  }

  #eventPorts(): SessionEventPorts {
    return {
      host: this.ports,
      transcript: this.transcript,
      publish: (live, patch) => this.publish(live, patch),
      current: (live) => this.current(live),
      stop: (live, reason) => this.stopLive(live, reason),
      state: sessionBlockedState,
      now: () => this.now(),
      policy: this.#policy,
    };
  }
}
