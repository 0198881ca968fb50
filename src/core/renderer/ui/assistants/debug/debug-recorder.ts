/*
 * Has the host record a new program or the statements of a running session, and keeps the last
 * recording for showing and for questions. Both ways go through `#record`, which holds a fresh
 * identifier in `#operation` for as long as the run is wanted. Cancelling clears that identifier
 * first, and a run compares it after its waits, so the outcome of an ended run is dropped.
 * Questions go to `IdeRecordingQuestions`, which reports the step of an answer back as the
 * selected one.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type {
  DebugRecording,
  DebugRecordingProvider,
  DebugRecordingRefusal,
  RecordedDebugStep,
} from '#contracts/shared/debug/recording.ts';
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { DebugRecordingController } from '../../developer/debug/contract.ts';
import { IdeRecordingQuestions, type RecordingQuestionPorts } from './recording-questions.ts';

/**
 * Typed by provider, so a provider that is added to the contract does not compile until it has a
 * message here.
 */
const MODES: Readonly<Record<DebugRecordingProvider, MessageKey>> = {
  'js-debug': 'ideAssist.modeNode',
  'python-monitoring': 'ideAssist.modePython',
  rr: 'ideAssist.modeRr',
};
/**
 * Several reasons share a message, by what the person can do about them. A new reason has to be
 * added here before the code compiles.
 */
const REFUSALS: Readonly<Record<DebugRecordingRefusal, MessageKey>> = {
  recording_requires_program_launch: 'ideAssist.recordingNeedsProgram',
  recording_adapter_unavailable: 'ideAssist.recordingUnsupported',
  recording_adapter_unsupported: 'ideAssist.recordingUnsupported',
  recording_executor_unavailable: 'ideAssist.recordingUnsupported',
  recording_runtime_not_selected: 'ideAssist.recordingNeedsRuntime',
  recording_runtime_unavailable: 'ideAssist.recordingNeedsRuntime',
  recording_runtime_unverified: 'ideAssist.recordingNeedsRuntime',
  recording_requires_python_312: 'ideAssist.recordingNeedsPython',
  rr_requires_linux: 'ideAssist.recordingNeedsRr',
  rr_or_gdb_missing: 'ideAssist.recordingNeedsRr',
  rr_tools_unverified: 'ideAssist.recordingNeedsRr',
};

export interface DebugRecorderPorts {
  readonly host: Pick<
    HostApi,
    | 'debugRecordingCapability'
    | 'debugStartAdmission'
    | 'debugCancelStart'
    | 'debugRecordLaunch'
    | 'debugRecordStatements'
    | 'debugCancelRecording'
  >;
  /** The configuration that the person wants to run; undefined when they choose none. */
  chooseLaunch(): Promise<
    { readonly configuration: DebugLaunchConfiguration; readonly workspaceRoot: string } | undefined
  >;
  /** Moves with every edit of an open document. */
  documentRevision(): string;
  /** Only of the project that is open. */
  current(recording: DebugRecording): boolean;
  /** Undefined while no agent answers questions. */
  ask(): RecordingQuestionPorts['ask'] | undefined;
  openStep(step: RecordedDebugStep): void;
  canRecord(): boolean;
  /** The presented session, if each of its statements can be recorded. */
  recordable(): string | undefined;
  notify(message: string, error?: boolean): void;
  changed(): void;
}

/** Runs a program and keeps each of its steps. The last recording stays until the next one, or the project, comes. */
export class DebugRecorder implements DebugRecordingController {
  readonly #ports: DebugRecorderPorts;
  readonly #questions: IdeRecordingQuestions;
  /**
   * The identifier of the run that is wanted, undefined when there is none. `active` is derived
   * from it.
   */
  #operation: string | undefined;
  #recording: DebugRecording | null = null;
  #selected: RecordedDebugStep | null = null;

