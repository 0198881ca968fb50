import { isBoolean } from './argument-primitives/primitives.ts';
import { oneOf, shape, type Tested } from './argument-primitives/shapes.ts';
import { isPluginContainerClaim, isPluginContainerId } from './container.ts';

export const PLUGIN_CONTAINER_BOOTSTRAP = 'vorn.container.bootstrap';

/**
 * The one window message that a container's loader gets, from the window itself and with the bootstrap port. The loader
 * listens for it in its first turn, and answers "loader-ready" on that port with the other three members.
 */
export const isPluginContainerBootstrap = shape({
  type: oneOf(PLUGIN_CONTAINER_BOOTSTRAP),
  containerId: isPluginContainerId,
  nonce: isPluginContainerClaim,
  sandboxed: isBoolean,
});
export type PluginContainerBootstrap = Tested<typeof isPluginContainerBootstrap>;
