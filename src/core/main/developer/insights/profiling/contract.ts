/*
 * Declares what profiling asks of its surroundings and what a run reports back. Facts, planning
 * and running have separate sets of ports, so each can be supplied on its own. The one function
 * builds the refusal value.
 */
import type {
  ProfileRefusal,
  ProfileRunOutcome,
  UnreadRecording,
} from '#contracts/shared/developer/profiling/answers.ts';
import type { ProfilerId } from '#contracts/shared/developer/profiling/plans.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import type { LanguageLaunch } from '../../run/language-profile-target/language-launch.ts';
import type { ProfilingFacts as BaseFacts } from '../../workflow/profiling-ports.ts';

/**
 * The base field is taken out and declared again, because its type here is a path or null.
 */
export interface ProfilingFacts extends Omit<BaseFacts, 'pySpyExecutable'> {
  readonly pySpyExecutable: string | null;
}

export interface VerifiedPySpy {
  readonly executablePath: string;
  readonly version: string;
}

export interface ProfilingFactPorts {
  readonly profilingFacts: (root: string, signal?: AbortSignal) => Promise<ProfilingFacts>;
  readonly selectedPySpyExecutable?: () => string | undefined;
  /**
   * Null stands for no py-spy found, and verification can answer null as well.
   */
  readonly discoverPySpy?: (facts: ProfilingFacts, signal?: AbortSignal) => Promise<string | null>;
  readonly verifyPySpy?: (candidate: string, signal?: AbortSignal) => Promise<VerifiedPySpy | null>;
}

export interface ProfilePlanningPorts {
  readonly authorizeWithin: (candidate: string, root: string) => string;
  /**
   * Null means that there is no language launch for this target.
   */
  readonly languageProfileTarget?: (
    root: string,
    target: string,
    facts: ProfilingFacts,
  ) => Promise<LanguageLaunch | null>;
}

/**
 * The last three actions and the revision are optional: the owner for a snapshot is built without
 * them.
 */
export interface ProfileRunOwnerPorts {
  /** Null when the directory is gone. A snapshot's throws once the snapshot is no longer current. */
  readonly workspaceRoot: () => string | null;
  /**
   * Gives back the path to use and throws to refuse, as the snapshot's does.
   */
  readonly authorize: (target: string) => string;
  /** For writing: a link at the end stands for itself. */
  readonly authorizeEntry: (target: string) => string;
  readonly exec: ExecuteProcess;
  /**
   * A function, so the variables can be worked out at the time of asking, also asynchronously.
   */
  readonly environment?: () => Environment | Promise<Environment>;
  /** For the launch, and again for the conversion. */
  readonly timeoutMs?: number;
  readonly gitRevision?: () => Promise<string>;
  readonly revealPath?: (target: string) => Promise<void>;
  readonly openPath?: (target: string) => Promise<void>;
  readonly artifactActionTimeoutMs?: number;
}

export interface ProfileRunDiagnostics {
  readonly outcome: ProfileRunOutcome;
  readonly exitCode: number | null;
  readonly cleanupFailed: boolean;
  readonly unread?: UnreadRecording;
}

export interface ProfileRunSummary {
  readonly runId: string;
  readonly profiler: ProfilerId;
  readonly diagnostics: ProfileRunDiagnostics;
  /**
   * Null when the run left no artifact; the snapshot replay passes on just that distinction.
   */
  readonly artifactPath: string | null;
  readonly artifactBytes: number | null;
  /** The last check before the launch refused it. */
  readonly failureCode?: 'profile_plan_stale';
}

export interface ProfileArtifact {
  /** Relative to the owner's directory. */
  readonly path: string;
  readonly bytes: Uint8Array;
}

/**
 * The false ok is what callers tell a refusal by.
 */
export function profileRefusal(failureCode: string, reason: string): ProfileRefusal {
  return { ok: false, failureCode, reason };
}
