/*
 * Routes a plugin worker's view messages to the facet that serves them, and keeps those facets in
 * step with the plugin's mounted surfaces. A message goes to the first joined facet with a handler
 * for its type, while mounts, failures and settings reach the facets through `#tell`. `ViewMounts`
 * holds the mount state and `ViewNames` the payloads that a mount needs. Once `dispose` has set
 * the flag, messages, gestures and new mounts are turned away, and the teardown still walks the
 * same facets.
 */
import type { ActionSlotClass } from '#contracts/plugin-api/contracts/action-slots.ts';
import type { PluginWorkerClientMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import type { PluginConfig } from '../../internals.ts';
import { WorkerViewDialog } from '../dialogs/view-dialog.ts';
import { ViewPanels } from '../panels/view-panels.ts';
import type { PluginViewSurfacePorts, ViewSurface } from '../surface/contract.ts';
import type {
  ViewHost,
  ViewHostFacet,
  ViewHostFacets,
  ViewHostHold,
  ViewHostMessage,
  ViewMount,
  WorkerViewHostPorts,
} from './contract.ts';
import { MAX_VIEWS } from './limits.ts';
import { refusal } from './mount-deadlines.ts';
import { ViewMounts } from './mounts.ts';
import { ViewOverlays } from './overlays.ts';
import { ViewRequestTable, type ViewRequestOptions } from './request-table.ts';
import { beginViewGesture } from './view-events.ts';
import { ViewNames } from './view-names.ts';

/** The window's host of everything that one running plugin shows. */
export class WorkerViewHost implements ViewHost {
  readonly ports: WorkerViewHostPorts;
  readonly names = new ViewNames();
  readonly facets: ViewHostFacets = {};
  readonly dialog: WorkerViewDialog;
  readonly #mounts: ViewMounts;
  /** In the order of joining. */
  readonly #joined: ViewHostFacet[];
  readonly #disposers: (() => unknown)[] = [];
  /**
   * Narrowed to size and disposal, so that tables with different answer types fit in one list.
   */
  readonly #tables: Pick<ViewRequestTable<unknown>, 'size' | 'dispose'>[] = [];
  #disposal: Promise<void> | undefined;
  #disposed = false;

  constructor(ports: WorkerViewHostPorts) {
    // The callback reads `#joined`, which is set last in this constructor, so it must not run
    // before the constructor ends.
    const mounts = new ViewMounts(ports, (viewId) => {
      this.#tell((facet) => facet.failed?.(viewId));
      ports.holdsChanged?.();
    });
    // Ports and mounts are set before `this` goes to the dialog, panels and overlays, so they can
    // be read from there. `join` would still throw at that point.
    this.ports = ports;
    this.#mounts = mounts;
    this.dialog = new WorkerViewDialog(this);
    const messages: ViewHostFacet['messages'] = {
      'view-ops': (message) => mounts.applyWorkerViewPublication(message),
      'view-mount-result': (message) => mounts.mountAnswered(message),
      'view-event-result': (message) => mounts.events.settle(message),
    };
    // The order counts: the first handler for a message type wins, while in `mount` a later
    // facet's surface ports overwrite earlier ones.
    this.#joined = [{ messages }, new ViewPanels(this), new ViewOverlays(this), this.dialog];
  }

  get disposed(): boolean {
    return this.#disposed;
  }

  get surfaces(): ReadonlyMap<string, ViewSurface> {
    return this.#mounts.surfaces;
  }

  join<Name extends keyof ViewHostFacets>(name: Name, facet: NonNullable<ViewHostFacets[Name]>): void {
    this.facets[name] = facet;
    this.#joined.push(facet);
  }

  /** Takes a view message that has passed its check. */
  receive(message: PluginWorkerClientMessage): void {
    if (this.#disposed) return;
    const { pluginId } = this.ports;
    const { type } = message;
    // The handler is taken off its table and called without a `this`, so it must not rely on one.
    const handle = this.#joined.find(({ messages }) => messages?.[type])?.messages?.[type];
    if (!handle) return this.ports.onViolation(`${pluginId}: this window does not serve "${type}"`);
    // `Promise.try` starts the handler at once and turns a throw into a rejection, so both kinds
    // of failure end as one violation. Nothing waits here, so slow handlers may overlap.
    Promise.try(handle as (message: PluginWorkerClientMessage) => unknown, message).catch((error: unknown) =>
      this.ports.onViolation(`${pluginId}: ${type} refused: ${pluginErrorText(error)}`),
    );
  }

  mount(viewId: string, container: HTMLElement, mount: ViewMount): ViewSurface {
    const payload = this.names.mountPayload(viewId);
    if (this.#disposed || !payload) throw new Error('invalid_view_id: the plugin has no such view');
    // The old surface goes before the limit is checked, so a plugin at `MAX_VIEWS` can still mount
    // one of its open views anew. The name stays bound and no `view-disposed` is posted.
    if (this.surfaces.has(viewId)) this.#removeSurface(viewId);
    if (this.surfaces.size >= MAX_VIEWS)
      throw new Error(`view_limit_exceeded: a plugin has at most ${MAX_VIEWS} views`);
    const facetPorts: Partial<PluginViewSurfacePorts> = {};
    for (const facet of this.#joined) Object.assign(facetPorts, facet.surfacePorts?.(viewId));
    const { surface, mountId } = this.#mounts.add(viewId, container, facetPorts);
    // Facets hear of the surface and the deadline is set before the worker gets the message, so
    // its answer finds both in place.
    this.#tell((facet) => facet.mounted?.(surface, mount));
    this.#mounts.deadlines.watch(viewId);
    // `documents` travels inside `instance`, and the rest of the mount lies flat in the message.
    // Without documents the key is absent.
    const { documents, ...place } = mount;
    const instance = { ...payload, ...(documents && { documents }) };
    this.ports.post({ type: 'view-mount', viewId, mountId, ...place, instance });
    return surface;
  }

  unmount(viewId: string): void {
    // Read before the removal, since afterwards the worker could not be told whether there was a
    // view to dispose of.
    const wasMounted = this.surfaces.has(viewId);
    this.#mounts.silence(viewId);
    this.names.release(viewId);
    this.#tell((facet) => facet.unmounting?.(viewId));
    this.#removeSurface(viewId);
    if (wasMounted) this.ports.post({ type: 'view-disposed', viewId });
    this.ports.holdsChanged?.();
  }

  ownsLiveView(viewId: string): boolean {
    return !this.#disposed && this.#mounts.get(viewId)?.isLive === true;
  }

  whenDrawn(viewId: string): Promise<void> {
    return this.#mounts.get(viewId)?.drawn ?? Promise.reject(refusal('disposed'));
  }

  async whenApplied(viewId: string): Promise<ViewSurface> {
    // Remembered across the wait: if the view is mounted anew meanwhile, the id leads to another
    // surface and the comparison below fails.
    const surface = this.surfaces.get(viewId);
    const isApplied = await this.#mounts.whenApplied(viewId).then(
      () => true,
      () => false,
    );
    if (surface && surface === this.surfaces.get(viewId) && isApplied && this.ownsLiveView(viewId)) return surface;
    throw new Error('invalid_view_id: no live view of this plugin has that id');
  }

  register(release: (() => unknown) | { dispose(): void }): void {
    const run = typeof release === 'function' ? release : () => release.dispose();
    // After disposal the list has been emptied for good, so a late release runs at once or it
    // would never run.
    if (this.#disposed) this.#attempt('view registration cleanup', run);
    else this.#disposers.push(run);
  }

  requestTable<Answer>(options: ViewRequestOptions): ViewRequestTable<Answer> {
    const table = new ViewRequestTable<Answer>(this.ports.clock, options);
    this.#tables.push(table);
    return table;
  }

  postGesture(message: ViewHostMessage, slots?: readonly ActionSlotClass[]): void {
    if (this.#disposed) return;
    beginViewGesture(this.ports, slots);
    this.ports.post(message);
  }

  capacityHolds(): ViewHostHold[] {
    // A set, because several sources may name the same hold. The result has a fixed order: a
    // facet's `call` and one open surface give `view`, `call`.
    const held = new Set(this.#joined.flatMap((facet) => facet.holds?.() ?? []));
    if (this.surfaces.size > 0) held.add('view');
    if (this.#disposers.length > 0) held.add('provider');
    if (this.#mounts.deadlines.hasPending || this.#tables.some(({ size }) => size > 0)) held.add('call');
    return (['view', 'provider', 'call'] as const).filter((hold) => held.has(hold));
  }

  adoptPluginConfig(settings: PluginConfig): void {
    if (!this.#disposed) this.#tell((facet) => facet.adoptPluginConfig?.(settings));
  }

  /** Never fails. */
  dispose(): Promise<void> {
    // The teardown runs synchronously up to its first await, before `#disposal` is assigned. A
    // release that calls `dispose` in that stretch gets a resolved promise, not the one of the
    // whole teardown.
    if (this.#disposed) return this.#disposal ?? Promise.resolve();
    this.#disposed = true;
    return (this.#disposal = this.#tearDown());
  }

  async #tearDown(): Promise<void> {
    this.#attempt('view cleanup', () => this.#mounts.stop());
    // Last registered, first released: a, b, c end as c, b, a.
    for (const release of this.#disposers.splice(0).reverse()) this.#attempt('view registration cleanup', release);
    for (const facet of this.#joined) {
      try {
        // Awaited one by one while the surfaces still exist. A failure is logged and the next
        // facet closes all the same.
        await facet.closing?.();
      } catch (error) {
        console.error(`[plugin ${this.ports.pluginId}] tab close failed:`, error);
      }
    }
    for (const viewId of this.surfaces.keys()) this.#removeSurface(viewId);
    this.#tell((facet) => facet.dispose?.());
    for (const table of this.#tables) table.dispose();
    this.names.clear();
  }

  /**
   * Each step has its own guard, so a failing one does not skip the rest. The view's refs are
   * closed last, after the facets have let go of it.
   */
  #removeSurface(viewId: string): void {
    this.#attempt('view cleanup', () => this.#mounts.silence(viewId));
    this.#attempt('view cleanup', () => this.#mounts.remove(viewId));
    this.#tell((facet) => facet.unmounted?.(viewId));
    this.#attempt('view cleanup', () => this.ports.refs.closeRetentionScope('view', viewId));
  }

  #tell(tell: (facet: ViewHostFacet) => void): void {
    for (const facet of this.#joined) this.#attempt('view host step', () => tell(facet));
  }

  /**
   * Catches what is thrown synchronously, not a rejected promise, which is why `closing` has its
   * own awaited `try`.
   */
  #attempt(what: string, step: () => unknown): void {
    try {
      step();
    } catch (error) {
      console.error(`[plugin ${this.ports.pluginId}] ${what} failed:`, error);
    }
  }
}
