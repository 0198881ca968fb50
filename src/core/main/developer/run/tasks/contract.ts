import type { LaunchEnvironment } from '../contract.ts';
import type { RunLaunch } from '../prepared-run-tokens.ts';

/** The terminal profile through which a project's shell tasks run. */
export interface ProjectShell {
  readonly command: string;
  readonly args: readonly string[];
  readonly env: LaunchEnvironment;
}

/** All that the person sees before a shell runs a task. Passwords are masked. */
export interface ShellPreview {
  readonly root: string;
  readonly label: string;
  readonly shell: string;
  readonly args: readonly string[];
  readonly command: string;
  readonly cwd: string;
}

export interface TaskResolutionPorts {
  /** The canonical path of a target inside the root; throws for any other. */
  readonly authorizeRead: (target: string, root: string) => string;
  /** All variables of a program of that root, with its selected toolchains. */
  readonly environment: (root: string) => Promise<LaunchEnvironment>;
  /** The program that a start would find, by the path where it is found. */
  readonly resolveCommand: (command: string, cwd: string, env: LaunchEnvironment) => string | null;
  readonly shell: (root: string) => ProjectShell;
  readonly platform: NodeJS.Platform;
}

export interface TaskPreparePorts extends TaskResolutionPorts {
  readonly workspaceRoot: (root: string) => string | null;
  readonly workspaceAttachment: (root: string) => object | null;
  readonly authorizeWrite: (target: string, root: string) => string;
  readonly hasGrant: (semantics: string) => boolean;
  readonly rememberGrant: (semantics: string) => Promise<void>;
  readonly confirmShell: (preview: ShellPreview) => Promise<boolean>;
  readonly now?: () => number;
}

export interface ResolvedTask {
  readonly launch: RunLaunch;
  /** Names this exact shell launch in this project; null for a task that no shell reads. */
  readonly semantics: string | null;
  /** These two have their passwords masked. */
  readonly commandLine: string;
  readonly shownArgs: readonly string[];
  readonly shownCwd: string;
  /** The arguments for a window, which learns no value of the environment either. */
  readonly publicArgs: readonly string[];
}

/** Lets one attempt of an assistant's task run the tasks of its private copy of a project. */
export interface IdeTaskAuthority {
  readonly taskId: string;
  readonly attemptId: string;
  readonly signal: AbortSignal;
  isCurrent(): boolean;
}

export interface IdeTaskSnapshot extends IdeTaskAuthority {
  /** The open root that was copied: its toolchains and its shell serve the copy. */
  readonly originRoot: string;
  readonly directory: string;
  /** In the place of the question to the person, for whoever asks it later. */
  readonly confirmShell?: (preview: ShellPreview) => Promise<boolean>;
}
