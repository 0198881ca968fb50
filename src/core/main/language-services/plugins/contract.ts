/** What the language servers and debug adapters of plugins need of the plugin manager and of its process services. */
import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import type { Environment } from '../../platform/process/environment.ts';

export type PluginProcess = ChildProcessWithoutNullStreams;

export interface SidecarLaunchLease {
  readonly pluginId: string;
  readonly sidecarId: string;
  readonly scriptPath: string;
  readonly digest: string;
}

export interface SidecarSupervision {
  /** Throws when the script has changed, or the sidecar may not start. */
  recheck(): unknown;
  onUnexpectedExit(code: number | null): void;
  /** Calls `end` when the plugin loses the permission to run it. The answer lets go. */
  whileAllowed?(end: () => unknown): () => void;
}

export interface AdmittedNativeProfile {
  readonly ok: true;
  readonly requiresSignature?: boolean;
  readonly authority?: { readonly output?: { readonly stdout?: string } };
}

export type NativeProfileResolution =
  | AdmittedNativeProfile
  | { readonly ok: false; readonly code: string; readonly detail: string };

/** `stdin` is the first input; with it the input is a pipe. */
export interface ServiceLaunch {
  readonly stdin: string;
}

export interface PreparedNativeLaunch {
  readonly cwd?: string | undefined;
  readonly env: Environment;
  dispose(): Promise<void>;
}

export interface PluginProcessPorts {
  /** The plugins that may run in the asking window, with their admitted manifests. */
  enabledManifests(): readonly { readonly pluginId: string; readonly manifest: unknown }[];
  prepareSidecarLaunch(pluginId: string, sidecarId: string): Promise<SidecarLaunchLease>;
  sidecarSupervision(lease: SidecarLaunchLease): SidecarSupervision;
  /** Keeps a script as it is for the time of a start; fails when it has another digest. */
  holdSidecarScript(scriptPath: string, digest: string): Promise<{ close(): unknown }>;
  /** The path of the protected launcher of Windows. */
  nativeSidecarLauncher(): string | null;
  spawnWindowsProtectedSidecar(input: {
    readonly launcher: string;
    readonly scriptPath: string;
    readonly digest: string;
    readonly args: readonly string[];
    readonly cwd: string;
    readonly env: Environment;
    readonly pipeStdin: true;
  }): PluginProcess;
  resolveNativeProfile(pluginId: string, operationId: string, platform: NodeJS.Platform): NativeProfileResolution;
  admitServiceNativeProfile(input: {
    readonly pluginId: string;
    readonly framed: false;
    readonly launch: ServiceLaunch;
    readonly pinned: AdmittedNativeProfile;
    readonly platform: NodeJS.Platform;
  }): { readonly refusal?: { readonly code: string; readonly boundary?: { readonly code?: string } } };
  prepareServiceNativeLaunch(
    profile: AdmittedNativeProfile,
    launch: ServiceLaunch,
    secrets: Environment,
    hostBindings: Environment,
    parent: Environment,
    platform: NodeJS.Platform,
  ): Promise<PreparedNativeLaunch>;
  spawnServiceProcess(input: {
    readonly command: string;
    readonly args: readonly string[];
    readonly launch: ServiceLaunch;
    readonly prepared: PreparedNativeLaunch;
  }): Promise<PluginProcess>;
  /** The product's rows, as `admitNativeLanguageServerCatalogue` answers them. */
  nativeLanguageServerCatalogue(): readonly NativeCatalogueRow<'serverId'>[];
  nativeDebugAdapterCatalogue(): readonly NativeCatalogueRow<'adapterId'>[];
}

/** The product, and never the plugin, names the executable behind a native profile. */
export type NativeCatalogueRow<IdField extends string> = Readonly<Record<IdField, string>> & {
  readonly packageId: string;
  readonly command: string;
  readonly argvPrefix?: readonly string[];
};

function noProcesses(): never {
  throw new Error('No plugin may start a process here');
}

export const NO_PLUGIN_PROCESSES: PluginProcessPorts = {
  enabledManifests: () => [],
  prepareSidecarLaunch: noProcesses,
  sidecarSupervision: noProcesses,
  holdSidecarScript: noProcesses,
  nativeSidecarLauncher: () => null,
  spawnWindowsProtectedSidecar: noProcesses,
  resolveNativeProfile: () => ({ ok: false, code: 'native_profile_unavailable', detail: 'no plugin is admitted' }),
  admitServiceNativeProfile: () => ({ refusal: { code: 'native_profile_refused' } }),
  prepareServiceNativeLaunch: noProcesses,
  spawnServiceProcess: noProcesses,
  nativeLanguageServerCatalogue: () => [],
  nativeDebugAdapterCatalogue: () => [],
};
