/*
 * Describes a recorded program run as a series of steps, and tells whether a program can be
 * recorded at all. A capability names either the provider or the reason for the refusal. A
 * recording wraps its steps with their origin and a schema version. The runtime check covers one
 * step at a time, so whoever assembles a recording has to see to the fields around the steps.
 */
import { list, record, text, wholeNumber, type Check } from '../channels/checks.ts';
import { MAX_DEBUG_PATH_CHARS, RECORDED_STEP_LIMITS } from './limits.ts';

export const DEBUG_RECORDING_SCHEMA_VERSION = 1;

/**
 * The type below is derived from this list, so a new provider is added here alone.
 */
export const DEBUG_RECORDING_PROVIDERS = ['rr', 'python-monitoring', 'js-debug'] as const;
export type DebugRecordingProvider = (typeof DEBUG_RECORDING_PROVIDERS)[number];

export type DebugRecordingRefusal =
  | 'recording_requires_program_launch'
  | 'recording_adapter_unavailable'
  | 'recording_runtime_not_selected'
  | 'recording_runtime_unavailable'
  | 'recording_runtime_unverified'
  | 'recording_requires_python_312'
  | 'recording_adapter_unsupported'
  | 'rr_requires_linux'
  | 'rr_or_gdb_missing'
  | 'rr_tools_unverified'
  | 'recording_executor_unavailable';

/**
 * Testing `available` is enough to narrow the other two members: exactly one of them is null.
 */
export type DebugRecordingCapability =
  | { readonly available: true; readonly provider: DebugRecordingProvider; readonly reason: null }
  | { readonly available: false; readonly provider: null; readonly reason: DebugRecordingRefusal };

export interface RecordedDebugFrame {
  readonly name: string;
  /** Empty for a frame without a file. */
  readonly filePath: string;
  /**
   * May be 0 here, unlike the line of a step, which starts at 1.
   */
  readonly line: number;
}

/** The program just before it ran a line. */
export interface RecordedDebugStep {
  /** Its position among the steps. */
  readonly index: number;
  readonly filePath: string;
  readonly line: number;
  /** The innermost frame first. */
  readonly stack: readonly RecordedDebugFrame[];
  readonly variables: readonly { readonly name: string; readonly value: string }[];
}

export interface DebugRecording {
  readonly schemaVersion: typeof DEBUG_RECORDING_SCHEMA_VERSION;
  readonly id: string;
  readonly projectId: string;
  readonly revision: string;
  readonly provider: DebugRecordingProvider;
  /** The program went on after the last step. */
  readonly truncated: boolean;
  readonly steps: readonly RecordedDebugStep[];
}

/**
 * Frames and variables share it by shorthand, so this constant's name is also the member's key in
 * both records.
 */
const name = text({ max: RECORDED_STEP_LIMITS.nameChars });

/**
 * One step can't show whether its index follows on from the step before; only its own range is
 * checked.
 */
const recordedStep: Check<RecordedDebugStep> = record({
  index: wholeNumber({ min: 0 }),
  filePath: text({ min: 1, max: MAX_DEBUG_PATH_CHARS }),
  line: wholeNumber({ min: 1 }),
  stack: list(
    record({ name, filePath: text({ max: MAX_DEBUG_PATH_CHARS }), line: wholeNumber({ min: 0 }) }),
    RECORDED_STEP_LIMITS.frames,
  ),
  variables: list(
    record({ name, value: text({ max: RECORDED_STEP_LIMITS.valueChars }) }),
    RECORDED_STEP_LIMITS.variables,
  ),
});

/**
 * Narrows the value itself without copying it, and drops the message that says what was wrong.
 */
export function validateRecordedDebugStep(value: unknown): value is RecordedDebugStep {
  return recordedStep(value, 'step') === null;
}
