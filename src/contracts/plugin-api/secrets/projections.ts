/** What the host tells a window of the storage transactions that it runs for a plugin's session. */
import { isPluginId } from '../contracts/identity.ts';
import { oneOf, shape, type Tested } from '../workers/argument-primitives/shapes.ts';
import { isPluginContainerClaim } from '../workers/container.ts';
import { isPluginWorkerRpcRecord } from '../workers/values.ts';
import { isSecretDraftHandle } from './drafts.ts';

const session = { pluginId: isPluginId, generation: isPluginContainerClaim };

/** "staged": a transaction holds the draft. "returned": it gave it back. "released": the draft has ended. */
export const isPluginSecretDraftProjection = shape({
  ...session,
  handle: isSecretDraftHandle,
  state: oneOf('staged', 'returned', 'released'),
});
export type PluginSecretDraftProjection = Tested<typeof isPluginSecretDraftProjection>;

/** The plugin's settings after a commit. */
export const isPluginStorageSettingsProjection = shape({ ...session, settings: isPluginWorkerRpcRecord });
export type PluginStorageSettingsProjection = Tested<typeof isPluginStorageSettingsProjection>;
