/** The IDE's tools and checks for the attempts of agents' tasks. Only the product's own plugin that runs them may ask. */
import {
  isIdeCallId,
  isIdeToolAttempt,
  isIdeToolCall,
  isIdeVerificationRequest,
  type IdeToolAttempt,
  type IdeToolCall,
  type IdeToolRow,
  type IdeVerificationAnswer,
  type IdeVerificationRequest,
} from '../../../plugin-api/agents/ide-tools.ts';
import { validateAgentActionGraph } from '../../ai-tasks/graph.ts';
import type { IdeToolResult } from '../../ai-tasks/ide/tools.ts';
import { IDE_REFACTORING_LIMITS } from '../../ai-tasks/refactoring/limits.ts';
import { request } from '../channel.ts';
import type { Check } from '../checks.ts';
import { pluginPrincipal as principal, type PluginPrincipal as Principal } from '../principal.ts';

function proved<Value>(test: (value: unknown) => value is Value, name: string): Check<Value> {
  return (value, field) =>
    validateAgentActionGraph(value, IDE_REFACTORING_LIMITS.bytes) && test(value) ? null : `${field} must be ${name}`;
}

const attempt = proved(isIdeToolAttempt, 'an attempt');
const callId = proved(isIdeCallId, 'the id of a call');

export const agentIdeChannels = {
  agentIdeCatalogue: request<(principal: Principal, attempt: IdeToolAttempt) => readonly IdeToolRow[]>(
    'agent-ide:catalogue',
    [principal, attempt],
  ),
  /** A tool's own failure is part of its result. It rejects where the call may not be served at all. */
  agentIdeInvoke: request<(principal: Principal, callId: string, call: IdeToolCall) => IdeToolResult>(
    'agent-ide:invoke',
    [principal, callId, proved(isIdeToolCall, 'a call of a tool')],
  ),
  /** Of a tool or of a check. Answers whether it still ran. */
  agentIdeCancel: request<(principal: Principal, callId: string) => boolean>('agent-ide:cancel', [principal, callId], {
    binding: 'window',
  }),
  agentIdeVerify: request<
    (principal: Principal, callId: string, request: IdeVerificationRequest) => IdeVerificationAnswer
  >('agent-ide:verify', [principal, callId, proved(isIdeVerificationRequest, 'a request for a check')]),
};
