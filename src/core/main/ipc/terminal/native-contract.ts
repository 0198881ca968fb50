/** What the channels of plugins' commands and declared operations work with. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { PluginTextStreamRegistry } from '../../plugin-host/resources/streams/registry.ts';
import type { NativeRunnerPorts } from '../../plugin-host/runtime/native/contract.ts';
import type { PluginExecPorts } from '../../plugin-host/runtime/native/exec.ts';
import type { SignedTerminalLaunches } from '../../plugin-host/runtime/native/launch/terminal-launches.ts';
import type { PluginNativeProcesses } from '../../plugin-host/runtime/native/processes.ts';
import type { PluginNativeOperationRunner } from '../../plugin-host/runtime/native/runner.ts';
import type { NativeCaller } from '../../plugin-host/runtime/native/start-dispatch.ts';
import type { ProcessJoin } from '../../terminal/pty/contract.ts';
import type { TerminalPluginCollaborators } from '../../terminal/launch-contract.ts';
import type { ExecJobs } from './exec-jobs.ts';

/** Each answers the id of the plugin that a principal stands for in a window, or throws. */
type Authorize = (page: Page, principal: PluginPrincipal) => string;

export interface NativeCallerPorts {
  readonly authorizeExec: Authorize;
  readonly resolveIssuedPrincipal: Authorize;
  readonly installationFor: (pluginId: string) => string | null;
  readonly ownerOf: (page: Page) => string;
}

export interface TextStreamProducerPorts extends NativeCallerPorts {
  readonly textStreams: PluginTextStreamRegistry;
  readonly sealText?: (ownerId: string, installationId: string, text: string) => PluginRef;
}

/** A checked copy of an agent's leased workspace, for a process to run in. */
export type VerifyLease = (
  caller: NativeCaller,
  lease: PluginRef,
) => Promise<{ readonly directory: string; release(): unknown }>;

/** The leased workspace itself, for a program in a terminal whose life the lease follows. */
export type OpenLeaseSession = (
  caller: NativeCaller,
  lease: PluginRef,
) => Promise<{ readonly cwd: string; readonly processJoin: ProcessJoin }>;

/**
 * Asked before the git provider commits the index: it answers what to call with the commit's success, if anything.
 * Neither ever fails.
 */
export type AttributeGitCommit = (
  page: Page,
  rootPath: string,
  signal: AbortSignal,
  assertCurrent: () => void,
) => Promise<((succeeded: boolean) => Promise<void>) | null>;

export interface NativeChannelPorts
  extends
    TextStreamProducerPorts,
    Omit<PluginExecPorts, 'locationCwd' | 'returnCancelledResult'>,
    Pick<NativeRunnerPorts, 'manifestFor' | 'resources'>,
    Pick<TerminalPluginCollaborators, 'authorizeTerminalLaunch' | 'authorizeTerminalLocation' | 'resolveExecLocation'> {
  readonly authorizeService: Authorize;
  readonly runner: PluginNativeOperationRunner;
  readonly processes: PluginNativeProcesses;
  readonly jobs: ExecJobs;
  readonly terminalLaunches: SignedTerminalLaunches;
  readonly resolveRootCwd: (
    page: Page,
    root: PluginRef,
    relativePath: string,
    installationId: string,
    pluginId: string,
  ) => string;
  readonly verifyLease: VerifyLease;
  readonly openLeaseSession: OpenLeaseSession;
  readonly attributeCommit: AttributeGitCommit;
  readonly homeDirectory: string;
  /** In which the tools' own configuration is found. */
  readonly entityEnvironment: () => Environment;
  readonly reportFailure: (failure: FailureInput) => void;
}
