import { isPluginId } from '../../../plugin-api/contracts/identity.ts';
import { isPluginContainerClaim, isPluginContainerId } from '../../../plugin-api/workers/container.ts';
import { request } from '../channel.ts';
import { finiteNumber, having, optional, text, wholeNumber } from '../checks.ts';
import { pluginPrincipal, type PluginPrincipal } from '../principal.ts';

const claim = having(text(), isPluginContainerClaim, 'must be a claim');
const containerId = having(text(), isPluginContainerId, 'must be a container id');
const pluginId = having(text(), isPluginId, 'must be a plugin id');

/** The services that plugins offer each other, which the host process serves. */
export const pluginServiceSessionChannels = {
  /** The plugin has activated, and others may use what it provides. False for a session that is not there yet. */
  pluginServiceCommit: request<
    (principal: PluginPrincipal, sessionId: string, generation: string, deadlineAt?: number) => boolean
  >('plugins:service-commit', [pluginPrincipal, containerId, claim, optional(finiteNumber({ min: 0 }))]),
  /** The person's choice among the providers that they were shown, for a plugin that is held until then. */
  pluginServiceChoose: request<
    (consumerId: string, requirementId: string, coordinate: string, revision: number) => void
  >('plugins:service-choose', [
    pluginId,
    text({ min: 1, max: 128 }),
    text({ min: 1, max: 512 }),
    wholeNumber({ min: 0 }),
  ]),
};
