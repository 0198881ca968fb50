/** What a plugin declares to hold sessions with the agent tools: one operation for each, and its profile. */
import { pluginNativeAuthorityDigest } from '#contracts/plugin-api/native/authority-digest.ts';
import type { PluginNativeOperations } from '#contracts/plugin-api/native/operations/vocabulary.ts';
import {
  PLUGIN_NATIVE_SESSION_PROTOCOL,
  type PluginNativeProfile,
} from '#contracts/plugin-api/native/profile-vocabulary.ts';
import { QUIET_AUTHORITY } from '#contracts/plugin-api/native/testing.ts';
import type { AgentToolName } from './tools.ts';

/**
 * Builds both halves of a plugin's native declaration for four agent tools: the operations with
 * their argument templates, and the profile rows that they name. Both lists take the profile id
 * from the same function, which is what keeps them matched. Only the claude operation takes
 * parameters, and its arguments depend on the gateway choice; the other three have fixed ones.
 */
const CLAUDE_STREAMS = [
  ['-p', '--input-format', 'stream-json', '--output-format', 'stream-json'],
  ['--verbose', '--include-partial-messages'],
].flat();

const literals = (...values: readonly string[]) => values.map((literal) => ({ literal }));
/**
 * Both parts make one argument: with resumeSession `abc` it reads `--resume=abc`.
 */
const resume = { join: [{ literal: '--resume=' }, { param: 'resumeSession' }] };
/** The servers that the person registered for the tool. */
const servers = { join: [{ literal: '--mcp-config=' }, { param: 'mcpConfig' }] };
const mcpConfig = { name: 'mcpConfig', type: 'text', optional: true } as const;
const resumeSession = { name: 'resumeSession', type: 'identifier', optional: true } as const;

export const agentProfileId = (tool: AgentToolName): string => `agent.session.${tool}`;

/**
 * Spread into each operation by `own`. The bound root and the discarded stderr are stated again in
 * the profile below, so change them together.
 */
const SHARED = {
  effect: 'external',
  cwd: 'bound-root',
  stdin: 'interactive-text',
  stdout: { mode: 'text-stream-data' },
  stderr: { mode: 'discard' },
} as const;

/** With `gateway`, Claude asks for permission through the session's tool gateway. */
export function agentSessionOperations({ gateway = false } = {}): PluginNativeOperations {
  const own = (tool: AgentToolName) => ({ ...SHARED, id: `session.${tool}`, tool, profile: agentProfileId(tool) });
  const server = '{"mcpServers":{"vorn":{"type":"http","url":"';
  // The single quotes keep `${...}` as plain text, so the token itself stays out of the arguments;
  // the binding below puts it into the environment under that same name.
  const headers = '","headers":{"Authorization":"Bearer ${VORN_TASK_GATEWAY_TOKEN}"}}}}';
  // The literal `--mcp-config` comes last because the joined JSON after it is its value. That JSON
  // takes the place of the registered servers, so `mcpConfig` is a parameter only without the
  // gateway.
  const claude = gateway
    ? {
        argv: [
          ...literals(...CLAUDE_STREAMS, '--permission-prompt-tool', 'mcp__vorn__request_permission', '--mcp-config'),
          { join: [{ literal: server }, { param: 'gatewayUrl' }, { literal: headers }] },
          resume,
        ],
        params: [resumeSession, { name: 'gatewayUrl', type: 'url' } as const],
        bindings: [{ id: 'gatewayToken', kind: 'secret', sink: 'env', env: 'VORN_TASK_GATEWAY_TOKEN' } as const],
      }
    : {
        argv: [...literals(...CLAUDE_STREAMS, '--permission-prompt-tool', 'stdio'), resume, servers],
        params: [resumeSession, mcpConfig],
      };
  return {
    tools: (['claude', 'codex', 'copilot', 'zuzu'] as const).map((id) => ({ id, command: id })),
    operations: [
      { ...own('claude'), ...claude },
      { ...own('codex'), argv: literals('app-server') },
      { ...own('copilot'), argv: literals('--acp') },
      { ...own('zuzu'), argv: literals('--acp') },
    ],
  };
}

export function agentSessionProfiles(): PluginNativeProfile[] {
  const profile = {
    ...QUIET_AUTHORITY,
    launchEnvironment: 'interactive-user-profile',
    workingDirectory: 'bound-root',
    childProcesses: 'interactive-tool-owned',
    network: { mode: 'interactive-tool-owned' },
    output: { stdout: 'projected-data', stderr: 'discard' },
    sessionProtocol: PLUGIN_NATIVE_SESSION_PROTOCOL,
  } as const;
  return (['claude', 'codex', 'copilot', 'zuzu'] as const).flatMap((tool) =>
    (['darwin', 'linux', 'win32'] as const).map((platform) => {
      // The digest covers id, platform, surface and profile, so it is worked out before it joins
      // the row. Four tools on three platforms make twelve rows.
      const row = { id: agentProfileId(tool), platform, surface: 'agent-session', profile } as const;
      return { ...row, authorityDigest: pluginNativeAuthorityDigest(row) };
    }),
  );
}