  constructor(ports: DebugRecorderPorts) {
    this.#ports = ports;
    this.#questions = new IdeRecordingQuestions({
      current: (recording) => ports.current(recording),
      // The port is read when a question is asked, not when the recorder is built, because the
      // agent may come or go in between.
      ask: (...given) => {
        const ask = ports.ask();
        if (!ask) throw new Error('task_execution_unavailable');
        return ask(...given);
      },
      reveal: (id, step) => {
        // Another recording may have come while the agent was answering. Its selection must not be
        // set to a step of the former one.
        if (this.#recording?.id !== id) return;
        this.#selected = step;
        ports.changed();
        ports.openStep(step);
      },
    });
  }

  get available(): boolean {
    return !this.active && this.#ports.canRecord();
  }

  get active(): boolean {
    return this.#operation !== undefined;
  }

  get recording(): DebugRecording | null {
    return this.#recording;
  }

  get selected(): RecordedDebugStep | null {
    return this.#selected;
  }

  /**
   * The function that it returns stays bound to the recording of this moment, even when a later
   * one takes its place.
   */
  get ask(): DebugRecordingController['ask'] {
    const recording = this.#recording;
    if (!recording || !this.#ports.ask()) return undefined;
    return (question, variable) => this.#questions.ask(recording, question, variable);
  }

  get recordStatements(): (() => Promise<void>) | undefined {
    // During a run the session is not even looked up, and the action is absent.
    const session = this.active ? undefined : this.#ports.recordable();
    if (session === undefined) return undefined;
    // These functions are called without their object, so the ports must not rely on `this`.
    const { host, notify, documentRevision } = this.#ports;
    return () =>
      this.#record((operation) => {
        notify(t(MODES['js-debug']));
        return host.debugRecordStatements(session, operation, documentRevision());
      });
  }

  async recordAndRun(): Promise<void> {
    const { host, notify, documentRevision } = this.#ports;
    // `active` stays false while the person chooses a configuration, so `#record` checks it once
    // more afterwards.
    if (this.active) return;
    const launch = await this.#ports.chooseLaunch();
    if (!launch) return;
    const { configuration, workspaceRoot } = launch;
    await this.#record(async (operation, isWanted) => {
      const capability = await host.debugRecordingCapability(configuration, workspaceRoot);
      // Nothing has been admitted so far, so there is nothing to give back.
      if (!isWanted()) return undefined;
      if (!capability.available) {
        notify(t(REFUSALS[capability.reason]), true);
        return undefined;
      }
      notify(t(MODES[capability.provider]));
      const admissionId = await host.debugStartAdmission();
      // `cancel` tells the host just the identifier of the operation, and the host has not
      // received that yet. The admission would stay open if it were not returned here.
      if (!isWanted()) {
        await host.debugCancelStart(admissionId);
        return undefined;
      }
      const options = { cwd: workspaceRoot, admissionId };
      // The revision is read at the launch, after all the waits, so that edits made during them
      // are counted in.
      return await host.debugRecordLaunch(configuration, options, operation, documentRevision());
    });
  }

  async cancel(): Promise<void> {
    // The identifier is cleared before the host is called. The run is unwanted from that moment,
    // however long the host takes to answer. Without a run, just the change is announced.
    const operation = this.#operation;
    this.#operation = undefined;
    this.#ports.changed();
    if (operation !== undefined) await this.#ports.host.debugCancelRecording(operation);
  }

  /** The project is another one. */
  reset(): void {
    // Not waited for: `cancel` clears the operation before its first wait, so a late result can't
    // fill the recorder again after the fields below are emptied.
    void this.cancel();
    this.#recording = null;
    this.#selected = null;
  }

  /** The host can cancel only what has reached it: `isWanted` tells whether the person has ended it before. */
  async #record(
    run: (operation: string, isWanted: () => boolean) => Promise<DebugRecording | undefined>,
  ): Promise<void> {
    if (this.active) return;
    const operation = crypto.randomUUID();
    // Compares identifiers instead of asking whether some run is active. After a cancel and a new
    // start, the old run finds another identifier and stays unwanted.
    const isWanted = (): boolean => this.#operation === operation;
    this.#operation = operation;
    this.#ports.changed();
    try {
      const recording = await run(operation, isWanted);
      // A run that was refused or ended leaves the former recording and its selected step in
      // place.
      if (!recording || !isWanted()) return;
      this.#recording = recording;
      this.#selected = null;
    } catch (error) {
      // The failure of a run that was already ended is of no interest to its caller any more.
      if (isWanted()) throw error;
    } finally {
      // An old run that ends late must not clear the identifier of a newer one.
      if (isWanted()) this.#operation = undefined;
      this.#ports.changed();
    }
  }
}
