/** What the host tells of automations: as they stand, as they ran, and what it asks an agent's plugin to do. */
import type { AgentAutomation, AgentAutomationScope, AutomationSessionIdentity } from './records.ts';

export interface AgentAutomationView {
  /** The scope and the file's name, joined by ":". */
  readonly id: string;
  readonly scope: AgentAutomationScope;
  readonly title: string;
  /** "disabled" until the person enables exactly this definition; then the state of its schedule. */
  readonly status: 'invalid' | 'disabled' | 'scheduled' | 'pending' | 'running' | 'paused' | 'unavailable';
  readonly automation?: AgentAutomation;
  readonly digest?: string;
  /** Why it is invalid, or why it doesn't run. */
  readonly reason?: string;
  /** The definition that the person enabled last, and the one that the file has now. */
  readonly diff?: { readonly before: string; readonly after: string };
  /** In epoch milliseconds. */
  readonly nextDueAt?: number;
}

export interface AgentAutomationRun {
  readonly id: string;
  readonly projectKey: string;
  /** The view's id. */
  readonly automationId: string;
  readonly outcome: 'running' | 'succeeded' | 'failed' | 'outcome_unknown';
  /** Missed occurrences that this run stands for. */
  readonly coalesced: number;
  readonly scheduledForMs?: number;
  readonly taskId?: string;
  readonly code?: string;
  readonly destination?: { readonly kind: string; readonly reference: string };
}

export interface AgentWakeupRecord {
  readonly id: string;
  readonly taskId: string;
  readonly projectKey: string;
  readonly atMs: number;
  readonly reason: string;
  readonly prompt: string;
  readonly state: 'scheduled' | 'running' | 'completed' | 'failed' | 'cancelled' | 'outcome_unknown';
  /** The attempt that asked for it. */
  readonly session?: AutomationSessionIdentity;
  readonly scheduleKey?: string;
  readonly code?: string;
}

interface ClaimedWork {
  readonly id: string;
  readonly projectKey: string;
  readonly runId: string;
  readonly source: 'automation';
}

/** What the plugin that claims an invocation is to do, and then to answer with a task's result. */
export type AutomationInvocationClaim =
  | (ClaimedWork & { readonly kind: 'start'; readonly automation: AgentAutomation })
  | (ClaimedWork & { readonly kind: 'continue'; readonly session: AutomationSessionIdentity; readonly prompt: string })
  | (ClaimedWork & {
      readonly kind: 'output';
      readonly taskId: string;
      readonly operation: AutomationOutputOperation;
      readonly input: Readonly<Record<string, unknown>>;
    });

export type AutomationOutputOperation = 'available' | 'tracker' | 'knowledge';
