import type {
  PluginContainerCapacityReport,
  PluginContainerContainment,
  PluginContainerOpenAnswer,
} from '../../../plugin-api/workers/container-reports.ts';
import { PLUGIN_CONTAINER_HOLDS, type PluginContainerHold } from '../../../plugin-api/workers/container-session.ts';
import { isPluginContainerClaim, isPluginContainerId } from '../../../plugin-api/workers/container.ts';
import { request } from '../channel.ts';
import { having, list, oneOf, text } from '../checks.ts';
import { pluginPrincipal, type PluginPrincipal } from '../principal.ts';

const claim = having(text(), isPluginContainerClaim, 'must be a claim');
const containerId = having(text(), isPluginContainerId, 'must be a container id');
const holds = list(oneOf(...PLUGIN_CONTAINER_HOLDS), PLUGIN_CONTAINER_HOLDS.length);

export const pluginContainerChannels = {
  /**
   * The session's ports come as a window message with this claim (`PLUGIN_CONTAINER_WINDOW_MESSAGE`), before or after
   * the answer, and only with a success. The claim is the session's generation.
   */
  pluginContainerOpen: request<(principal: PluginPrincipal, claim: string) => PluginContainerOpenAnswer>(
    'plugin-container:open',
    [pluginPrincipal, claim],
  ),
  /** What a session holds now; nothing when it is idle. Answers whether the host took the report. */
  pluginContainerHolds: request<
    (
      principal: PluginPrincipal,
      sessionId: string,
      generation: string,
      holds: readonly PluginContainerHold[],
    ) => boolean
  >('plugin-container:holds', [pluginPrincipal, containerId, claim, holds]),
  pluginContainerCapacity: request<() => PluginContainerCapacityReport>('plugin-container:capacity', [], {
    binding: 'window',
  }),
  /** False when it had stopped already. */
  pluginContainerStop: request<(containerId: string) => boolean>('plugin-container:stop', [containerId], {
    binding: 'window',
  }),
};

/** For automated end-to-end runs only: what is known of a container's walls, and a way to see its watchdog at work. */
export const pluginContainerProbeChannels = {
  /** Null when there is no such container. */
  automationContainerContainment: request<(containerId: string) => PluginContainerContainment | null>(
    'plugin-container:containment',
    [containerId],
    { binding: 'window' },
  ),
  /** Keeps the main thread of the container's page busy for a while. False when there is no such container. */
  automationContainerStall: request<(containerId: string) => boolean>('plugin-container:stall', [containerId], {
    binding: 'window',
  }),
};
