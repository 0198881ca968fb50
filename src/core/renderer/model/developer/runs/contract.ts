import type { RunPrepareAnswer, RunPrepareRequest } from '#contracts/shared/developer/runs.ts';
import type { RunHandle } from '../run-handle.ts';

/** With the revision of the window's folders at which it was made. */
export type RunRequest = RunPrepareRequest & { readonly workspaceGeneration: number };

export interface PreparedRun {
  readonly label: string;
  readonly runToken: string;
  readonly workspaceRoot: string;
}

export type RunRefusal = Extract<RunPrepareAnswer, { ok: false }> & { readonly cleanupFailureCode?: string };
export type RunPreparation = RunRefusal | { readonly ok: true; readonly prepared: PreparedRun };

export const RUN_CANCELLED: RunRefusal = { ok: false, failureCode: 'run_cancelled' };

export interface RunSnapshot {
  /** One more for each run of a controller. */
  readonly generation: number;
  readonly status: 'idle' | 'starting' | 'running' | 'exited' | 'failed';
  readonly label?: string | undefined;
  readonly exitCode?: number | null | undefined;
  readonly failureCode?: string | undefined;
  readonly cleanupFailureCode?: string | undefined;
  readonly envFile?: RunRefusal['envFile'];
}

export interface RunPorts {
  readonly prepare: (request: RunRequest) => Promise<RunPreparation>;
  readonly discard: (runToken: string) => Promise<void>;
  /** Null when the run is no longer wanted. */
  readonly launch: (prepared: PreparedRun) => RunHandle | null;
}
