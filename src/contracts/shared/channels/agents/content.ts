/**
 * What a plugin that runs agents attaches to their tasks. The host checks whose call it is, and keeps the content under
 * the plugin, the task and the window's project. A refusal's message is its code.
 */
import { isPluginOpaqueRef, type PluginRef } from '../../../plugin-api/contracts/refs.ts';
import {
  AI_TASK_CONTENT_LIMITS,
  isTaskContentBlobId,
  isTaskContentDigest,
  isTaskContentMediaType,
  isTaskContentSlot,
  isTaskContentTrust,
  validateTaskContentEntry,
  type TaskContentRow,
} from '../../ai-tasks/content.ts';
import { isAgentTaskId } from '../../ai-tasks/values.ts';
import { bulkRequest, request } from '../channel.ts';
import { either, longText, nullable, oneOf, proved, record, type Check } from '../checks.ts';
import type { LongText } from '../long-text.ts';
import { pluginPrincipal as principal, type PluginPrincipal as Principal } from '../principal.ts';

/** A resource that the plugin holds, or a text. Never a path. */
export type AgentContentSource =
  | { readonly kind: 'resource'; readonly resource: PluginRef }
  | { readonly kind: 'text'; readonly text: LongText };

export interface AgentContentFacts {
  readonly trust: TaskContentRow['trust'];
  readonly mediaType: string;
  /** The SHA-256 that the bytes must have. */
  readonly digest: string;
}

const taskId = proved(isAgentTaskId, 'the id of a task');
const source: Check<AgentContentSource> = either(
  record({ kind: oneOf('resource'), resource: proved(isPluginOpaqueRef, 'a ref') }),
  record({ kind: oneOf('text'), text: longText(AI_TASK_CONTENT_LIMITS.textBytes) }),
);
const facts: Check<AgentContentFacts> = record({
  trust: proved(isTaskContentTrust, 'a class of trust'),
  mediaType: proved(isTaskContentMediaType, 'a media type'),
  digest: proved(isTaskContentDigest, 'a SHA-256 digest'),
});

type ForTask<Rest extends unknown[], Answer> = (principal: Principal, taskId: string, ...rest: Rest) => Answer;

export const agentContentChannels = {
  /** Answers the row by which the task's ledger is to know the content. */
  agentContentStage: bulkRequest<
    ForTask<[source: AgentContentSource, slot: string, facts: AgentContentFacts], TaskContentRow>
  >('agent-content:stage', [principal, taskId, source, proved(isTaskContentSlot, 'a slot'), facts]),
  /** Answers a resource of the calling window, which can only be read. */
  agentContentOpen: request<ForTask<[row: TaskContentRow], PluginRef>>('agent-content:open', [
    principal,
    taskId,
    proved(validateTaskContentEntry, 'a content row'),
  ]),
  /** Drops one reference to a blob; with null, all that the task has. */
  agentContentRelease: request<ForTask<[blobId: string | null], void>>('agent-content:release', [
    principal,
    taskId,
    nullable(proved(isTaskContentBlobId, 'the id of a blob')),
  ]),
};
