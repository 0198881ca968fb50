import type { ActionSlotClass } from '#contracts/plugin-api/contracts/action-slots.ts';
import {
  actionSlotAuthorities,
  viewListenerActionSlots,
} from '#contracts/plugin-api/packages/contributions/commands.ts';
import type { PluginWorkerRecord } from '../feature.ts';

export const PLUGIN_NOT_RUNNING = 'The plugin is no longer running';

/** How a bridge tells its plugin what the person does. */
export interface WorkerLink {
  readonly post: PluginWorkerRecord['post'];
  /** With those of the slots that the plugin may hold. An action that gets no gesture is still reported. */
  readonly beginGesture: (actionSlots: readonly ActionSlotClass[] | undefined) => void;
}

export function workerLinkOf(worker: PluginWorkerRecord): WorkerLink {
  const { actions, manifest } = worker;
  return {
    post: (message) => worker.post(message),
    beginGesture(actionSlots) {
      try {
        actions.beginGesture(viewListenerActionSlots({ actionSlots }, actionSlotAuthorities(manifest)));
      } catch (error) {
        actions.endGesture();
        console.warn(`[plugin ${worker.id}] an action got no gesture:`, error);
      }
    },
  };
}
