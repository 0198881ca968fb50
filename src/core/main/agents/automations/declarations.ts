/** Automations and wake-ups as the background tasks that the schedules run. */
import { hash } from 'node:crypto';

import { AGENT_AUTOMATION_INSTALLATION } from '#contracts/plugin-api/agents/automations/limits.ts';
import type { AgentAutomation } from '#contracts/plugin-api/agents/automations/records.ts';
import type { AgentWakeupRecord } from '#contracts/plugin-api/agents/automations/views.ts';
import { PLUGIN_BACKGROUND_TASK_LIMITS as LIMITS } from '#contracts/plugin-api/schedules/tasks.ts';
import type { PluginScheduleDeclaration } from '../../scheduling/schedule-declaration.ts';
import { parseAutomationSchedule } from './document.ts';

/**
 * Builds the schedule declarations for automations and wake-ups on one common part, so that they
 * differ only in task id, digest, interval and timing. The results depend on the input alone: the
 * same catalogue key gives the same task id, which is how the host finds the consent for a
 * delivered run.
 */
const COMMON = {
  installationId: AGENT_AUTOMATION_INSTALLATION,
  pluginId: 'agent-automations',
  scope: 'project',
  catchUp: { mode: 'one', maxLatenessMinutes: LIMITS.maxLatenessMinutes },
  timeoutMs: LIMITS.maxTimeoutMs,
  operations: [],
} as const;

/**
 * The hash can't be turned back into a key, so the host hashes the key of each consent until one
 * matches.
 */
export function automationTaskId(catalogKey: string): string {
  return `automation-${hash('sha256', catalogKey)}`;
}

export function automationScheduleDeclaration(
  catalogKey: string,
  { schedule, digest }: Pick<AgentAutomation, 'schedule' | 'digest'>,
): PluginScheduleDeclaration {
  const { intervalMinutes: minutes, ...timing } = parseAutomationSchedule(schedule);
  // A schedule of 30 minutes gives 30 for all three, which leaves no other interval in range.
  const intervalMinutes = { min: minutes, suggested: minutes, max: minutes };
  return { ...COMMON, taskId: automationTaskId(catalogKey), declarationDigest: digest, intervalMinutes, ...timing };
}

export function wakeupScheduleDeclaration(
  wakeup: Pick<AgentWakeupRecord, 'id' | 'taskId' | 'projectKey' | 'atMs' | 'reason' | 'prompt'>,
): PluginScheduleDeclaration {
  const { id, taskId, projectKey, atMs, reason, prompt } = wakeup;
  // The members are listed anew because their order is part of the digest, and so that other
  // members of the record stay out of it.
  const digest = hash('sha256', JSON.stringify({ id, taskId, projectKey, atMs, reason, prompt }));
  return {
    ...COMMON,
    taskId: id,
    declarationDigest: `sha256:${digest}`,
    intervalMinutes: { min: 1, suggested: 1, max: 1 },
    timing: { kind: 'once', atMs },
  };
}
