import type {
  AgentAutomation,
  AutomationSessionIdentity,
  AutomationTaskResult,
} from '#contracts/plugin-api/agents/automations/records.ts';
import type { PluginScheduleDelivery } from '#contracts/plugin-api/schedules/deliveries.ts';
import type { PluginScheduleService } from '../../scheduling/service.ts';
import type { AutomationStore } from './store.ts';

/** A run as the schedules deliver it. */
export type AutomationScheduleRun = Pick<PluginScheduleDelivery, 'token' | 'descriptor'>;

export type AutomationScheduler = Pick<PluginScheduleService, 'enable' | 'disable' | 'retire' | 'report'> & {
  readonly journal: Pick<PluginScheduleService['journal'], 'get'>;
};

export interface AutomationExecution {
  readonly projectKey: string;
  readonly root: string;
  readonly automation: AgentAutomation;
  readonly source: 'automation';
  readonly runId: string;
  readonly signal: AbortSignal;
}

export interface AutomationContinuation {
  readonly projectKey: string;
  readonly taskId: string;
  readonly wakeupId: string;
  readonly reason: string;
  readonly prompt: string;
  readonly session: AutomationSessionIdentity | undefined;
  readonly signal: AbortSignal;
}

interface OutputRequest {
  readonly projectKey: string;
  readonly taskId: string;
  readonly text: string;
  readonly signal: AbortSignal;
}

/** Where a run's text goes. Each answers a reference to what it made. */
export interface AutomationOutputs {
  /** The kinds of destination that the project offers now. */
  available(ownerId: string, projectKey: string, signal?: AbortSignal): Promise<readonly string[]>;
  reviewFile(
    ownerId: string,
    request: OutputRequest & { readonly root: string; readonly path: string },
  ): Promise<string>;
  createTracker(
    ownerId: string,
    request: OutputRequest & { readonly title: string; readonly epicId?: string },
  ): Promise<string>;
  captureKnowledge(
    ownerId: string,
    request: OutputRequest & {
      readonly root: string;
      readonly revision: number;
      readonly title: string;
      readonly prompt: string;
    },
  ): Promise<string>;
}

export interface AutomationPorts {
  readonly store: AutomationStore;
  readonly scheduler: AutomationScheduler;
  /** The project's switch. Undefined while nobody can tell, which is not "off". */
  readonly enabled?: (projectKey: string) => boolean | undefined;
  readonly now: () => number;
  readonly changed: (projectKey: string) => void;
  readonly log?: (code: string, error?: unknown) => void;
  /** Both work in the window with that owner id. */
  readonly execute: (ownerId: string, request: AutomationExecution) => Promise<AutomationTaskResult>;
  /** Rejects also for a task that did not succeed. */
  readonly continueTask: (ownerId: string, request: AutomationContinuation) => Promise<unknown>;
  readonly outputs: AutomationOutputs;
}
