import type { DebugRecording, RecordedDebugStep } from '#contracts/shared/debug/recording.ts';
import type { LiveProfiles } from '../../../model/developer/debug/features/live-profiles.ts';

export type ReportError = (error: unknown) => void;

/** Records a run step by step, and answers questions about it. */
export interface DebugRecordingController {
  readonly available: boolean;
  readonly active: boolean;
  readonly recording: Pick<DebugRecording, 'steps' | 'truncated'> | null | undefined;
  readonly selected: RecordedDebugStep | null | undefined;
  recordAndRun(): Promise<unknown>;
  /** Absent unless the presented session can be recorded from here on. */
  readonly recordStatements?: (() => Promise<unknown>) | undefined;
  cancel(): unknown;
  /** Absent while no assistant answers questions. */
  readonly ask?: ((question: string, variable: string | undefined) => Promise<unknown>) | undefined;
}

export interface DebugAssistantContext {
  readonly stopped: boolean;
  readonly reportError: ReportError;
  /** Of the selected frame. */
  readonly location: { readonly filePath: string; readonly line: number } | undefined;
  /** Whatever was connected together with the assistant. */
  readonly memory: unknown;
}

export interface DebugAssistantView {
  /** Fills the emptied end of the call stack's section, at every paint. `action` makes its buttons. */
  render(host: HTMLElement, context: DebugAssistantContext): void;
  /** Starts the program again, to stop at a line for the investigation. Absent while there is none. */
  readonly investigateAt?: ((filePath: string, line: number) => Promise<unknown>) | undefined;
}

/** What assistants add to the panels. Without them nothing of it is drawn. */
export interface DebugPanelAdditions {
  readonly recording?: DebugRecordingController | undefined;
  readonly assistant?: DebugAssistantView | undefined;
  readonly debugMemory?: unknown;
  readonly anomaliesEnabled?: (() => boolean) | undefined;
}

export interface DebugPanelPorts {
  /** The line counts from zero. */
  readonly openFile: (path: string, line: number) => void;
  readonly displayPath: (path: string) => string;
  readonly editBreakpoint: (filePath: string, line: number) => void;
  readonly copy: (text: string) => Promise<unknown>;
  readonly additions: () => DebugPanelAdditions;
  readonly profiles: LiveProfiles;
}

/** What the form beside the editors has beyond that of the bottom panel. */
export interface CompactDebugPanel {
  readonly start: () => void;
  readonly openConsole: () => void;
  readonly createLaunchFile: () => void;
}
