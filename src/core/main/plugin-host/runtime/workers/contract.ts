import type { UtilityProcess } from '#contracts/shared/shell/index.ts';

/** A script that is pinned for one process. */
export interface UtilityLaunch {
  readonly entry: string;
  /** Throws once the program is retired or its script has changed. */
  assertCurrent(): void;
  afterSpawn(pid: number): unknown;
  close(): unknown;
}

/** A package's host codec. Captures of one entry share processes for as long as they are current. */
export interface CapturedUtilityProgram {
  readonly entry: string;
  readonly operations: readonly string[];
  assertCurrent(): void;
  acquire(): UtilityLaunch | Promise<UtilityLaunch>;
}

export interface UtilityDiagnostic {
  readonly code:
    | 'utility_process_unavailable'
    | 'utility_reply_invalid'
    | 'utility_reply_late'
    | 'utility_process_exit';
  readonly message: string;
}

export type SpawnUtility = (script: string, serviceName: string) => UtilityProcess;

export interface UtilityPoolBounds {
  readonly allowedOperations: readonly string[];
  readonly maxProcesses: number;
  readonly maxTasksPerProcess: number;
  readonly maxQueuedTasks: number;
  readonly taskDeadlineMs: number;
  readonly restartWindowMs: number;
  readonly maxStartsPerWindow: number;
  readonly retireAfterEachTask: boolean;
}

export interface UtilityPoolSettings extends UtilityPoolBounds {
  readonly script: string;
  readonly serviceName: string;
  readonly spawn: SpawnUtility;
  readonly onDiagnostic: (diagnostic: UtilityDiagnostic) => void;
}

/** Only the composition knows the shell and where the built scripts lie. */
export type UtilityPoolOptions = Partial<UtilityPoolSettings> & Pick<UtilityPoolSettings, 'script' | 'spawn'>;
