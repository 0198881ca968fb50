/*
 * Keeps the mounted views of a plugin and carries traffic both ways between them and the worker. A
 * publication passes the `#live` check, goes through `#submit` to the scheduler or straight into
 * `#steps`, and is acknowledged once applied; what a view raises leaves through `events`. Mount
 * answers meet the deadlines, and a timeout or a refused batch ends in `#fail`, which silences
 * that one view before it shows the failure. `silence` stops a view's traffic but leaves it
 * standing, while `remove` takes it out of the maps and disposes it.
 */
import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';
import type { PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { PluginViewApplicationRefused } from '../frames/frame-application.ts';
import { refusedCompletion } from '../frames/publication.ts';
import { createPluginSurfaceScheduler, type PluginViewScheduler } from '../frames/shared-scheduler.ts';
import type { InlineDiffOutcome, PluginViewSurfacePorts, ViewSurface } from '../surface/contract.ts';
import { readSensitiveLeaf } from '../surface/host-text.ts';
import type { WorkerViewHostPorts } from './contract.ts';
import { ViewMountDeadlines, type ViewMountFailure } from './mount-deadlines.ts';
import { MountedView, PUBLICATION_END, type QueuedViewOp } from './mounted-view.ts';
import { ViewRedrawPresentation } from './redraw-presentation.ts';
import { ViewEventAsks, type ViewEvent, type ViewEventOptions } from './view-events.ts';

/** The mounted views of one plugin: operations go in, events come out, and a view that fails fails alone. */
export class ViewMounts {
  readonly surfaces = new Map<string, ViewSurface>();
  readonly events: ViewEventAsks;
  readonly deadlines: ViewMountDeadlines;
  readonly #ports: WorkerViewHostPorts;
  readonly #onFailed: (viewId: string) => void;
  readonly #views = new Map<string, MountedView>();
  readonly #redraws = new ViewRedrawPresentation((viewId) => this.#views.get(viewId)?.paintLoading());
  /**
   * When this is null, `#submit` applies the operations itself before it returns.
   */
  readonly #scheduler: PluginViewScheduler<QueuedViewOp> | null;
  /**
   * Only ever goes up, so a view id that is mounted again gets a new mount id, and messages for
   * the earlier mount no longer match.
   */
  #mountCount = 0;
  #isStopped = false;

  constructor(ports: WorkerViewHostPorts, onFailed: (viewId: string) => void) {
    const { clock, frames, mountDeadlineMs: deadlineMs } = ports;
    this.#ports = ports;
    this.#onFailed = onFailed;
    this.events = new ViewEventAsks(ports);
    this.deadlines = new ViewMountDeadlines({
      clock,
      deadlineMs,
      failed: (viewId, reason) => {
        // Only the timeout is reported here; `mountAnswered` words the violation for a mount that
        // the worker refused.
        if (reason === 'timeout') ports.onViolation(`${ports.pluginId}/${viewId}: the view's mount was not answered`);
        this.#fail(viewId, reason);
      },
    });
    this.#scheduler = createPluginSurfaceScheduler<QueuedViewOp>({
      clock: frames,
      timers: clock,
      scope: frames,
      // Looked up by view id, so a view that has failed or gone gets no applier, and `#steps` can
      // rely on finding its view.
      applier: (viewId) => (this.#live(viewId) ? (ops) => this.#steps(viewId, ops) : undefined),
      onViolation: (viewId, message) => ports.onViolation(`${ports.pluginId}/${viewId}: ${message}`),
      root: (viewId) => this.surfaces.get(viewId)?.root,
    });
  }

  get(viewId: string): MountedView | undefined {
    return this.#views.get(viewId);
  }

  add(viewId: string, container: HTMLElement, facetPorts: Partial<PluginViewSurfacePorts>): MountedView {
    const { pluginId, actions, refs, secretDrafts } = this.#ports;
    const mountId = `mount:${++this.#mountCount}`;
    // Compares the view itself and not just its id: a view that was replaced under the same id can
    // no longer post.
    const send = (event: Pick<ViewEvent, 'nodeId' | 'event' | 'data'>, options: ViewEventOptions): boolean =>
      this.#live(viewId) === view &&
      this.events.post({ viewId, mountId, ...event }, { ...options, isEcho: view.surface.isApplying });
    // The callbacks read `view`, so none of them may run before the constructor has returned;
    // until then that read throws.
    const view: MountedView = new MountedView(container, mountId, {
      pluginId,
      viewId,
      ...(secretDrafts && { secretDrafts }),
      post: (nodeId, event, data, actionSlots, bindCall) => send({ nodeId, event, data }, { actionSlots, bindCall }),
      postDecision: (nodeId, inlineDiffDecision, actionSlots) =>
        new Promise<InlineDiffOutcome>((resolve) => {
          const answered: ViewEventOptions['answered'] = (result) => resolve(result?.inlineDiffOutcome ?? 'deferred');
          const event = { nodeId, event: 'click', data: { inlineDiffDecision } } as const;
          // An event that was dropped never calls `answered`, so the promise is settled here. A
          // click is not a continuous event, so it is never parked, which would lose its
          // `answered`.
          if (!send(event, { actionSlots, answered })) resolve('deferred');
        }),
      onViolation: (message) => this.#ports.onViolation(message),
      acting: () => view.actingBatches > 0 || actions.acting(),
      readSensitiveLeaf: (ref, leaf) => readSensitiveLeaf(refs, viewId, ref, leaf),
      ...facetPorts,
    });
    this.#views.set(viewId, view);
    this.surfaces.set(viewId, view.surface);
    return view;
  }

  applyWorkerViewPublication({ viewId, mountId, batchId, batchEnd, ops }: PluginMessage<'view-ops'>): void {
    const view = this.#live(viewId, mountId);
    if (!view) return;
    // `batchEnd` has three cases: false is a part with more to follow, absent ends the publication
    // silently, and true ends it and asks for an acknowledgement. For batches marked false, false,
    // true, only the third gets PUBLICATION_END and a reply.
    const endsPublication = batchEnd !== false;
    // The gesture may be over by the frame in which a focus operation has its turn.
    const isActing = this.#ports.actions.acting();
    if (isActing) {
      // Lowered again once the batch is applied, so `acting` stays true for this view even if the
      // gesture ends while the batch is queued.
      view.actingBatches++;
      this.#scheduler?.prioritize(viewId);
    }
    const applied = this.#submit(viewId, endsPublication ? [...ops, PUBLICATION_END] : ops);
    // `join` puts its own handlers on the promise first, so the scroll position is back before the
    // acknowledgement goes out.
    (endsPublication ? this.#redraws.join(viewId, applied) : applied).then(
      () => {
        if (isActing) view.actingBatches--;
        // Checked again because the view may have failed, gone or been mounted anew while the
        // batch waited.
        if (batchEnd !== true || this.#live(viewId) !== view) return;
        this.#ports.post({ type: 'view-publication-applied', viewId, ...(mountId && { mountId }), batchId });
      },
      () => this.#views.get(viewId) === view && this.#fail(viewId, 'failed'),
    );
  }

  mountAnswered({ viewId, mountId, ok, error }: PluginMessage<'view-mount-result'>): void {
    const view = this.#live(viewId, mountId);
    if (!view || !this.deadlines.settled(viewId, ok)) return;
    const { pluginId } = this.#ports;
    if (!ok) return this.#ports.onViolation(`${pluginId}/${viewId}: the view failed to mount: ${error ?? 'no reason'}`);
    // Operations that came before the answer may still be queued; showing the view waits for them.
    this.whenApplied(viewId).then(
      () => view.show(),
      // The batch that was refused fails the view.
      () => undefined,
    );
  }

  whenApplied(viewId: string): Promise<void> {
    return this.#scheduler?.whenApplied(viewId) ?? Promise.resolve();
  }

  /** Nothing more is applied to the view, and nothing more goes out of it. */
  silence(viewId: string): void {
    this.events.cancel(viewId);
    this.deadlines.forget(viewId);
    this.#redraws.forget(viewId);
    this.#scheduler?.forget(viewId);
  }

  /**
   * Cancels neither asks, deadline nor queued batches; that is the work of `silence`. The maps are
   * cleared first, so whatever `dispose` sets off finds no live view.
   */
  remove(viewId: string): void {
    const view = this.#views.get(viewId);
    this.#views.delete(viewId);
    this.surfaces.delete(viewId);
    view?.dispose();
  }

  /** Silences all views, which stand until they are removed. */
  stop(): void {
    this.#isStopped = true;
    this.deadlines.dispose();
    this.events.dispose();
    this.#redraws.dispose();
    this.#scheduler?.dispose();
  }

  /**
   * A message without a mount id is taken as meant for the current mount. With `mount:2` standing,
   * one for `mount:1` gets undefined.
   */
  #live(viewId: string, mountId?: string): MountedView | undefined {
    const view = this.#views.get(viewId);
    return !this.#isStopped && view?.isLive && (mountId ?? view.mountId) === view.mountId ? view : undefined;
  }

  #steps(viewId: string, ops: readonly QueuedViewOp[]) {
    const view = this.#views.get(viewId)!;
    // The callback lets the redraws read the scroll position while the old content is still there.
    return view.steps(ops, (run: readonly PluginViewOp[]) => this.#redraws.prepare(viewId, view.surface.root, run));
  }

  #submit(viewId: string, ops: readonly QueuedViewOp[]): Promise<void> {
    if (this.#scheduler) return this.#scheduler.submit(viewId, ops);
    // Runs the steps to their end in this turn. A refusal becomes a promise like the scheduler's,
    // so the caller handles both ways alike.
    const isApplied = finishSteps(this.#steps(viewId, ops));
    return isApplied ? Promise.resolve() : refusedCompletion(new PluginViewApplicationRefused());
  }

  #fail(viewId: string, reason: ViewMountFailure): void {
    const view = this.#views.get(viewId);
    if (!view || view.surface.disposed) return;
    const { pluginId, manifest } = this.#ports;
    this.silence(viewId);
    // An error in the view's cleanup is only logged, so `#onFailed` is still told.
    try {
      view.fail(resolveLocalizedText(manifest.name) || pluginId, reason);
    } catch (error) {
      console.error(`[plugin ${pluginId}] view cleanup failed:`, error);
    }
    this.#onFailed(viewId);
  }
}
