/** What a window's debugger needs of the window and of the host. Lines count from 1 unless said otherwise. */
import type { debugChannels } from '#contracts/shared/channels/developer/debug.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { DebugLaunchConfiguration, DebugSessionState, DebugVariable } from '#contracts/shared/debug/records.ts';

export type DebugHost = Pick<HostApi, keyof typeof debugChannels | 'platform' | 'onPackageInstallProgress'>;

export interface DebugPickItem {
  readonly id: string;
  readonly label: string;
  readonly description?: string;
}

/** Answers the id of the chosen item. */
export type DebugPick = (items: readonly DebugPickItem[], placeholder: string) => Promise<string | undefined>;
/** May answer how to take the message back. */
export type Notify = (message: string, isError?: boolean) => (() => void) | void;

export interface DebugUiPorts {
  readonly host: DebugHost;
  readonly workspaceFolders: () => readonly string[];
  readonly workspaceRevision: () => number;
  readonly activeFilePath: () => string | undefined;
  readonly readFileIfExists: (path: string) => Promise<string | undefined>;
  readonly notify: Notify;
  readonly onChange: () => void;
  readonly onConsoleChange: () => void;
  readonly refreshEditors: () => void;
  /** This line counts from zero. */
  readonly revealFrame: (filePath: string, line: number) => void;
  readonly pickConfiguration: DebugPick;
  /** Asks what the program shall run with, where that isn't settled. False gives the start up. */
  readonly chooseToolchain?: ((entry: LaunchEntry) => Promise<boolean>) | undefined;
  readonly promptAttachPort?: ((defaultPort: string) => Promise<string | undefined>) | undefined;
  readonly multiSessionEnabled: () => boolean;
}

export interface LaunchEntry {
  readonly configuration: DebugLaunchConfiguration;
  readonly workspaceRoot: string;
}

export interface DebugConsoleLine {
  /** The adapter's own, or "input" and "result" for what a person evaluates. */
  readonly category: string;
  readonly text: string;
  /** Both are there for a result that can be unfolded. */
  readonly sessionId?: string;
  readonly variablesReference?: number;
}

export interface DebugSessionSummary {
  readonly id: string;
  readonly configurationName: string;
  readonly status: DebugSessionState['status'];
  readonly workspaceRoot: string | undefined;
  readonly active: boolean;
  readonly startedAt: number;
  readonly canRestart: boolean;
}

export interface VariableAssignment {
  /** That of the variable's container. */
  readonly reference: number;
  readonly before: string;
  readonly after: DebugVariable;
}

export interface InlineValue {
  readonly name: string;
  readonly value: string;
  /** It was another at the last stop in a frame of this name. */
  readonly changed: boolean;
}

export interface ExceptionPresentation {
  readonly filePath: string;
  readonly line: number;
  readonly title: string;
  readonly description: string;
  /** JSON text. */
  readonly details: string;
}

/** What the editors of the stopped file show. */
export interface DebugPresentation {
  readonly line: number;
  readonly values: readonly InlineValue[];
  readonly exception: ExceptionPresentation | undefined;
}
