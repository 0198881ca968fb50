import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { element } from '../../../ui/kit/element.ts';
import type { PluginViewSurfacePorts } from '../surface/contract.ts';
import { ViewInitialPresentation } from '../surface/initial-presentation.ts';
import { PluginViewSurface } from '../surface/surface.ts';
import { createFailureBanner, createLoadingBar } from '../view-states.ts';
import { PluginViewApplication } from './application.ts';
import { refusal, type ViewMountFailure } from './mount-deadlines.ts';

/** Queued behind the last operation of a publication, which the frames cut anywhere. */
export const PUBLICATION_END = Object.freeze({ op: 'publication-end' } as const);
export type QueuedViewOp = PluginViewOp | typeof PUBLICATION_END;

export function drawPluginViewMountFailure(root: HTMLElement, pluginName: string, reason: ViewMountFailure): void {
  root.replaceChildren(createFailureBanner(pluginName, () => refusal(reason).message));
}

/** One view in its container: the surface, and the frame around it that shows its loading and its failure. */
export class MountedView {
  readonly mountId: string;
  readonly surface: PluginViewSurface;
  /** Batches under way that came while the plugin was answering the person. */
  actingBatches = 0;
  readonly #frame: HTMLElement;
  readonly #stage: ViewInitialPresentation;
  readonly #application: PluginViewApplication;
  readonly #drawn = Promise.withResolvers<void>();
  #loadingBar: HTMLElement | undefined;

  constructor(container: HTMLElement, mountId: string, ports: PluginViewSurfacePorts) {
    const { pluginId, viewId } = ports;
    const root = element('div', { 'data-plugin-view': pluginId });
    this.mountId = mountId;
    this.surface = new PluginViewSurface(root, ports);
    this.#stage = new ViewInitialPresentation(root);
    this.#application = new PluginViewApplication(`${pluginId}/${viewId}`, (message) => ports.onViolation(message));
    this.#frame = element('div', { class: 'plugin-view' }, root);
    this.#drawn.promise.catch(() => undefined);
    this.paintLoading();
    container.append(this.#frame);
  }

  /** It takes operations and posts events. */
  get isLive(): boolean {
    return !this.surface.disposed && !this.#application.refused;
  }

  get drawn(): Promise<void> {
    return this.#drawn.promise;
  }

  /** `prepare` sees each run of operations right before it is applied. */
  *steps(ops: readonly QueuedViewOp[], prepare: (ops: readonly PluginViewOp[]) => void): Steps<boolean> {
    const { surface } = this;
    const applyOne = (op: PluginViewOp) => surface.applyOne(op);
    for (let start = 0; start < ops.length;) {
      const end = ops.indexOf(PUBLICATION_END, start);
      const run = ops.slice(start, end < 0 ? undefined : end) as PluginViewOp[];
      const after = (): void => (end < 0 ? undefined : surface.afterApply());
      prepare(run);
      if (!(yield* this.#application.steps(run, applyOne, after, () => !surface.disposed))) return false;
      start += run.length + 1;
    }
    return true;
  }

  /** The first drawing is applied. It is shown once nothing holds it back. */
  async show(): Promise<void> {
    await this.#stage.ready();
    if (!this.isLive) return;
    this.#stage.publish();
    this.paintLoading();
    this.#drawn.resolve();
  }

  /** One bar stands for the first drawing, and for all the load sources that the plugin has drawn. */
  paintLoading(): void {
    if (this.isLive && (this.#stage.pending || this.surface.root.querySelector('.v-load-source'))) {
      this.#loadingBar ??= this.#frame.appendChild(createLoadingBar());
    } else {
      this.#loadingBar?.remove();
      this.#loadingBar = undefined;
    }
  }

  fail(pluginName: string, reason: ViewMountFailure): void {
    if (this.surface.disposed) return;
    try {
      this.#end(reason);
    } finally {
      drawPluginViewMountFailure(this.#frame, pluginName, reason);
    }
  }

  dispose(): void {
    this.#frame.remove();
    this.#end('disposed');
  }

  #end(reason: ViewMountFailure): void {
    this.#drawn.reject(refusal(reason));
    this.#stage.dispose();
    this.surface.dispose();
  }
}
