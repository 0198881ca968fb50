/** What the host answers about profiling. A refusal is an answer; its `reason` is fixed English. */
import type { PreparedProfilePreset, ProfilerId } from './plans.ts';

export interface ProfileRefusal {
  readonly ok: false;
  readonly failureCode: string;
  readonly reason: string;
}

export interface ProfilePresetsAnswer {
  /** The root that they were planned for. */
  readonly workspaceId: string;
  readonly presets: readonly PreparedProfilePreset[];
}

export type ProfileRunOutcome =
  | 'completed'
  | 'failed'
  | 'cancelled'
  | 'timed-out'
  | 'start-failed'
  | 'tool-missing'
  | 'artifact-missing'
  | 'artifact-invalid';

/** The program has run, but what the profiler recorded could not be read. */
export interface UnreadRecording {
  readonly reason: string;
  /** Relative to the workspace. It stays until the next run. */
  readonly recording: string;
}

export interface FinishedProfileRun {
  readonly ok: true;
  readonly runId: string;
  readonly presetId: ProfilerId;
  readonly outcome: ProfileRunOutcome;
  readonly exitCode: number | null;
  /** Relative to the workspace. */
  readonly artifactPath: string | null;
  readonly artifactBytes: number | null;
  /** A recording, or an artifact that was refused, is left over. */
  readonly cleanupFailed: boolean;
  readonly unread?: UnreadRecording;
}

export type ProfileRunAnswer = FinishedProfileRun | ProfileRefusal;
export type ProfileStopAnswer = { readonly ok: true } | { readonly ok: false; readonly reason: string };
export type ProfileArtifactAction = 'reveal' | 'open';
export type ProfileActionAnswer = { readonly ok: true } | ProfileRefusal;

export type ProfileReadAnswer =
  | { readonly ok: true; readonly path: string; readonly bytes: Uint8Array }
  | { readonly ok: false; readonly reason: string };

export type PySpySelectionAnswer =
  | { readonly ok: true; readonly executablePath: string; readonly version: string }
  | ProfileRefusal;
