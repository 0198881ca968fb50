import type { IdeDependencyGraph } from '#contracts/shared/ai-tasks/refactoring/values.ts';
import type { ComputedBaseline, Verification } from '../contract.ts';

/** One step of an agent's plan, as the person takes it or leaves it out. */
export interface PlanGroup {
  readonly id: string;
  readonly label: string;
  readonly explanation: string;
  readonly checked: boolean;
  /** The agent wrote the edit itself; no language server made it. */
  readonly manual: boolean;
  /** Its explanation tells how it is related to the code, not just what it does. */
  readonly semantic: boolean;
  readonly failed: boolean;
  readonly verificationSummary: string;
}

export interface PlanOutline {
  readonly groups: readonly PlanGroup[];
  readonly graphBefore: IdeDependencyGraph;
  readonly graphAfter: IdeDependencyGraph;
}

/** What the agent's side made of one selection of steps. */
export interface IdePlanComputation extends PlanOutline {
  readonly edit: unknown;
  readonly baselines: readonly ComputedBaseline[];
  readonly verification: Verification;
  /** Told when the review shows this computation from now on. */
  readonly adopted?: (() => void) | undefined;
}

export interface IdePlanOptions extends PlanOutline {
  compute(selected: readonly string[]): Promise<IdePlanComputation>;
  /** Has the agent mend a step whose check failed. */
  readonly fixStep?: ((id: string) => Promise<IdePlanComputation>) | undefined;
}

export interface IdePlanView extends PlanOutline {
  readonly canFixStep: boolean;
}
