/*
 * Shapes one server and its credential values into the object that a given agent's configuration
 * takes, choosing by transport first and by agent second. Local servers get all values as
 * environment variables, remote ones a bearer header.
 */
import type { McpRegistryAgent, McpRegistryServer } from '#contracts/shared/agent-registries/mcp-servers.ts';

type Values = Readonly<Record<string, string>>;

/** The server as an agent writes it in its own configuration, with these values of its credentials. */
export function mcpRegistryAgentEntry(
  { transport, command, args, url }: McpRegistryServer,
  agent: McpRegistryAgent,
  values: Values,
): Readonly<Record<string, unknown>> {
  const isOpencode = agent === 'opencode' || agent === 'vorn';
  if (transport === 'stdio') {
    return isOpencode
      ? { type: 'local', command: [command, ...args], environment: { ...values }, enabled: true }
      : { command, args: [...args], env: { ...values } };
  }
  // Just the first value is sent: `{ A: 'x', B: 'y' }` gives `Bearer x`. Without values, or with
  // an empty first one, the headers stay empty.
  const [token] = Object.values(values);
  const headers = token ? { Authorization: `Bearer ${token}` } : {};
  if (isOpencode) return { type: 'remote', url, headers, enabled: true };
  if (agent === 'gemini') return { httpUrl: url, headers };
  if (agent === 'codex') return { url, http_headers: headers };
  return { type: 'http', url, headers };
}
