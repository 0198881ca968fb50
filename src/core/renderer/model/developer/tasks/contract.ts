import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { TaskDefinition } from '#contracts/shared/developer/tasks.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { FileView } from '../../diagnostics/file-entry.ts';
import type { RunHandle } from '../run-handle.ts';
import type { TaskInputQuestions } from './collect-inputs.ts';

/** One run of a task, as it was at some moment. */
export interface TaskRunRecord {
  readonly id: string;
  readonly root: string;
  readonly label: string;
  readonly task: TaskDefinition;
  /** Whether a person has asked for this very task, and not for something that runs it. */
  readonly isAsked: boolean;
  readonly cwd: string;
  /** It is "starting" also while its dependencies run. The last three are final. */
  readonly state: 'starting' | 'running' | 'exited' | 'failed' | 'stopped';
  readonly exitCode: number | null;
  readonly failureCode: string | null;
  /** What depends on it may go on. */
  readonly ready: boolean;
  readonly endedAt: number | null;
}

export interface RunTaskOptions {
  /** The active file, for the variables that name it. */
  readonly file?: string | undefined;
  readonly inputs?: Readonly<Record<string, string>>;
  /** A person has asked for this very task. */
  readonly isAsked?: boolean;
}

export interface TaskServicePorts {
  readonly host: Pick<HostApi, 'devTasksCatalog' | 'devTasksPrepare' | 'devTasksDiscard'>;
  readonly clock: Clock;
  readonly questions: TaskInputQuestions;
  /** Opens the terminal that redeems a token. `rerun` starts the same task anew. */
  readonly launch: (run: TaskRunRecord, runToken: string, rerun: () => Promise<unknown>) => RunHandle;
  readonly publishProblems: (source: string, findings: readonly FileView[]) => void;
  /** A run could not start, or could not be stopped. A mere exit code is not told here. */
  readonly failed: (run: TaskRunRecord) => void;
  readonly matcherWarning: (label: string, warning: string) => void;
}
