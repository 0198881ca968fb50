/*
 * Queues operations for each view and applies them in slices when the pacing calls for a flush.
 * `submit` adds to a view's entry and answers a promise; `#flush` picks a view, serves one slice
 * and moves the view to the back until the budget or the frame's time is used up. A view that
 * fails leaves the queue, and its error answers later submits until it is forgotten. Callbacks may
 * remove views in the middle of a slice, so entries are compared by identity before they are
 * touched again.
 */
import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { PluginViewCleanup } from '../cleanup.ts';
import { PluginViewApplicationRefused, PluginViewFrameApplication } from './frame-application.ts';
import { FOREGROUND_SLICES, PLUGIN_VIEW_FRAME_LIMITS, type PluginViewFrameLimits } from './limits.ts';
import { PluginViewOperationQueue, type QueuedOp } from './operation-queue.ts';
import { documentVisibility, FramePacing, type VisibilitySource } from './pacing.ts';
import { PluginViewFramePublication, refusedCompletion } from './publication.ts';

export const SCHEDULER_DISPOSED = 'plugin_view_scheduler_disposed';
/** Above every priority that a host gives. */
const LEADING = 3;

/** Answers false for a refusal, steps for a batch that goes on in steps, anything else for one that is applied. */
export type ViewApplier<Op> = (ops: readonly Op[]) => unknown;

export interface PluginViewSchedulerPorts<Op> {
  /** Calls back once, at the next animation frame. */
  readonly clock: { schedule(callback: () => void): void };
  readonly timers?: Clock;
  readonly visibility?: VisibilitySource;
  readonly limits?: Partial<PluginViewFrameLimits>;
  /** Undefined when the view has gone. */
  applier(key: string): ViewApplier<Op> | undefined;
  onViolation(key: string, message: string): void;
  /**
   * A view without a priority counts as 0, which is plain turn-taking.
   */
  priority?(key: string): number;
}

/**
 * Exists only while its view has work. Once all is applied the entry is dropped, and the next
 * submit starts a new one with fresh counts.
 */
interface Entry<Op extends QueuedOp> {
  readonly queue: PluginViewOperationQueue<Op>;
  readonly publication: PluginViewFramePublication;
  readonly application: PluginViewFrameApplication;
}

/** Applies the views' operations in slices, under one budget for each frame, so that no plugin can hold the window. */
export class PluginViewFrameScheduler<Op extends QueuedOp> {
  readonly #ports: PluginViewSchedulerPorts<Op>;
  readonly #limits: PluginViewFrameLimits;
  readonly #timers: Clock;
  readonly #pacing: FramePacing;
  /** In the order of service. */
  readonly #pending = new Map<string, Entry<Op>>();
  /**
   * Errors by view key, kept after the entry has gone, until `forget` or disposal.
   */
  readonly #failures = new Map<string, unknown>();
  readonly #interactive = new Set<string>();
  #foregroundSlices = 0;
  #disposed = false;

  constructor(ports: PluginViewSchedulerPorts<Op>) {
    const { clock, timers = systemClock, visibility = documentVisibility() } = ports;
    const limits = { ...PLUGIN_VIEW_FRAME_LIMITS, ...ports.limits };
    this.#ports = ports;
    this.#limits = limits;
    this.#timers = timers;
    const hasWork = (): boolean => this.#pending.size > 0;
    this.#pacing = new FramePacing({ clock, timers, visibility, limits, hasWork, flush: (n) => this.#flush(n) });
  }

