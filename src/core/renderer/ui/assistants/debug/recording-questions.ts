/*
 * Checks that a value is a complete recording, and puts questions about it to an agent. A question
 * carries one step or the first few, captured together with the origin of the recording. The agent
 * has to answer with the index of a step that it was sent, and that step is revealed and returned.
 * Whether the recording is still current is asked both before and after the agent's turn, since
 * the project may change meanwhile.
 */
import type { IdeRuntimeOrigin, IdeRuntimeSource } from '#contracts/plugin-api/evidence/runtime-source.ts';
import { DEBUG_RECORDING_LIMITS } from '#contracts/shared/debug/limits.ts';
import {
  DEBUG_RECORDING_PROVIDERS,
  DEBUG_RECORDING_SCHEMA_VERSION,
  validateRecordedDebugStep,
  type DebugRecording,
  type RecordedDebugStep,
} from '#contracts/shared/debug/recording.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { captureIdeRuntimeSource } from '#core/shared/plugin-api/evidence/runtime-capture.ts';

const MEMBERS = ['schemaVersion', 'id', 'projectId', 'revision', 'provider', 'truncated', 'steps'] as const;
/** Steps of a question about the whole recording. */
const SENT_STEPS = 32;

/** The value of a plain member; undefined for one that is computed. */
function valueIn(record: object, name: PropertyKey): unknown {
  const member = Object.getOwnPropertyDescriptor(record, name);
  return member?.enumerable ? member.value : undefined;
}

/**
 * The number of own keys, symbols included, must match, and each known member is then read by
 * name. A foreign member in place of a known one leaves that one undefined, which fails its check.
 * Computed members are not run, and whatever throws on the way counts as invalid.
 */
export function validateDebugRecording(value: unknown): value is DebugRecording {
  try {
    if (!isRecord(value) || Reflect.ownKeys(value).length !== MEMBERS.length) return false;
    const [schemaVersion, id, projectId, revision, provider, truncated, steps] = MEMBERS.map((name) =>
      valueIn(value, name),
    );
    return (
      areSteps(steps) &&
      schemaVersion === DEBUG_RECORDING_SCHEMA_VERSION &&
      [id, projectId, revision].every((each) => typeof each === 'string' && each !== '') &&
      DEBUG_RECORDING_PROVIDERS.some((known) => known === provider) &&
      typeof truncated === 'boolean'
    );
  } catch {
    return false;
  }
}

/**
 * An empty list passes.
 */
function areSteps(steps: unknown): boolean {
  if (!Array.isArray(steps) || steps.length > DEBUG_RECORDING_LIMITS.steps) return false;
  // One for each step and one for the length: no holes, and nothing else.
  if (Reflect.ownKeys(steps).length !== steps.length + 1) return false;
  let bytes = 0;
  for (let index = 0; index < steps.length; index += 1) {
    const step = valueIn(steps, index);
    // The index of a step has to be its place in the list. Answers name steps by that index, so it
    // must be unique.
    if (!validateRecordedDebugStep(step) || step.index !== index) return false;
    // Adds up the steps alone, without the commas and brackets of the list, and stops at the first
    // step that passes the limit.
    bytes += utf8Length(JSON.stringify(step));
    if (bytes > DEBUG_RECORDING_LIMITS.bytes) return false;
  }
  return true;
}

/**
 * A recording has no single frame and names no documents. Its own identifier stands where a stop
 * has that of its session.
 */
export function recordingOrigin({ projectId, id, revision }: DebugRecording): IdeRuntimeOrigin {
  return { projectId, identity: id, revision, frameId: null, documents: [] };
}

export interface RecordingQuestionPorts {
  /** Whether the project still is as the program was when it was recorded. */
  current(recording: DebugRecording): boolean;
  ask(question: string, source: IdeRuntimeSource): Promise<unknown>;
  reveal(recordingId: string, step: RecordedDebugStep): unknown;
}

/** Questions about a recorded run, each answered by one of its steps. */
export class IdeRecordingQuestions {
  readonly #ports: RecordingQuestionPorts;

  constructor(ports: RecordingQuestionPorts) {
    this.#ports = ports;
  }

  /** With a variable it is about the first step at which that one is negative. */
  async ask(recording: DebugRecording, question: string, variable?: string): Promise<RecordedDebugStep> {
    if (!validateDebugRecording(recording) || !this.#ports.current(recording)) {
      throw new Error('The recording revision is no longer current');
    }
    const { id, truncated } = recording;
    // When the variable is negative nowhere, or is not there at all, the question goes out with
    // the first steps instead.
    const selected = variable ? recording.steps.find((step) => isNegativeAt(step, variable)) : undefined;
    const steps = selected ? [selected] : recording.steps.slice(0, SENT_STEPS);
    const content = { recordingId: id, truncated, steps };
    const source = captureIdeRuntimeSource('debug.stop', recordingOrigin(recording), content);
    if (!source) throw new Error('The recording revision is no longer current');
    const answer = await this.#ports.ask(question, source);
    const stepIndex = isRecord(answer) ? answer['stepIndex'] : undefined;
    // The agent may have taken long, and its answer can be anything. A missing index and a
    // fraction such as 1.5 both end here.
    if (!this.#ports.current(recording) || !Number.isSafeInteger(stepIndex)) {
      throw new Error('Invalid or stale recording answer');
    }
    // Looked up among the steps that were sent, not in the whole recording. Of 40 steps the first
    // 32 go out, so an answer of 35 is refused although that step exists.
    const step = steps.find(({ index }) => index === stepIndex);
    if (!step) throw new Error('The answer references an uncaptured recording step');
    await this.#ports.reveal(id, step);
    return step;
  }
}

/**
 * Values are text, so the sign is read from their start. '-3' and '-0.05' match, while '-0' and
 * '-0.0' do not, because some digit other than zero has to follow.
 */
function isNegativeAt({ variables }: RecordedDebugStep, variable: string): boolean {
  return variables.some(({ name, value }) => name === variable && /^\s*-\s*(?:[1-9]|0*\.?0*[1-9])/.test(value));
}
