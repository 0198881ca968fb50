import {
  AGENT_TASK_EXECUTION_LIMITS,
  agentTaskExecutionAccess,
  agentTaskExecutionRequestIssue,
  executionRecordText,
  type AgentTaskExecutionOperation,
} from '#contracts/plugin-api/agents/tasks/execution.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { workspaceIdentifier } from '#core/shared/platform/workspace-identifier.ts';
import type { PlatformId } from '#core/shared/platform/workspace-path.ts';
import type { AgentTaskExecutionDelegate } from '../providers/execution-delegate.ts';
import type { AgentTaskIngress } from './ingress.ts';

export interface AgentTaskExecutionPorts {
  readonly pluginId: string;
  /** The plugin's access to tasks has ended. */
  closed(): boolean;
  /** Turns a refusal into the code that the plugin is told. */
  bounded<Value>(step: () => Value): Value;
  readonly ingress: Pick<AgentTaskIngress, 'authorizeOperation' | 'starts'>;
  readonly execution: AgentTaskExecutionDelegate | undefined;
}

/**
 * A request may name its workspace by a root of the plugin. It goes on with the workspace's identity, so that neither
 * the provider nor the host ever gets a path from a plugin.
 */
export async function withExecutionWorkspace(
  operation: string,
  request: unknown,
  locate: (root: unknown) => Promise<string>,
  platform: PlatformId | undefined,
): Promise<unknown> {
  async function identityOf(root: unknown): Promise<string> {
    const path = await Promise.try(() => locate(root)).catch(() => '');
    if (!path || !platform) throw new Error('workspace_root_invalid');
    return workspaceIdentifier(path, platform);
  }
  const memberOf = (name: string): Record<string, unknown> | null => {
    const member = isRecord(request) ? request[name] : undefined;
    return isRecord(member) && isRecord(member['workspace']) && member['workspace']['kind'] === 'root' ? member : null;
  };
  const spec = operation === 'create' ? memberOf('spec') : null;
  if (spec) {
    const { workspace, ...rest } = spec;
    const workspaceId = await identityOf((workspace as Record<string, unknown>)['root']);
    return { ...(request as object), spec: { ...rest, workspaceId } };
  }
  const inner = operation === 'admitAction' ? memberOf('request') : null;
  if (inner) {
    const { root, baseRevision = null } = inner['workspace'] as Record<string, unknown>;
    const workspace = { kind: 'workspace', workspaceId: await identityOf(root), baseRevision };
    return { ...(request as object), request: { ...inner, workspace } };
  }
  return request;
}

/** Has the one plugin that runs agents carry out an operation for another. Answers the record as text. */
export async function executeTaskCompatibility(
  ports: AgentTaskExecutionPorts,
  operation: string,
  request: unknown,
): Promise<string> {
  const { pluginId, bounded, ingress, execution } = ports;
  const known = operation as AgentTaskExecutionOperation;
  const assertOpen = (): void => {
    if (ports.closed()) throw new Error('task_access_undeclared');
  };
  assertOpen();
  const issue = agentTaskExecutionRequestIssue(pluginId, operation, request);
  if (issue !== null) throw new Error(issue);
  const access = agentTaskExecutionAccess(known, request);
  const authorize = (): void => bounded(() => ingress.authorizeOperation(pluginId, access));
  authorize();
  if (!execution) throw new Error('task_execution_unavailable');

  let grant: string | undefined;
  const issueGrant = (owner: string): string => (grant = bounded(() => ingress.starts.issue(pluginId, owner)));
  try {
    const startGrant = operation === 'admitAction' ? issueGrant : undefined;
    const answer = await execution.execute(pluginId, known, request, undefined, startGrant);
    if (!answer.ok) throw new Error(answer.reasonCode);
    // The person may have taken the access back while the provider worked.
    assertOpen();
    authorize();
    const text = executionRecordText(answer.value, AGENT_TASK_EXECUTION_LIMITS.responseBytes);
    if (text === null) throw new Error('task_execution_result_invalid');
    return text;
  } catch (error) {
    // One that was redeemed is gone already.
    if (grant !== undefined) ingress.starts.revoke(grant);
    throw error;
  }
}
