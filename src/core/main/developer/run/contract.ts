import type { EnvironmentBindingRef } from '#contracts/shared/developer/environment.ts';
import type { RunPrepareAnswer } from '#contracts/shared/developer/runs.ts';
import type { RunLaunch } from './prepared-run-tokens.ts';

export type LaunchEnvironment = Readonly<Record<string, string>>;

/** A selected toolchain, checked just now. It is started by `executablePath`. */
export interface StartToolchain {
  readonly executablePath: string;
  readonly realPath?: string | null;
  readonly version?: string | null;
}

export interface EnvironmentRequest {
  readonly workspaceRoot: string;
  readonly envFile: string | null;
  readonly explicitEnv: LaunchEnvironment;
}

/** What resolving a launch needs of a window's project and of its developer environment. */
export interface RunResolutionPorts {
  /** The canonical path of a target inside the root; throws for any other. */
  readonly authorizeWithin: (target: string, root: string) => string;
  /** All variables of a child process. Rejects with a "VORN_ENV_FILE_" code for a bad dotenv file. */
  readonly composeEnvironment: (request: EnvironmentRequest) => Promise<LaunchEnvironment>;
  /** Rejects with a "VORN_ENV_" code when the selection is no longer that. */
  readonly resolveBinding: (bindingRef: EnvironmentBindingRef) => Promise<StartToolchain>;
  /** The program that a start would find, by the path where it is found: a link may go by its own name. */
  readonly resolveCommand: (search: { command: string; cwd: string; env: LaunchEnvironment }) => string | null;
  readonly platform?: NodeJS.Platform;
}

export interface RunPreparePorts extends RunResolutionPorts {
  /** The canonical form of a root that the window has open. */
  readonly workspaceRoot: (requestedRoot: string) => string | null;
  /** Another object each time the root is attached. */
  readonly workspaceAttachment: (root: string) => object | null;
  readonly now?: () => number;
}

export type RunRefusal = Extract<RunPrepareAnswer, { ok: false }>;
export type RunResolution = RunRefusal | { readonly ok: true; readonly label: string; readonly launch: RunLaunch };

export function refused(failureCode: string): RunRefusal {
  return { ok: false, failureCode };
}

export function resolved(label: string, launch: RunLaunch): RunResolution {
  return { ok: true, label, launch };
}
