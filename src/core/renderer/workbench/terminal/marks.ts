/*
 * Turns one control event of a terminal into a mark, a plain record told apart by its `kind`. The
 * function keeps no state and looks at a single event, so marks come in the order in which events
 * are passed in. Events that say nothing of a place in the output give undefined, which callers
 * must expect.
 */
import type { TerminalConsumerPolicy, TerminalControlEvent } from '#contracts/shared/terminal/control-messages.ts';
import type { TerminalLocationRef } from '#contracts/shared/terminal/locations.ts';
import type { TerminalHistoryDecision } from '#contracts/shared/terminal/runs.ts';

/** What a shell has told of the place in its output where the emulator's cursor now stands. */
export type TerminalMark =
  | { readonly kind: 'prompt-start' | 'prompt-end' | 'output-start' }
  | {
      readonly kind: 'command';
      readonly command: string;
      /**
       * The type lets this be absent, though the function below sets it for each accepted command;
       * `history-decision` requires it.
       */
      readonly commandConsumerPolicy?: TerminalConsumerPolicy;
      readonly commandRedactions: number;
    }
  | { readonly kind: 'command-end'; readonly runId: string; readonly exitCode: number | null }
  | { readonly kind: 'cwd'; readonly cwd: string; readonly location: TerminalLocationRef }
  | {
      readonly kind: 'history-decision';
      readonly decision: TerminalHistoryDecision;
      readonly reason: string;
      readonly commandConsumerPolicy: TerminalConsumerPolicy;
    };

/** The only source of marks: nothing that a program prints ever makes one. */
export function terminalMarkFromSecureControl(event: TerminalControlEvent): TerminalMark | undefined {
  switch (event.kind) {
    case 'prompt.started':
      return { kind: 'prompt-start' };
    case 'prompt.ready':
      return { kind: 'prompt-end' };
    case 'command.accepted': {
      const { text, consumerPolicy, redactions } = event.command;
      return { kind: 'command', command: text, commandConsumerPolicy: consumerPolicy, commandRedactions: redactions };
    }
    case 'command.started':
      return { kind: 'output-start' };
    case 'command.finished': {
      const { exit, journal } = event;
      // A command that a signal ended has no exit code, so null stands for it. An exit with code 0
      // stays 0, so test for null and not for a falsy value.
      return { kind: 'command-end', runId: journal.id, exitCode: exit.kind === 'signal' ? null : exit.code };
    }
    case 'location.changed':
      return { kind: 'cwd', cwd: event.location.displayPath, location: event.location };
    case 'history.decision': {
      const { decision, reason, consumerPolicy } = event.history;
      return { kind: 'history-decision', decision, reason, commandConsumerPolicy: consumerPolicy };
    }
    case 'input.snapshot':
    case 'features.changed':
      return undefined;
  }
}
