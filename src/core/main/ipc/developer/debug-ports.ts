import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { DebugCollaborators } from '../../developer/debug/contract.ts';
import type { ResolveExecutable } from '../../developer/debug/recording/capability.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import type { WindowDebugging } from './window-debugging.ts';

/** Gives a configuration its type, its environment and its interpreter. Call it inside a call of that window. */
export type PrepareLaunch = (
  page: Page,
  configuration: DebugLaunchConfiguration,
  workspaceRoot: string,
  signal?: AbortSignal,
) => Promise<DebugLaunchConfiguration>;

/** What the handlers of the "debug:" channels work with. */
export interface DebugIpcPorts extends Pick<DebugCollaborators, 'tests' | 'taskOwner'> {
  /** Made on first use; throws for a window that has gone. */
  readonly debuggingFor: (page: Page) => WindowDebugging;
  readonly prepareLaunch: PrepareLaunch;
  readonly adapters: (root: string) => readonly ConfiguredDebugAdapter[];
  /** Answers the canonical path. */
  readonly assertReadablePath: (path: string) => string;
  /** The canonical form of the open root that the path names, or null. */
  readonly workspaceRoot: (path: string) => string | null;
  readonly execute?: ExecuteProcess | undefined;
  readonly resolveExecutable: ResolveExecutable;
}
