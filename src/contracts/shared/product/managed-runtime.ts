/** What plugins and the host agree on about the agent runtime that the product runs itself. */

/**
 * Plugins address the runtime here, and the host routes the request. The name can never resolve, so that a request which
 * misses its route reaches nobody.
 */
export const MANAGED_AGENT_RUNTIME_ORIGIN = 'http://managed-agent-runtime.invalid';

export function isManagedAgentRuntimeUrl(url: string): boolean {
  return URL.parse(url)?.origin === MANAGED_AGENT_RUNTIME_ORIGIN;
}

/** The headers of a request to the runtime. Those with which a plugin could name a directory or another login go. */
export function managedAgentRuntimeHeaders(
  given: Readonly<Record<string, string>> | undefined,
  route: Readonly<Record<string, string>>,
): Record<string, string> {
  const own = Object.entries(given ?? {}).filter(
    ([name]) => !/^(?:authorization$|cookie$|host$|x-opencode-)/i.test(name),
  );
  return { ...Object.fromEntries(own), ...route };
}

/** The credential of an attempt at the machine gateway. Only the attempt's own start may carry it. */
export const TASK_GATEWAY_VARIABLE = 'VORN_TASK_GATEWAY_AUTHORIZATION';

/** The variables that the runtime gets, and that its configuration may refer to. */
export const MANAGED_AGENT_RUNTIME_SECRET_ENV: readonly string[] = Object.freeze([
  TASK_GATEWAY_VARIABLE,
  'VORN_MCP_URL',
  'VORN_MCP_AUTHORIZATION',
  'VORN_MODEL_API_KEY',
  'VORN_MODEL_API_KEY_2',
  'VORN_MODEL_API_KEY_3',
  'VORN_MODEL_API_KEY_4',
]);

export interface ManagedRuntimeAttempt {
  readonly taskId: string;
  readonly attemptId: string;
  readonly generation: number;
}

/** Whose state a runtime keeps on disk: an attempt's, which goes with it, or the workspace's. */
export type ManagedRuntimeScope =
  | { readonly instanceId: string; readonly scope: 'attempt'; readonly attempt: ManagedRuntimeAttempt }
  | { readonly instanceId: string; readonly scope: 'workspace'; readonly attempt: null };

export interface ManagedRuntimeSecretRef {
  readonly key: string;
  readonly scope?: 'project' | 'machine';
}

export interface ManagedRuntimeStart {
  readonly configurationId: string;
  readonly owner: ManagedRuntimeScope;
  readonly profileId: string;
  /** In the runtime's own format. */
  readonly config: Readonly<Record<string, unknown>>;
  readonly imageInput?: boolean;
  readonly instructions: string;
  /** By the name of a variable. */
  readonly secrets?: Readonly<Record<string, ManagedRuntimeSecretRef>>;
  readonly taskGatewayCredential?: string;
}
