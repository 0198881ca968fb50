/*
 * Keeps the visual mounts of one view by node id and stands between them and the session host. An
 * applied node either updates its mount or gets a new one, and the mount asks the host for a
 * session by itself. Events come back through one shared subscription, find their mount by session
 * id, and end as a status change there or as a post to the plugin.
 */
import type { ActionSlotClass } from '#contracts/plugin-api/contracts/action-slots.ts';
import type { PluginViewEventData } from '#contracts/plugin-api/views/operations/events.ts';
import { isPluginVisualEventEnvelope } from '#contracts/plugin-api/views/visuals/value-shape.ts';
import type { VisualProps, VisualSessionEvent } from './contract.ts';
import { VisualMount, type VisualMountPorts } from './visual-mount.ts';

export interface ViewVisualsOptions extends VisualMountPorts {
  post(nodeId: number, data: PluginViewEventData, actionSlots: readonly ActionSlotClass[]): void;
  /** What the plugin's listener on the node declared. */
  appliedSlots?(nodeId: number): readonly ActionSlotClass[] | undefined;
}

/** The visuals of one view. The window never runs their code: it says where they lie and passes their events on. */
export class ViewVisuals {
  readonly #options: ViewVisualsOptions;
  readonly #mounts = new Map<number, VisualMount>();
  #unsubscribe: (() => void) | undefined;
  #disposed = false;

  constructor(options: ViewVisualsOptions) {
    this.#options = options;
  }

  has(nodeId: number): boolean {
    return this.#mounts.has(nodeId);
  }

  apply(nodeId: number, element: HTMLElement, props: VisualProps): void {
    if (this.#disposed) return;
    const present = this.#mounts.get(nodeId);
    if (present?.takes(props)) return present.update(props);
    this.close(nodeId);
    // The first mount subscribes for its successors too; the subscription then stays until
    // dispose, even while no mount is left.
    this.#unsubscribe ??= this.#options.host.onEvent((event) => this.#receive(event));
    const mount = new VisualMount(nodeId, element, props, this.#options, () => this.close(nodeId));
    this.#mounts.set(nodeId, mount);
    mount.refresh();
  }

  close(nodeId: number): void {
    const mount = this.#mounts.get(nodeId);
    this.#mounts.delete(nodeId);
    mount?.close();
  }

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    for (const nodeId of this.#mounts.keys()) this.close(nodeId);
    this.#unsubscribe?.();
  }

  #receive(event: VisualSessionEvent): void {
    // A mount has an id only from a successful open until it retires or fails, so an event that
    // comes outside that time is dropped.
    const mount = this.#mounts.values().find(({ sessionId }) => sessionId === event.sessionId);
    if (!mount) return;
    if (event.status) return mount.changeStatus(event);
    const { payload, actionSlots = [] } = event;
    if (!isPluginVisualEventEnvelope(payload)) return;
    const declared = this.#options.appliedSlots?.(mount.nodeId) ?? [];
    // With clipboard declared, an event that brings clipboard and dialog keeps clipboard; with
    // nothing declared it keeps none.
    const kept = actionSlots.filter((slot) => declared.includes(slot));
    this.#options.post(mount.nodeId, { visual: payload }, kept);
  }
}
