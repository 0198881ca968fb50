import type {
  DeveloperEnvironmentSnapshot,
  EnvironmentBindingRef,
  EnvironmentCandidateSource,
  EnvironmentLanguage,
} from '#contracts/shared/developer/environment.ts';
import { fileError } from '../../filesystem/file-errors.ts';

export type Variables = Readonly<Record<string, string>>;
export type ProbeFailure = 'probe-failed' | 'probe-timeout';

export interface ListedCandidate {
  readonly source: EnvironmentCandidateSource;
  /** The path by which it was found. Start it by this one: a program behind a link may go by its name or place. */
  readonly executablePath: string;
  /**
   * Its identity, for comparing only: the path with links resolved. The interpreters of all virtual environments may
   * be links to one file, so theirs is the environment's real folder with the interpreter's own name.
   */
  readonly realPath: string;
}

export interface ProbeFacts {
  readonly version: string | null;
  readonly probeFailure: ProbeFailure | null;
  /** It came with the project and is not selected, so it was not run. A version is then only what its files claim. */
  readonly unprobed?: true;
}

export interface DiscoveryFact extends ListedCandidate, ProbeFacts {
  readonly language: EnvironmentLanguage;
  readonly displayLabel: string;
  readonly capabilities: readonly string[];
}

/** A selected toolchain that has just confirmed its version. */
export interface StartFacts {
  readonly executablePath: string;
  readonly realPath: string;
  readonly version: string;
}

/** What those who start programs need of a window's toolchains. Folders are canonical roots. */
export interface ToolchainSource {
  snapshotFor(workspaceRoot: string): Promise<DeveloperEnvironmentSnapshot>;
  /** Take the ref from a fresh snapshot, with `bindingRefOf`. */
  resolveForStart(ref: EnvironmentBindingRef, signal?: AbortSignal): Promise<StartFacts>;
  /** What to lay over the person's variables. Empty until `snapshotFor` has loaded the folder. */
  terminalLaunchEnvironment(workspaceRoot?: string | null): Variables;
  javaHomeOf(realPath: string): string | null;
}

export type EnvironmentErrorCode =
  | 'VORN_ENV_DISPOSED'
  | 'VORN_ENV_UNAVAILABLE'
  | 'VORN_ENV_SELECTION_INVALID'
  | 'VORN_ENV_UNKNOWN_BINDING'
  | 'VORN_ENV_STALE_BINDING'
  | 'VORN_ENV_FILE_UNAUTHORIZED'
  | 'VORN_ENV_FILE_TOO_LARGE'
  | 'VORN_ENV_FILE_MISSING'
  | 'VORN_ENV_FILE_INVALID';

export function environmentError(code: EnvironmentErrorCode, message: string, cause?: unknown): Error {
  return fileError(code, message, cause);
}
