/** What a person has allowed an agent's task ahead of time, in the place of a gesture. */
import { ownRow } from '../contracts/own.ts';
import { isMintedPluginRefHandle } from '../contracts/refs.ts';
import { isIdentifier } from '../workers/argument-primitives/primitives.ts';
import { oneOf, optional, shape, text, wholeNumber, type Tested } from '../workers/argument-primitives/shapes.ts';
import { isAgentTaskRevision } from './refs.ts';

export const isAgentAutomationEffect = oneOf('terminal-launch', 'task-start', 'task-cancel');
export type AgentAutomationEffect = Tested<typeof isAgentAutomationEffect>;

const term = text(1, 1024);

export const isAgentAutomationLeaseTerms = shape({
  taskHandle: isMintedPluginRefHandle,
  catalogGeneration: term,
  profileId: term,
  target: term,
  effect: isAgentAutomationEffect,
  expiresAt: wholeNumber(),
  maxCalls: wholeNumber(1),
  consentGeneration: wholeNumber(),
});
export type AgentAutomationLeaseTerms = Tested<typeof isAgentAutomationLeaseTerms>;

/** What one automated call asks for. */
export type AgentAutomationDemand = Omit<AgentAutomationLeaseTerms, 'effect' | 'expiresAt' | 'maxCalls'> & {
  readonly effect: string;
};

/** The first term that no longer holds, as a sentence; null when the lease pays for the demand. */
export function agentAutomationLeaseRefusal(
  terms: AgentAutomationLeaseTerms,
  demand: AgentAutomationDemand,
  now: number,
): string | null {
  if (!isAgentAutomationEffect(demand.effect)) return 'automation cannot carry this effect';
  if (demand.effect !== terms.effect) return 'this lease is for another effect';
  if (demand.taskHandle !== terms.taskHandle) return 'this lease belongs to another task';
  if (demand.catalogGeneration !== terms.catalogGeneration) return 'the catalog generation moved';
  if (demand.profileId !== terms.profileId) return 'the profile generation moved';
  if (demand.target !== terms.target) return 'this lease is for another target';
  if (demand.consentGeneration !== terms.consentGeneration) return 'consent changed since this lease was created';
  return terms.expiresAt <= now ? 'this lease expired' : null;
}

export const AGENT_TASK_COMMANDS = Object.freeze(['start', 'cancel', 'archive', 'delete'] as const);

export const isAgentTaskCommandRequest = shape({
  type: oneOf(...AGENT_TASK_COMMANDS),
  expectedRevision: isAgentTaskRevision,
  idempotencyKey: optional(isIdentifier),
});

const COMMAND_EFFECTS: Readonly<Record<string, AgentAutomationEffect>> = { start: 'task-start', cancel: 'task-cancel' };

/** Null for what puts a task out of the person's sight: that is never automated. */
export function automationEffectForTaskCommand(type: string): AgentAutomationEffect | null {
  return ownRow(COMMAND_EFFECTS, type) ?? null;
}