  /** Settles when everything up to the end of this batch is applied; fails when the view does. */
  submit(viewKey: string, ops: readonly Op[]): Promise<void> {
    if (this.#disposed) return refusedCompletion(new Error(SCHEDULER_DISPOSED));
    // An empty batch waits for what was submitted before it; a failed view answers with its stored
    // error and queues nothing.
    if (ops.length === 0 || this.#failures.has(viewKey)) return this.whenApplied(viewKey);
    const entry = this.#pending.get(viewKey) ?? {
      queue: new PluginViewOperationQueue<Op>(),
      publication: new PluginViewFramePublication(),
      application: new PluginViewFrameApplication(),
    };
    this.#pending.set(viewKey, entry);
    try {
      // Includes operations that were taken from the queue but aren't applied yet, such as a batch
      // that is still running in steps.
      const held = entry.publication.pending + ops.length;
      const bound = this.#limits.maxPendingOpsPerView;
      if (held > bound) {
        throw new Error(`view render queue overflow: ${held} pending operations exceed the frame bound of ${bound}`);
      }
      entry.publication.accept(ops.length);
      entry.queue.append(ops);
    } catch (error) {
      this.#fail(viewKey, entry, error);
    }
    const completion = this.whenApplied(viewKey);
    this.#pacing.requestWork();
    return completion;
  }

  whenApplied(viewKey: string): Promise<void> {
    if (this.#failures.has(viewKey)) return refusedCompletion(this.#failures.get(viewKey));
    return this.#pending.get(viewKey)?.publication.whenApplied() ?? Promise.resolve();
  }

  /** The view leads until its queue has drained. */
  prioritize(viewKey: string): void {
    if (!this.#disposed) this.#interactive.add(viewKey);
  }

  forget(viewKey: string): void {
    const entry = this.#pending.get(viewKey);
    // The entry leaves the map before it is retired, so that a slice in progress sees that its
    // view has gone.
    this.#leave(viewKey);
    this.#failures.delete(viewKey);
    if (this.#pending.size === 0) this.#pacing.rest();
    if (entry) retire(entry);
  }

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    // The maps are emptied before any entry is retired, so code that runs during the cleanup finds
    // no pending view. Each step is attempted on its own, so one that throws doesn't keep the
    // others from running.
    const entries = [...this.#pending.values()];
    this.#pending.clear();
    this.#failures.clear();
    this.#interactive.clear();
    const cleanup = new PluginViewCleanup();
    cleanup.attempt(() => this.#pacing.rest());
    for (const entry of entries) cleanup.attempt(() => retire(entry));
    cleanup.finish('plugin_view_scheduler_cleanup_failed');
  }

  /**
   * Ends when the budget is spent, no view is left or the time is up. The time is checked after a
   * slice, so a flush serves at least one if a view has an applier.
   */
  #flush(budget: number): void {
    const end = this.#timers.monotonic() + this.#limits.frameMs;
    const expired = (): boolean => this.#timers.monotonic() >= end;
    for (let credit = budget; credit > 0;) {
      const viewKey = this.#nextView();
      if (viewKey === undefined) return;
      const entry = this.#pending.get(viewKey)!;
      const apply = this.#ports.applier(viewKey);
      if (!apply) {
        // Costs no credit, but removes the view, so the loop still comes to an end.
        this.#leave(viewKey);
        retire(entry);
        continue;
      }
      try {
        credit -= this.#serve(viewKey, entry, apply, Math.min(credit, this.#limits.opsPerSlice), expired);
      } catch (error) {
        this.#fail(viewKey, entry, error);
      }
      // Deleting and setting again moves the view to the end of the map, whose order is the order
      // of service. A view that was forgotten or failed meanwhile isn't put back.
      if (this.#pending.get(viewKey) === entry) {
        this.#pending.delete(viewKey);
        if (entry.queue.length > 0 || entry.application.pending) this.#pending.set(viewKey, entry);
        else this.#interactive.delete(viewKey);
      }
      if (expired()) return;
    }
  }

  /** One slice. Answers the credit that it cost. */
  #serve(viewKey: string, entry: Entry<Op>, apply: ViewApplier<Op>, limit: number, expired: () => boolean): number {
    // A batch in steps must finish before new operations are taken. One that is applied at once
    // costs its number of operations; one in steps costs a credit for each step, and its
    // operations count as applied with the last.
    const { queue, publication, application } = entry;
    let atOnce = 0;
    if (!application.pending) {
      const ops = queue.take(limit);
      atOnce = application.begin(apply(ops), ops);
      // The applier itself may have removed the view, in which case steps that it answered are
      // ended before the first one runs.
      if (this.#pending.get(viewKey) !== entry) application.cancel();
    }
    const { spent, applied } = application.advance(limit, expired);
    if (this.#pending.get(viewKey) === entry) publication.commit(atOnce + applied);
    return atOnce + spent;
  }

  #fail(viewKey: string, entry: Entry<Op>, cause: unknown): void {
    let error = cause;
    try {
      // Ending the steps can run plugin-view cleanup that throws; both errors are then reported as
      // one.
      entry.application.cancel();
    } catch (cancelError) {
      error = new AggregateError([cause, cancelError], 'plugin_view_application_cleanup_failed');
    }
    entry.publication.fail(error);
    // An entry that is no longer pending leaves no stored error and no report, so a forgotten view
    // can start afresh under the same key.
    if (this.#pending.get(viewKey) !== entry) return;
    this.#leave(viewKey);
    this.#failures.set(viewKey, error);
    if (!(error instanceof PluginViewApplicationRefused)) this.#ports.onViolation(viewKey, pluginErrorText(error));
  }

  #leave(viewKey: string): void {
    this.#pending.delete(viewKey);
    this.#interactive.delete(viewKey);
  }

  /**
   * Picks the highest priority, and on every fourth such choice the lowest. Ties go to the view
   * that comes first in the map, which has waited longest. With priorities 3 and 0 the leading
   * view gets three slices and the other one the fourth. If the best priority is 0, the first view
   * is taken and the count stays as it is. The count carries over from one flush to the next.
   */
  #nextView(): string | undefined {
    let leading: { key: string; priority: number } | undefined;
    let background: typeof leading;
    for (const [key, { queue, application }] of this.#pending) {
      const leads = queue.holdsFocus || application.holdsFocus || this.#interactive.has(key);
      const view = { key, priority: leads ? LEADING : (this.#ports.priority?.(key) ?? 0) };
      if (!leading || view.priority > leading.priority) leading = view;
      if (!background || view.priority < background.priority) background = view;
    }
    if (!leading || leading.priority === 0) return leading?.key;
    if (++this.#foregroundSlices < FOREGROUND_SLICES || background === leading) return leading.key;
    this.#foregroundSlices = 0;
    return background?.key;
  }
}

function retire({ application, publication }: Entry<QueuedOp>): void {
  // Those who wait are released first, so an error while the steps are ended can't leave them
  // hanging.
  publication.drop();
  application.cancel();
}
