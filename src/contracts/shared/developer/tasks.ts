import type { PreparedRun } from './runs.ts';

export type TaskQuoting = 'escape' | 'strong' | 'weak';

/** A command or an argument, with its variables. The quoting counts on a shell's command line only. */
export interface TaskCommandValue {
  readonly value: string;
  readonly quoting: TaskQuoting | null;
}

export type TaskWarningCode =
  | 'invalid-field'
  | 'unknown-field'
  | 'ignored-field'
  | 'field-too-long'
  | 'unknown-input'
  | 'unsupported-input-type';

export interface TaskWarning {
  readonly code: TaskWarningCode;
  readonly field: string | null;
}

export interface TaskPresentation {
  /** "silent" shows the terminal only when the task fails. */
  readonly reveal: 'always' | 'silent' | 'never';
  readonly focus: boolean;
  readonly clear: boolean;
}

export interface TaskShell {
  readonly executable: string;
  readonly args: readonly string[];
}

export interface TaskDefinition {
  readonly label: string;
  /** "shell", "process" or "npm"; a task of any other type is invalid. */
  readonly kind: string;
  /** Null for a task that only gathers others. */
  readonly command: TaskCommandValue | null;
  readonly args: readonly TaskCommandValue[];
  readonly cwd: string | null;
  /** Empty in what a window gets. */
  readonly env: Readonly<Record<string, string>>;
  /** In place of the project's shell. */
  readonly shell: TaskShell | null;
  readonly group: 'build' | 'test' | null;
  readonly isDefault: boolean;
  readonly presentation: TaskPresentation;
  /** It can be ready while it still runs. */
  readonly isBackground: boolean;
  /** As the file has them. */
  readonly problemMatchers: readonly unknown[];
  readonly dependsOn: readonly string[];
  readonly dependsOrder: 'parallel' | 'sequence';
  readonly inputIds: readonly string[];
  readonly warnings: readonly TaskWarning[];
  /** A field that decides what runs could not be read, so the task is listed but never started. */
  readonly isInvalid: boolean;
}

export interface TaskInput {
  readonly id: string;
  readonly type: 'promptString' | 'pickString' | 'command';
  readonly description: string;
  readonly default: string | null;
  readonly password: boolean;
  readonly options: readonly { readonly label: string; readonly value: string }[];
}

/** The two files that people write, or the kind of project file that a task was detected from. */
export type TaskSource = 'tasks.json' | 'vorn' | 'npm' | 'typescript' | 'cargo' | 'go' | 'make';

export interface TaskEntry {
  readonly label: string;
  /** Another one whenever the definition is. */
  readonly digest: string;
  readonly source: TaskSource;
  /** Relative to the root. */
  readonly sourceFile: string;
  readonly task: TaskDefinition;
}

export type TaskFileFault =
  | 'workspace-unavailable'
  | 'too-large'
  | 'unauthorized'
  | 'malformed-json'
  | 'schema'
  | 'unsupported-version'
  | 'unlabelled-task'
  | 'duplicate-label'
  | 'too-many-tasks';

export interface TaskCatalog {
  readonly root: string;
  /** Of several with one label the first counts. */
  readonly entries: readonly TaskEntry[];
  readonly inputs: readonly TaskInput[];
  readonly warnings: readonly { readonly file: string; readonly reason: TaskFileFault }[];
}

export interface TaskPrepareRequest {
  readonly root: string;
  readonly label: string;
  readonly digest: string;
  /** The active file: absolute, or relative to the root. */
  readonly file: string | null;
  readonly inputs: Readonly<Record<string, string>>;
}

export type TaskPrepareAnswer =
  | (PreparedRun & { readonly cwd: string })
  | { readonly ok: false; readonly failureCode: string };
