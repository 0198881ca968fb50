import { terminalChannels } from '#contracts/shared/channels/terminal.ts';
import { composeWorkspace } from './compose-workspace.ts';
import type { HostServices } from './feature.ts';
import type { HostFeatures } from './host-features.ts';

/**
 * The features of the host, one statement each. `lazy` is the rule; `join` is for what the first frame needs, and for
 * a thin registration whose `provides` or `onStarted` must be there before its first use. Both answer the feature, to
 * be handed to a later one.
 */
export function joinFeatures(features: HostFeatures, host: HostServices): void {
  features.join(composeWorkspace(host, features.project));
  features.lazy([terminalChannels], async (host) => (await import('./compose-terminals.ts')).composeTerminals(host));
}
