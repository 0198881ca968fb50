/** How an agent tool is told to talk to a model through the person's own router. Its key travels in a secret slot. */
import type { StructuredSessionRoute } from '#contracts/shared/ai-tasks/session-models.ts';
import type { Environment } from '../../../platform/process/environment.ts';

interface RouteSupport {
  readonly protocols: readonly StructuredSessionRoute['protocol'][];
  readonly authModes: readonly StructuredSessionRoute['authMode'][];
  environment(endpoint: string, modelId: string): Environment;
}

const SUPPORT = new Map<string, RouteSupport>([
  [
    'claude',
    {
      protocols: ['anthropic-messages'],
      authModes: ['bearer', 'x-api-key'],
      environment: (endpoint, modelId) => ({
        // The tool adds the version itself.
        ANTHROPIC_BASE_URL: endpoint.replace(/\/v1$/, ''),
        ANTHROPIC_MODEL: modelId,
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      }),
    },
  ],
  // It takes its provider from its arguments.
  ['codex', { protocols: ['openai-responses'], authModes: ['bearer', 'none'], environment: () => ({}) }],
  [
    'copilot',
    {
      protocols: ['openai-chat-completions'],
      authModes: ['bearer', 'none'],
      environment: (endpoint, modelId) => ({
        COPILOT_PROVIDER_BASE_URL: endpoint,
        COPILOT_MODEL: modelId,
        COPILOT_OFFLINE: 'true',
      }),
    },
  ],
]);

/** Whether the tool can talk to such a router. */
export function sessionRouteSupported(
  providerId: string,
  { protocol, authMode }: Pick<StructuredSessionRoute, 'protocol' | 'authMode'>,
): boolean {
  const support = SUPPORT.get(providerId);
  return support !== undefined && support.protocols.includes(protocol) && support.authModes.includes(authMode);
}

export function sessionRouteEnvironment(providerId: string, route: StructuredSessionRoute): Environment {
  const endpoint = route.baseUrl.replace(/\/+$/, '');
  return SUPPORT.get(providerId)?.environment(endpoint, route.selection.modelId) ?? {};
}
