/** What passes between host and window about automations: prompts that an agent runs on a schedule. */
import { utf8TextWithin } from '../../workers/argument-primitives/primitives.ts';
import {
  either,
  having,
  listOf,
  oneOf,
  optional,
  shape,
  textLike,
  wholeNumber,
  type Test,
  type Tested,
} from '../../workers/argument-primitives/shapes.ts';
import { AGENT_AUTOMATION_LIMITS as LIMITS } from './limits.ts';
import { parseAgentAutomationSchedule } from './schedule.ts';

const DEFAULT_TEXT_BYTES = 256;
const PATH_BYTES = 1024;

/** A text that isn't blank, of at most so many bytes. */
export function automationText(maxBytes: number = DEFAULT_TEXT_BYTES): Test<string> {
  return (value): value is string => utf8TextWithin(value, maxBytes) && value.trim() !== '';
}

const isName = automationText(128);
export const isAutomationAgentName = isName;
export const isAutomationId = textLike(/^[a-z0-9][a-z0-9_-]{0,63}$/, 64);
export const isAutomationTools = listOf(textLike(/^[a-zA-Z0-9_.:-]+$/, 128), 0, LIMITS.tools);
export const isAutomationWorkspaceMode = oneOf('isolated-worktree', 'read-only');

/** Relative, with "/" between its names, and never upwards. */
const isOutputPath = having(
  automationText(PATH_BYTES),
  (path) =>
    // eslint-disable-next-line no-control-regex -- these are what it refuses
    !/[:\\\0-\x1f]/.test(path) && path.split('/').every((name) => name !== '' && name !== '.' && name !== '..'),
);
export const isAutomationOutput = either(
  shape({ kind: oneOf('file'), path: isOutputPath }),
  shape({ kind: oneOf('tracker'), title: automationText(), epicId: optional(isName) }),
  shape({ kind: oneOf('knowledge'), title: automationText() }),
);
export type AgentAutomationOutput = Tested<typeof isAutomationOutput>;

/** One automation as its document defines it. The digest covers all the rest. */
export const isAgentAutomation = shape({
  id: isAutomationId,
  scope: oneOf('project', 'personal'),
  title: automationText(),
  schedule: (value: unknown): value is string => parseAgentAutomationSchedule(value) !== null,
  agent: isName,
  model: isName,
  workspaceMode: isAutomationWorkspaceMode,
  tools: isAutomationTools,
  output: isAutomationOutput,
  prompt: automationText(LIMITS.promptBytes),
  digest: textLike(/^sha256:[a-f0-9]{64}$/, 71),
});
export type AgentAutomation = Tested<typeof isAgentAutomation>;
export type AgentAutomationScope = AgentAutomation['scope'];

/** One attempt of an agent's task, by the plugin that owns the task. */
export const isAutomationSessionIdentity = shape({
  ownerId: isName,
  projectKey: isName,
  taskId: isName,
  attemptId: isName,
  generation: wholeNumber(1),
});
export type AutomationSessionIdentity = Tested<typeof isAutomationSessionIdentity>;

/** An agent asks to be woken later, with a prompt to itself. */
export const isScheduleWakeupInput = shape({
  delaySeconds: wholeNumber(LIMITS.minWakeupSeconds, LIMITS.maxWakeupSeconds),
  reason: automationText(LIMITS.reasonBytes),
  prompt: automationText(LIMITS.promptBytes),
});
export type ScheduleWakeupInput = Tested<typeof isScheduleWakeupInput>;

export const isAutomationTaskResult = shape({
  taskId: textLike(/^[a-zA-Z0-9:._-]+$/, 128),
  text: (value: unknown): value is string => utf8TextWithin(value, LIMITS.taskResultBytes),
  revision: wholeNumber(),
  outcome: oneOf('succeeded', 'failed', 'outcome_unknown'),
  code: optional(textLike(/^[a-z][a-z0-9_]*$/, 128)),
});
export type AutomationTaskResult = Tested<typeof isAutomationTaskResult>;
