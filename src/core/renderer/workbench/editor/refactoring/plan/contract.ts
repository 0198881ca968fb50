import type { ComputedBaseline, Verification } from '../contract.ts';

/** Symbols, and which of them calls which. */
export interface DependencyGraph {
  readonly nodes: readonly { readonly id: string; readonly label: string; readonly path: string }[];
  readonly edges: readonly { readonly from: string; readonly to: string; readonly evidence: string }[];
}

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
  readonly graphBefore: DependencyGraph;
  readonly graphAfter: DependencyGraph;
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

/** What the review reads of an agent's plan. The agents' contracts know more, and check it. */
export interface RefactoringPlanFacts {
  readonly goal: string;
  readonly graphBefore: DependencyGraph;
  readonly graphAfter: DependencyGraph;
  readonly steps: readonly {
    readonly id: string;
    readonly label: string;
    readonly explanation: string;
    readonly semanticRelation?: string | undefined;
    readonly operation: { readonly kind: string };
  }[];
}

export type VerificationReportFacts = Readonly<
  Record<
    'diagnostics' | 'build' | 'tests',
    { readonly status: 'passed' | 'failed' | 'unavailable'; readonly summary: string }
  >
>;

export interface RefactoringResultFacts<Plan = RefactoringPlanFacts, Report = VerificationReportFacts> {
  readonly plan: Plan;
  readonly selectedSteps: readonly string[];
  readonly steps: readonly { readonly id: string; readonly verification: Report }[];
  readonly edit: unknown;
  /** The files as the agent saw them, by their paths in the project; null for one that was not there. */
  readonly baselines: readonly { readonly path: string; readonly content: string | null }[];
  readonly verification: Report;
}

/** The rules of the agents' contracts that the review goes by. */
export interface IdeRefactoringRules<Plan, Report> {
  isIdeRefactoringResult(value: unknown): value is RefactoringResultFacts<Plan, Report>;
  ideRefactoringVerified(report: Report): boolean;
  remainingIdeRefactoringPlan(plan: Plan, applied: readonly string[], revision: string): Plan;
}
