/*
 * Keeps one visual's page and its plugin in step: models are posted to the page, and events and
 * presentation answers come back through one receiver. Each model posted is followed by a numbered
 * request to present it, and a timer ends the session when no matching answer comes in time. An
 * event gets an envelope from the policy, then has its gesture marker judged, passes the rate
 * limits, and is checked once more against the current model before delivery. The current model,
 * visibility and rate state are shared by all these steps, so `start` must connect the surface
 * before the first model is posted.
 */
import { randomUUID } from 'node:crypto';
import type { ActionSlotClass } from '#contracts/plugin-api/contracts/action-slots.ts';
import type { CompiledPluginVisualContract } from '#contracts/plugin-api/views/visuals/contract.ts';
import { pluginVisualGestureSlots } from '#contracts/plugin-api/views/visuals/events.ts';
import { pluginVisualModelIssue, pluginVisualModelStep } from '#contracts/plugin-api/views/visuals/model.ts';
import type { VisualModelMessage, VisualSlotUrls } from '#contracts/plugin-api/views/visuals/port.ts';
import type { PluginVisualEventEnvelope } from '#contracts/plugin-api/views/visuals/value-shape.ts';
import { isRecord, isWholeNumber, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { VisualEvent, VisualModelAnswer } from '#contracts/shared/channels/plugins/visuals.ts';
import type { ChildView, Rect } from '#contracts/shared/shell/index.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import { admitEvent, createRateState, releaseEvents } from './event-rate.ts';
import { MAX_USED_MARKERS, PRESENTATION_TIMEOUT_MS, RATE_DRAIN_MS } from './limits.ts';
import type { PluginVisualSessionPolicy, VisualSessionRecord } from './session-policy.ts';
import type { VisualSurface } from './surface.ts';

export interface VisualModel {
  readonly model: unknown;
  readonly modelRevision: number;
}

export interface LiveVisualPorts {
  readonly policy: PluginVisualSessionPolicy;
  readonly clock: Clock;
  readonly contract: CompiledPluginVisualContract;
  readonly resources: VisualSlotUrls;
  deliver(event: VisualEvent): void;
  /** Closes the session, and tells its window. */
  fail(code: string): void;
}

/**
 * What the rate state holds while an event waits. The slots are worked out on arrival, so a marker
 * is judged by the session as it stood then, not when the event is released.
 */
interface AdmittedEvent {
  readonly latencyClass: string;
  readonly payload: PluginVisualEventEnvelope;
  readonly actionSlots: readonly ActionSlotClass[];
}

/** The talk with one visual's page: models go in, and events and word of what is drawn come out. */
export class LiveVisual {
  readonly record: VisualSessionRecord;
  readonly surface: VisualSurface<ChildView>;
  readonly #ports: LiveVisualPorts;
  readonly #rate = createRateState<AdmittedEvent>();
  readonly #usedMarkers = new Set<string>();
  #current: VisualModel;
  #visible = false;
  /**
   * The highest sequence number taken so far; an event must come with a higher one.
   */
  #lastSequence = 0;
  #rateTimer: CancelTimer | undefined;
  /** Of the latest request to present. */
  #frameId = 0;
  #presentationTimer: CancelTimer | undefined;
  /**
   * Set once a drawing was confirmed while in view, and not cleared when the view is hidden again.
   */
  #wasShown = false;

  constructor(
    record: VisualSessionRecord,
    surface: VisualSurface<ChildView>,
    first: VisualModel,
    ports: LiveVisualPorts,
  ) {
    this.record = record;
    this.surface = surface;
    this.#current = first;
    this.#ports = ports;
  }

  /** Once the page has loaded and is known to be alone in its process. */
  start(): void {
    this.surface.connect(
      (message) => this.#receive(membersOf(message)),
      () => this.#ports.fail('visual_process_gone'),
    );
    this.#showModel();
  }

  place(bounds: Rect, visible: boolean): void {
    // A page that drew while hidden was reported only as prepared. Asking again when it first
    // comes into view gives it the chance to be reported as presented.
    const isFirstSight = visible && !this.#visible && !this.#wasShown;
    this.#visible = visible;
    this.surface.page.setBounds(bounds, visible);
    if (isFirstSight) this.#requestPresentation();
  }

  focus(): void {
    if (this.#visible) this.surface.page.focus();
  }

  commit(next: VisualModel): VisualModelAnswer {
    const { visualId, sessionId } = this.record;
    // Both sides get the same visual id, so the step is judged on the model and its revision
    // alone.
    const step = pluginVisualModelStep({ visualId, ...this.#current }, { visualId, ...next });
    if (step.code !== null) return { ok: false, code: step.code };
    // A step that changes nothing is a success, but posts nothing and leaves the presentation
    // timer alone.
    if ('status' in step && step.status === 'noop') return { ok: true };
    const issue = pluginVisualModelIssue(this.#ports.contract, next.model);
    if (issue) return { ok: false, code: issue.code };
    // This must come before `#showModel`, which reads the model and its revision from this field.
    this.#current = next;
    this.#ports.policy.applyModelRevision(sessionId, next.modelRevision);
    this.#showModel();
    return { ok: true };
  }

  /**
   * Stops both timers, so that no late drain or timeout acts on a session that has ended. Closing
   * the surface is left to others.
   */
  dispose(): void {
    this.#rateTimer?.();
    this.#presentationTimer?.();
  }

  /**
   * `more` is spread last, so its action slots replace the empty default.
   */
  #tell(payload: unknown, more: Partial<VisualEvent>): void {
    const { sessionId, viewId } = this.record;
    this.#ports.deliver(Object.freeze({ sessionId, viewId, payload, actionSlots: [], ...more }));
  }

  #visualModelMessage(): VisualModelMessage {
    const [{ sessionId }, { model, modelRevision: revision }, { resources }] = [
      this.record,
      this.#current,
      this.#ports,
    ];
    // `resources` is left out altogether when the visual has no slots, not sent as an empty
    // object.
    const hasSlots = Object.keys(resources).length > 0;
    return { type: 'model', model, revision, sessionId, viewKey: sessionId, ...(hasSlots && { resources }) };
  }

  #showModel(): void {
    this.surface.post(this.#visualModelMessage());
    this.#requestPresentation();
  }

  #requestPresentation(): void {
    const { sessionId } = this.record;
    this.surface.post({
      type: 'presentation',
      sessionId,
      revision: this.#current.modelRevision,
      frameId: ++this.#frameId,
    });
    // Only the latest request has a deadline: a new model or a first sight starts the full wait
    // again.
    this.#presentationTimer?.();
    this.#presentationTimer = this.#ports.clock.after(PRESENTATION_TIMEOUT_MS, () =>
      this.#ports.fail('visual_presentation_timeout'),
    );
  }

  #receive(message: Readonly<Record<string, unknown>>): void {
    const { type, sequence } = message;
    if (this.surface.closed) return;
    if (type === 'presented' || type === 'presentation-failed') this.#presented(message);
    // Repeats and older numbers are ignored: after 4, another 4 is skipped and 5 is taken. The
    // number is used up even if the envelope is refused below.
    if (type !== 'event' || !isWholeNumber(sequence, this.#lastSequence + 1)) return;
    this.#lastSequence = sequence;
    const { sessionId, generation, viewId } = this.record;
    const wrapped = this.#ports.policy.envelope({
      nonce: randomUUID(),
      sessionId,
      generation,
      viewId,
      payload: message['payload'],
    });
    // A refused envelope costs only this event; the session goes on.
    if (!wrapped.ok) return;
    const { payload } = wrapped.envelope;
    const { latencyClass } = this.#ports.contract.events[payload.eventId]!;
    const event = { latencyClass, payload, actionSlots: this.#gestureSlots(payload.eventId, message['marker']) };
    // Waiting events go out before the new one is admitted, or it could take the budget they are
    // waiting for.
    this.#release();
    const admission = admitEvent(this.#rate, event, this.#ports.clock.now());
    // An event that is coalesced or queued is not lost: it stays in the rate state for the drain
    // timer.
    if (!admission.ok) return this.#ports.fail(admission.code);
    if (admission.status === 'admitted') this.#forward(event);
    this.#scheduleRateDrain();
  }

  /** A page that is out of sight has only prepared what it will show. */
  #presented({ type, sessionId, revision, frameId }: Readonly<Record<string, unknown>>): void {
    const { modelRevision } = this.#current;
    // After a request for frame 4, an answer for frame 3 is ignored and the timer for 4 runs on.
    // Once the timer is cleared, a second answer for the same frame is ignored too.
    const isAwaited = this.#presentationTimer && frameId === this.#frameId;
    if (!isAwaited || sessionId !== this.record.sessionId || revision !== modelRevision) return;
    this.#presentationTimer?.();
    this.#presentationTimer = undefined;
    if (type === 'presentation-failed') return this.#ports.fail('visual_presentation_failed');
    this.#tell({ modelRevision }, { status: 'prepared' });
    if (!this.#visible) return;
    this.#wasShown = true;
    this.#tell({ modelRevision }, { status: 'presented' });
  }

  /**
   * Without a usable marker the event still passes, but carries no action slots.
   */
  #gestureSlots(eventId: string, marker: unknown): readonly ActionSlotClass[] {
    if (!isRecord(marker) || typeof marker['nonce'] !== 'string') return [];
    const [{ contract }, { sessionId }, visible] = [this.#ports, this.record, this.#visible];
    // The cut bounds what the set stores; nonces alike in their first 128 characters count as the
    // same one.
    const nonce = marker['nonce'].slice(0, 128);
    const { actionSlots } = pluginVisualGestureSlots(contract, eventId, {
      marker: this.#usedMarkers.has(nonce) ? { ...marker, spent: true } : marker,
      session: { sessionId, viewKey: sessionId, modelRevision: this.#current.modelRevision, visible, active: visible },
      appliedSlots: contract.events[eventId]?.allowedActionSlots,
    });
    // The nonce is spent even when it earned no slots. A set keeps insertion order, so its first
    // value is the oldest, and the 129th nonce pushes that one out.
    this.#usedMarkers.add(nonce);
    if (this.#usedMarkers.size > MAX_USED_MARKERS) this.#usedMarkers.delete(this.#usedMarkers.values().next().value!);
    return actionSlots;
  }

  #release(): void {
    for (const event of releaseEvents(this.#rate, this.#ports.clock.now())) this.#forward(event);
  }

  #scheduleRateDrain(): void {
    // One timer at a time, and none while nothing waits.
    if (this.#rateTimer || (!this.#rate.pending && this.#rate.queue.length === 0)) return;
    this.#rateTimer = this.#ports.clock.after(RATE_DRAIN_MS, () => {
      // Cleared first, or the guard in `#scheduleRateDrain` would see a running timer and the
      // drain would stop after one round.
      this.#rateTimer = undefined;
      this.#release();
      this.#scheduleRateDrain();
    });
  }

  /** An event that was built on an older model never reaches the plugin. */
  #forward({ payload, actionSlots }: AdmittedEvent): void {
    // Checked on release, not on arrival: an event based on revision 5 that waited while revision
    // 6 was committed is dropped here.
    if (payload.baseModelRevision !== this.#current.modelRevision) return;
    // Visibility is read again too, so an event that waited until its view was hidden loses its
    // slots.
    this.#tell(payload, { actionSlots: this.#visible ? actionSlots : [] });
  }
}
