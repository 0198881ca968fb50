/** How the window's features reach agents. Without a plugin that runs them no command is supported. */
import type { IdeAssistantCommand, IdeAssistantRequest } from '#contracts/plugin-api/agents/ide-assistants.ts';
import type { IdeRuntimeSource } from '#contracts/plugin-api/evidence/runtime-source.ts';

export type AssistantRequest = Omit<IdeAssistantRequest, 'command'>;

export interface AssistantTask {
  readonly taskId: string;
  /** The agent's report. It rejects when the task fails or is cancelled, with a code for a message. */
  readonly result: Promise<unknown>;
  /** Settles once the task has ended. */
  cancel(): Promise<void>;
}

/** Of one task whose change the person has applied. */
export interface AppliedAssistantEdit {
  /** No change was left out. */
  readonly complete: boolean;
  readonly verified: boolean;
}

export interface AssistantTasks {
  /** Answers at once. Draw nothing of a command that is not supported. */
  supported(command: IdeAssistantCommand): boolean;
  /**
   * Starts a task. What the sources hold of runs, stops and profiles leaves the window only as the person allows: where
   * they refuse, it rejects with `isAssistantDeclined`.
   */
  launch(command: IdeAssistantCommand, request: AssistantRequest): Promise<AssistantTask>;
  /** Whether the source may be sent. Asked here, the person is not asked again by `launch`. */
  approve(source: IdeRuntimeSource): Promise<boolean>;
}

/** The assistants of a window, as its other features use them. */
export interface IdeAssistants extends AssistantTasks {
  /** `supported` may answer otherwise from now on. Answers the unsubscription. */
  onAvailabilityChanged(listener: () => void): () => void;
  /** Shows what a task prepared as an ordinary review of edits. Answers whether everything checked was applied. */
  reviewAssistantEdit(taskId: string, afterApply?: (result: AppliedAssistantEdit) => Promise<void>): Promise<boolean>;
  /** Opens the task in the plugin that runs it. */
  openTask(taskId: string): Promise<void>;
}

export const ASSISTANT_CONTEXT_DECLINED = 'ide_action_context_declined';

/** The person chose not to send what the task needs: an end of its own, and no failure. */
export function isAssistantDeclined(error: unknown): boolean {
  return error instanceof Error && error.message === ASSISTANT_CONTEXT_DECLINED;
}
