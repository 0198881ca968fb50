import type { PluginScheduleRunDescriptor } from '../workers/messages/invocations.ts';

/** The authority of one run. A report counts only while the run is live and its generations stand. */
export interface PluginScheduleRunToken {
  readonly runId: string;
  readonly recordKey: string;
  readonly installationId: string;
  readonly taskId: string;
  readonly runOrdinal: number;
  readonly occurrence: PluginScheduleRunDescriptor['occurrence'];
  readonly scheduleGeneration: number;
  readonly consentGeneration: number;
  readonly declarationDigest: string;
  readonly rootGrantId: string | null;
  /** The methods that the run may call. */
  readonly operations: readonly string[];
  readonly expiresAtMs: number;
}

/** A run on its way to whoever runs the task. */
export interface PluginScheduleDelivery {
  readonly pluginId: string;
  readonly token: PluginScheduleRunToken;
  readonly descriptor: PluginScheduleRunDescriptor;
}
