import type { KnowledgeAnswer } from '#contracts/shared/channels/agents/ide-intelligence.ts';
import type { SymbolCitation } from '#contracts/plugin-api/services/knowledge/contracts.ts';
import type { IdeAssistantCommand } from '#contracts/plugin-api/agents/ide-assistants.ts';
import type { CodeFact, FactSource } from '#contracts/shared/intelligence/code-facts.ts';
import type { IntelligenceSymbol, SemanticSearchAnswer } from '#contracts/shared/intelligence/semantic-index.ts';

export type { KnowledgeAnswer };

/** Something that tells why a piece of code is as it is. */
export interface WhyFact {
  /** For an agent. */
  readonly text: string;
  /** For the person, where the text holds codes. */
  readonly title?: string;
  readonly source: FactSource;
}

export interface WhyReport {
  readonly symbol: IntelligenceSymbol;
  readonly facts: readonly WhyFact[];
  /** There while an agent can say more. */
  readonly explain?: (() => Promise<IntelligenceReport>) | undefined;
}

/** An agent's words, with what they rest on. */
export interface IntelligenceReport {
  readonly explanation: string;
  readonly sources: readonly FactSource[];
}

export interface DiagnosticInput {
  readonly filePath: string;
  readonly revision: string;
  readonly rule: string;
  readonly message: string;
  readonly ruleUrl: string;
  readonly toolDocumentationUrl: string;
}

export interface IntentResult extends SemanticSearchAnswer {
  /** Offered where nothing matches. */
  readonly fallback: readonly IntelligenceSymbol[];
}

/** How the engine reaches the window. Null stands for "nobody can tell". */
export interface IntelligencePorts {
  readonly resolveReviewFile: (root: string, relative: string) => string | null;
  readonly symbols: (file: string) => readonly IntelligenceSymbol[];
  readonly decisions: (symbol: IntelligenceSymbol, signal: AbortSignal) => Promise<readonly WhyFact[] | null>;
  readonly knowledge: (symbol: IntelligenceSymbol, signal: AbortSignal) => Promise<readonly SymbolCitation[]>;
  /** Whether somebody tells the team's knowledge of the window's project. */
  readonly hasKnowledge: () => Promise<boolean>;
  readonly tests: (symbol: IntelligenceSymbol, signal: AbortSignal) => Promise<readonly WhyFact[] | null>;
  readonly history: (symbol: IntelligenceSymbol) => Promise<readonly WhyFact[] | null>;
  readonly search: (query: string) => Promise<SemanticSearchAnswer>;
  /** Symbols by their names. */
  readonly named: (query: string) => Promise<readonly IntelligenceSymbol[]>;
  readonly openCommit: (commit: string, file: string) => Promise<void>;
  /** Shows an entry of the team's knowledge that was cited before. */
  readonly openKnowledge: (id: string) => Promise<void>;
  readonly supported: (command: IdeAssistantCommand) => boolean;
  readonly action: (
    command: IdeAssistantCommand,
    payload: unknown,
    file: string | null,
    signal: AbortSignal,
  ) => Promise<unknown>;
  readonly reviewFix: (input: DiagnosticInput, fix: IntelligenceReport, signal: AbortSignal) => Promise<void>;
}

export type { CodeFact, FactSource, IntelligenceSymbol };
