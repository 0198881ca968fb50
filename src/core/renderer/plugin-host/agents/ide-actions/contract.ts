import type { AgentTaskExecutionOperation } from '#contracts/plugin-api/agents/tasks/execution.ts';
import type { IdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import type { VerifiedTask } from '#contracts/shared/ai-tasks/ledger/verification-currency.ts';
import type { VerificationReport } from '#contracts/shared/ai-tasks/ledger/attempts.ts';
import type { ComputedBaseline } from '../../../workbench/editor/refactoring/contract.ts';
import type { AgentContributionDescriptor } from '../contributions/contract.ts';

export type JsonRecord = Readonly<Record<string, unknown>>;

/** Issues, for a plugin that is about to start an admitted task, what it may start it with. */
export type StartGrantIssuer = (owner: string) => string;

/** The plugin that runs the window's agent tasks, reached by whoever asks for one. */
export interface AgentTaskHosts {
  readonly execution: {
    execute(
      caller: string,
      operation: AgentTaskExecutionOperation,
      request: JsonRecord,
      signal?: AbortSignal,
      startGrant?: StartGrantIssuer,
    ): Promise<{ readonly ok: true; readonly value: unknown } | { readonly ok: false; readonly reasonCode: string }>;
    /** Another text whenever another provider, or another generation of it, would answer. */
    identity(): string | null | undefined;
  };
  readonly views: {
    available(): readonly { readonly pluginId: string }[];
    open(target: {
      readonly taskId: string;
      readonly ownerPlugin: string;
    }): Promise<{ readonly ok: boolean; readonly reasonCode?: string }>;
  };
}

export interface ResolvedPath {
  readonly filePath: string;
  readonly uri: string;
}

export interface CoreIdeActionPorts {
  hosts(): AgentTaskHosts | null;
  /** By which tasks name a project. */
  workspaceId(projectId: string): string;
  /** With the host's own rows. */
  actions?(): readonly AgentContributionDescriptor[];
  /** Another text whenever a command may be available that was not, or the other way round. */
  availabilityRevision?(): string;
  availabilityChanged?(): void;
  /** What the origin is now; null when it can't be told any more. */
  current?(origin: IdeRuntimeOrigin): IdeRuntimeOrigin | null;
  /** A file of a project that an agent names, inside that project. */
  resolvePath?(projectId: string, relativePath: string): ResolvedPath | null;
  progress?(taskId: string, projection: JsonRecord): void;
  report?(taskId: string, projection: JsonRecord, origin: IdeRuntimeOrigin): void;
  /** Pays for one start by one plugin. */
  readonly starts?: {
    issue(owner: string): string;
    revoke(grant: string): void;
  };
}

/** By which a task's provider knows the action that it was admitted for. */
export interface ActionHandle extends JsonRecord {
  readonly taskId: string;
}

export interface ActionTask extends VerifiedTask, JsonRecord {}

export interface TaskSnapshot {
  readonly task: ActionTask;
  readonly attempts: readonly { readonly id: string }[];
  readonly verifications: readonly unknown[];
  readonly effects: readonly unknown[];
}

export interface VerificationView {
  readonly task: ActionTask;
  /** Only one that still holds. */
  readonly report: VerificationReport | null;
  readonly reasonCode: string;
}

/** A prepared edit for the review of edits. */
export interface ReviewableEdit {
  /** In the form of the language server protocol, with `documentChanges` alone. */
  readonly edit: { readonly documentChanges: readonly unknown[] };
  readonly computedBaselines: readonly ComputedBaseline[];
  readonly label: 'AI';
}

/** Its message is the code. */
export function fail(code: string, cause?: unknown): never {
  throw new Error(code, cause === undefined ? undefined : { cause });
}

export function isVerified({ task, report }: VerificationView): boolean {
  return task.state === 'ready_to_apply' && report?.summary.outcome === 'passed';
}
