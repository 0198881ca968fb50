import { mintPluginViewRuntimeId } from '#contracts/plugin-api/views/ids.ts';
import { freezeState, type PluginViewParams } from '#contracts/plugin-api/views/state.ts';
import type { PluginViewMountInstance } from '#contracts/plugin-api/workers/argument-primitives/views.ts';

/** The ids by which one generation of a plugin knows its views. */
export class ViewNames {
  readonly #instances = new Map<string, PluginViewMountInstance>();

  /** Names a view that is not restored. */
  mint(_templateId: string, params: PluginViewParams = {}): string {
    const viewId = mintPluginViewRuntimeId();
    const restore = { enabled: false } as const;
    this.#instances.set(viewId, { viewId, params: freezeState(params), paramsRevision: 0, restore });
    return viewId;
  }

  /** What the view is told of itself when it is mounted. */
  mountPayload(viewId: string): PluginViewMountInstance | undefined {
    return this.#instances.get(viewId);
  }

  release(viewId: string): void {
    this.#instances.delete(viewId);
  }

  clear(): void {
    this.#instances.clear();
  }
}
