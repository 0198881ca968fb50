/** The IDE's tools for agents, as other features of the host use them. */
import type {
  IdeToolAttempt,
  IdeToolCall,
  IdeToolRow,
  IdeVerificationAnswer,
  IdeVerificationRequest,
} from '#contracts/plugin-api/agents/ide-tools.ts';
import type { IdeToolResult } from '#contracts/shared/ai-tasks/ide/tools.ts';
import type { Page } from '#contracts/shared/shell/index.ts';

/** The plugin on whose behalf the tools run, in one window. */
export interface IdeToolCaller {
  readonly page: Page;
  /** Keys what is kept for the window. */
  readonly ownerId: string;
  readonly pluginId: string;
  readonly installationId: string;
  readonly signal: AbortSignal;
  /** Throws when the plugin or the window's project is another by now. */
  assertCurrent(): void;
}

/** Call it inside the window's invocation. What may not be served rejects, with a code as the message. */
export interface IdeWorkspaceTools {
  catalogue(caller: IdeToolCaller, attempt: IdeToolAttempt): Promise<readonly IdeToolRow[]>;
  invoke(caller: IdeToolCaller, callId: string, call: IdeToolCall): Promise<IdeToolResult>;
  cancel(caller: Pick<IdeToolCaller, 'ownerId' | 'pluginId'>, callId: string): boolean;
  verify(caller: IdeToolCaller, callId: string, request: IdeVerificationRequest): Promise<IdeVerificationAnswer>;
}
