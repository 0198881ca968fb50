/**
 * Automations and wake-ups, for the plugin that runs agents. The host asks for work with an event, whose ticket one
 * plugin may claim once; what it did comes back as a task's result.
 */
import {
  isAutomationCode,
  isAutomationDigest,
  isAutomationInvocationId,
  isAutomationTaskId,
  isAutomationTicket,
  isAutomationViewId,
  isAutomationWakeupId,
} from '../../../plugin-api/agents/automation-validators.ts';
import {
  isAutomationSessionIdentity,
  isAutomationTaskResult,
  isScheduleWakeupInput,
  type AutomationSessionIdentity,
  type AutomationTaskResult,
  type ScheduleWakeupInput,
} from '../../../plugin-api/agents/automations/records.ts';
import type {
  AgentAutomationRun,
  AgentAutomationView,
  AgentWakeupRecord,
  AutomationInvocationClaim,
} from '../../../plugin-api/agents/automations/views.ts';
import { event, request } from '../channel.ts';
import { proved } from '../checks.ts';
import { pluginPrincipal as principal, type PluginPrincipal as Principal } from '../principal.ts';

const invocation = proved(isAutomationInvocationId, 'the id of an invocation');
const code = proved(isAutomationCode, 'the code of a failure');
const view = proved(isAutomationViewId, 'the id of an automation');

export const agentAutomationChannels = {
  agentAutomations: {
    forPrincipal: {
      list: request<(principal: Principal) => AgentAutomationView[]>('agent-automations:list', [principal]),
      history: request<(principal: Principal) => AgentAutomationRun[]>('agent-automations:history', [principal]),
      /** Asks the person, about exactly this definition. Null when they decline. */
      enable: request<(principal: Principal, id: string, digest: string) => AgentAutomationView | null>(
        'agent-automations:enable',
        [principal, view, proved(isAutomationDigest, 'the digest of a definition')],
      ),
      disable: request<(principal: Principal, id: string) => void>('agent-automations:disable', [principal, view]),
      wakeups: request<(principal: Principal, taskId: string) => AgentWakeupRecord[]>('agent-automations:wakeups', [
        principal,
        proved(isAutomationTaskId, 'the id of a task'),
      ]),
      /** The session must be the caller's own. */
      scheduleWakeup: request<
        (principal: Principal, session: AutomationSessionIdentity, input: ScheduleWakeupInput) => AgentWakeupRecord
      >('agent-automations:schedule-wakeup', [
        principal,
        proved(isAutomationSessionIdentity, 'a session'),
        proved(isScheduleWakeupInput, 'a wake-up'),
      ]),
      cancelWakeup: request<(principal: Principal, id: string) => void>('agent-automations:cancel-wakeup', [
        principal,
        proved(isAutomationWakeupId, 'the id of a wake-up'),
      ]),
      claim: request<(principal: Principal, ticket: string) => AutomationInvocationClaim>('agent-automations:claim', [
        principal,
        proved(isAutomationTicket, 'a ticket'),
      ]),
      result: request<(principal: Principal, id: string, result: AutomationTaskResult) => void>(
        'agent-automations:result',
        [principal, invocation, proved(isAutomationTaskResult, 'the result of a task')],
      ),
      fail: request<(principal: Principal, id: string, code: string) => void>('agent-automations:fail', [
        principal,
        invocation,
        code,
      ]),
    },
    /** The window has no single plugin that could take it. */
    refuse: request<(id: string, code: string) => void>('agent-automations:refuse', [invocation, code]),
    onInvoke: event<{ readonly id: string; readonly ticket: string }>('agent-automations:invoke'),
    onCancel: event<string>('agent-automations:cancel'),
    onFinished: event<string>('agent-automations:finished'),
    onChanged: event<void>('agent-automations:changed'),
  },
};
