import { request } from '../channel.ts';
import { text } from '../checks.ts';
import { pluginPrincipal as principal, type PluginPrincipal as Principal } from '../principal.ts';

const projection = text({ min: 1, max: 128 });

/** What a plugin gets of an agent tool's own configuration: a small value without the secrets, by a known id. */
export type AgentEnvironmentAnswer =
  | { readonly ok: true; readonly value: unknown }
  | { readonly ok: false; readonly code: string };

export const agentEnvironmentChannels = {
  agentEnvironmentProject: request<(principal: Principal, id: string) => AgentEnvironmentAnswer>(
    'agent-environment:project',
    [principal, projection],
  ),
  /** Where the file lies, for the window to open it. Null when there is none. */
  agentEnvironmentOpenLocation: request<(principal: Principal, id: string) => string | null>(
    'agent-environment:open-location',
    [principal, projection],
  ),
};
