import type { terminal } from '#contracts/shared/i18n/messages/developer/terminal.ts';
import type { TerminalCommandProposal } from '../proposals.ts';

export interface DiagnosisInput {
  readonly command: string;
  readonly exitCode: number | null;
  readonly output: string;
  readonly platform: string;
  /** The name of the shell's program, which decides the quoting. */
  readonly shell: string;
  /** Command lines of the history, or just their programs. */
  readonly known: readonly string[];
}

export interface RuleHint {
  readonly key: keyof typeof terminal.diagnose;
  readonly vars?: Readonly<Record<string, string>>;
  readonly proposal?: TerminalCommandProposal;
}

export interface DiagnosisHint extends RuleHint {
  readonly adapterId: string;
}

/** Answers nothing rather than a guess. */
export type DiagnosisRule = (input: DiagnosisInput) => RuleHint | undefined;
