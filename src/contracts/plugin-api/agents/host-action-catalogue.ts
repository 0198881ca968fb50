/** The actions that the product itself offers to agents, as the host hands them to a window. */
import { isPluginId, PLUGIN_MANIFEST_MAX_BYTES } from '../contracts/identity.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';
import { listOf, oneOf, shape, type Tested } from '../workers/argument-primitives/shapes.ts';

export const HOST_ACTION_CATALOGUE_FORMAT = 'vorn.host-action-catalogue@1';
const MAX_HOST_ACTIONS = 256;

const isCatalogue = shape({
  format: oneOf(HOST_ACTION_CATALOGUE_FORMAT),
  provider: isPluginId,
  actions: listOf(isRecord, 1, MAX_HOST_ACTIONS),
});
export type HostActionCatalogue = Tested<typeof isCatalogue>;

/** Throws for any other text. */
export function parseTrustedHostActionCatalogue(text: unknown): HostActionCatalogue {
  const fits = typeof text === 'string' && text.length <= PLUGIN_MANIFEST_MAX_BYTES;
  const catalogue: unknown = fits ? JSON.parse(text) : null;
  if (!isCatalogue(catalogue)) throw new Error('host_action_catalogue_invalid');
  return catalogue;
}
