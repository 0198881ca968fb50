/** What the workbench's own assistants ask of agents: their commands, and what a task of theirs is about. */
import { canonicalJson2 } from '../../shared/json/canonical.ts';
import { sha256Hex } from '../../shared/json/sha256.ts';
import type { IdeRuntimeOrigin, IdeRuntimeSource } from '../evidence/runtime-source.ts';

/** Each is served by one builtin action, whose `config.commands` names it. */
export const IDE_ASSISTANT_COMMANDS = Object.freeze([
  'inline-chat',
  'refactoring',
  'code.why',
  'diagnostics.explain',
  'diagnostics.fix',
  'run.configure',
  'run.explain-failure',
  'debug.explain-stop',
  'debug.investigate',
  'debug.breakpoint',
  'debug.ask-recording',
  'performance.explain-hot-path',
  'performance.find-leak',
  'performance.explain-regression',
  'performance.optimize',
  'explain-test-failure',
  'cover-tests',
] as const);
export type IdeAssistantCommand = (typeof IDE_ASSISTANT_COMMANDS)[number];

/** The form of what a builtin action works on. */
export const IDE_ASSISTANT_SUBJECT = Object.freeze({
  kind: 'ide-assistant',
  schemaId: 'vorn.ide-assistant.subject',
  schemaVersion: 1,
});

/** UTF-16 units of the `reportJson` that it answers with. */
export const IDE_ASSISTANT_REPORT_CHARS = 65_536;

/** By these names the host's checks stand in a task's verifications. */
export const IDE_ASSISTANT_VERIFIERS = Object.freeze({
  refactoring: 'builtin/ide-refactoring',
  performance: 'builtin/ide-performance',
  debugRegression: 'builtin/ide-debug-regression',
});

/** What an agent is asked, and the evidence for it. A subject carries it as JSON text, since evidence has any members. */
export interface IdeAssistantRequest {
  readonly command: IdeAssistantCommand;
  readonly origin: IdeRuntimeOrigin;
  readonly sources: readonly IdeRuntimeSource[];
  readonly instruction: string;
}

/** The data of a builtin action's subject. */
export interface IdeAssistantSubjectData {
  /** What the person sees of it, such as the name of a file. */
  readonly display: string;
  /** An `IdeAssistantRequest`. */
  readonly requestJson: string;
}

/** One text for everything that a task was started from. An agent names it to say which state its answer is about. */
export function ideAssistantRevision(origin: IdeRuntimeOrigin): string {
  return `sha256:${sha256Hex(canonicalJson2(origin))}`;
}
