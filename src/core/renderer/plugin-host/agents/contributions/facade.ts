/*
 * Stands between the registry and its users. One part wraps it in a frozen object whose calls pass
 * an authorization check first; the other fetches the host's catalogue, parses it and hands the
 * actions over, provided the caller is still current.
 */
import { parseTrustedHostActionCatalogue } from '#contracts/plugin-api/agents/host-action-catalogue.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { PLUGIN_ACTIVATION_FACTS_FENCED } from '../../activation/contract.ts';
import type { AgentContributionRegistry } from './registry.ts';

export type AgentContributionsFacade = ReturnType<typeof createAgentContributionsFacade>;

/** The registry as one consumer may use it. `builtinOnly` throws that consumer's refusal. */
export function createAgentContributionsFacade(
  registry: AgentContributionRegistry,
  authorized: boolean,
  builtinOnly: () => never,
  includeHost = false,
) {
  // Asked at each call, so an unauthorized consumer can hold the facade and is refused on use.
  const open = (): AgentContributionRegistry => (authorized ? registry : builtinOnly());
  return Object.freeze({
    list: () => open().snapshot({ includeHost }),
    subscribe: (listener: () => void) => open().subscribe(listener),
    admitAction: (canonicalId: string) => open().admitAction(canonicalId),
    invoke: (...call: Parameters<AgentContributionRegistry['invoke']>) => open().invoke(...call),
  });
}

/** Brings the host's own actions into the window. One that is overtaken changes nothing. */
export async function adoptTrustedHostActions(
  api: Pick<HostApi, 'pluginsHostActions'>,
  registry: AgentContributionRegistry,
  isCurrent: () => boolean,
  signal?: AbortSignal,
): Promise<void> {
  const assertCurrent = (): void => {
    if (signal?.aborted || !isCurrent()) throw new Error(PLUGIN_ACTIVATION_FACTS_FENCED);
  };
  assertCurrent();
  const text = await api.pluginsHostActions();
  // The caller may have been overtaken while the host was answering, and a late catalogue must not
  // replace a newer one.
  assertCurrent();
  // `null` clears the host's actions. Parsing comes first, so a text that throws leaves the
  // registry as it was.
  registry.replaceHostActions(text === null ? [] : parseTrustedHostActionCatalogue(text).actions);
}
