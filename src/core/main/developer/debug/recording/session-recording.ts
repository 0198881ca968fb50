import type { DebugRecording } from '#contracts/shared/debug/recording.ts';
import { JS_DEBUG_ADAPTER_ID } from '#core/shared/developer/default-debug-adapters.ts';
import { DebugRecordingArtifacts } from './artifacts.ts';
import { JsDebugStatementRecorder, type RecordedSession } from './statement-recorder.ts';

export interface SessionRecordingPorts {
  launched(): boolean;
  root(): string;
}

/** Records the statements of one js-debug session. */
export class DebugSessionRecording {
  readonly #session: RecordedSession;
  readonly #ports: SessionRecordingPorts;
  readonly #recorder: JsDebugStatementRecorder;

  constructor(session: RecordedSession, ports: SessionRecordingPorts) {
    this.#session = session;
    this.#ports = ports;
    this.#recorder = new JsDebugStatementRecorder(session);
  }

  /** The session has another state. */
  event(): void {
    this.#recorder.event();
  }

  /** With `fromEntry` it waits for the stop that the launch asked for. */
  async record(projectId: string, revision: string, signal: AbortSignal, fromEntry = false): Promise<DebugRecording> {
    if (!this.#ports.launched() || this.#session.snapshot.adapterId !== JS_DEBUG_ADAPTER_ID) {
      throw new Error('Statement recording requires a launched Node.js session');
    }
    const artifacts = new DebugRecordingArtifacts(this.#ports.root());
    try {
      await artifacts.prepare();
      const recorded = await this.#recorder.record(signal, fromEntry);
      if (signal.aborted || this.#session.snapshot.status === 'failed') throw new Error('Recording session ended');
      await artifacts.writeSteps(recorded);
      return await artifacts.read(projectId, revision, 'js-debug');
    } finally {
      await artifacts.dispose();
    }
  }

  /** A recording under way learns that the session has closed. */
  dispose(): void {
    this.#recorder.event();
  }
}
