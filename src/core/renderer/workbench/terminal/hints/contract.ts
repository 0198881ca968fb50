import type {
  TerminalAgentRunPlan,
  TerminalFailure,
  TerminalFollowUp,
  TerminalIntent,
} from '#core/shared/terminal/assistant.ts';
import type { TerminalCommandProposal } from '#core/shared/terminal/proposals.ts';

export type AssistantPurpose = 'explain' | 'intent' | 'handOff';

/** A plugin's help in terminals. Each call answers something like a `TerminalSuggestion`, and ends with its signal. */
export interface TerminalAssistant {
  readonly explainFailure?: (failure: TerminalFailure, signal: AbortSignal) => Promise<unknown>;
  readonly commandFromText?: (request: TerminalIntent, signal: AbortSignal) => Promise<unknown>;
  /** Something like a `TerminalAgentRunProfile`; without a valid one nothing is handed off. */
  readonly handOffProfile?: unknown;
  /** Of the plan, the agent gets the folder only as a location's handle unless the failure names it. */
  readonly handOff?: (failure: TerminalFailure, plan: TerminalAgentRunPlan, signal: AbortSignal) => Promise<unknown>;
  readonly followUp?: (request: TerminalFollowUp, signal: AbortSignal) => Promise<unknown>;
}

export interface AssistantSelection {
  readonly pluginId: string;
  /** Another one after each start of the plugin. */
  readonly providerGeneration: number;
  readonly assistant: TerminalAssistant;
}

/** The window's registry of assistants. */
export interface TerminalAssistants {
  /** `cwd` is the terminal's folder, for assistants that serve one workspace. */
  select(purpose: AssistantPurpose, cwd: string): AssistantSelection | undefined;
  /** A provider came, changed or left. Answers the end of the subscription. */
  onDidChange(listener: () => void): () => void;
}

/** What terminals need of their window to ask assistants. */
export interface TerminalAssistance {
  readonly terminalAssistants: TerminalAssistants;
  readonly workspaceFolders: () => readonly string[];
  readonly confirmAgentRun: (plan: TerminalAgentRunPlan) => Promise<'run' | 'always' | 'cancel'>;
  /** Lets runs with this grant start unasked from now on. */
  readonly allowAlways: (grant: string) => void;
}

/** What the card under the prompt shows. */
export interface HintView {
  readonly source: 'rule' | 'assistant';
  readonly text: string;
  readonly proposal?: TerminalCommandProposal | undefined;
  readonly markdown?: boolean;
  /** An answer is on its way. */
  readonly pending?: boolean;
  readonly canAsk?: boolean;
  readonly canHandOff?: boolean;
  readonly canFollowUp?: boolean;
}
