import type { TerminalHistoryMode } from '#contracts/shared/channels/terminal.ts';
import type { TerminalConsumerPolicy, TerminalControlEvent } from '#contracts/shared/terminal/control-messages.ts';
import { isPrivateTerminalCommand } from '#core/shared/terminal/private-commands.ts';
import { redact } from '#core/shared/terminal/redaction.ts';
import { TerminalJournal } from '../journal/terminal-journal.ts';
import type { ControlRequest } from '../pty/contract.ts';
import type { ControlEnvelope, ControlPayloads } from './protocol.ts';
import { TypedLine } from './typed-line.ts';

const POLICY_BY_MODE: Readonly<Record<TerminalHistoryMode, TerminalConsumerPolicy>> = {
  persist: 'persist',
  session: 'session-only',
  off: 'display-only',
};

const KEPT = { decision: 'persist', reason: 'default' } as const;

/** Keeps a terminal's journal and location by its shell's events, and makes each into what the window may know. */
export class ControlEventProjection {
  readonly journal: TerminalJournal;
  readonly #terminal: ControlRequest;
  #consumerPolicy: TerminalConsumerPolicy = 'display-only';
  readonly #typed = new TypedLine();
  /** What the shell told instead of the line it was given: the newest that its history holds. */
  #snapshot: ControlPayloads['input.snapshot'] | undefined;
  #repeats = false;

  constructor(terminal: ControlRequest) {
    this.#terminal = terminal;
    this.journal = new TerminalJournal(terminal.id);
  }

  /** Takes what goes to the terminal. */
  type(input: string): void {
    this.#typed.type(input);
  }

  /** Null for an event that does not fit what the host knows of the terminal. */
  project({ kind, payload, sequence }: ControlEnvelope): TerminalControlEvent | null {
    const { journal } = this;
    const { location, historyMode } = this.#terminal;
    switch (kind) {
      case 'command.accepted': {
        const command = payload.command || this.#untoldCommand();
        const { text, count } = redact(command, { typed: true });
        const isSecret = count > 0 || isPrivateTerminalCommand(command);
        this.#consumerPolicy = isSecret ? 'display-only' : POLICY_BY_MODE[historyMode];
        journal.accept(payload.commandId, text);
        return { kind, command: { text, consumerPolicy: this.#consumerPolicy, redactions: count } };
      }
      case 'history.decision': {
        const { commandId } = payload;
        const { decision, reason } = this.#repeats ? KEPT : payload;
        const consumerPolicy = decision === 'persist' ? this.#consumerPolicy : 'display-only';
        return journal.decide(commandId, { decision, reason })
          ? { kind, history: { decision, reason, consumerPolicy } }
          : null;
      }
      case 'command.started':
        return journal.start(payload.commandId, sequence, location.ref) ? { kind } : null;
      case 'command.finished': {
        const run = journal.finish(payload.commandId, payload.exit);
        return run ? { kind, exit: payload.exit, journal: run } : null;
      }
      case 'location.changed':
        return location.moveTo(payload) ? { kind, location: location.ref } : null;
      case 'input.snapshot':
        this.#snapshot = payload;
        return { kind };
      case 'prompt.ready':
        this.#typed.promptReady();
        this.#snapshot = undefined;
        this.#repeats = false;
        return { kind };
      case 'prompt.started':
      case 'features.changed':
        return { kind };
    }
  }

  /** A line that only repeats the newest is as good for the person's history as that one was. */
  #untoldCommand(): string {
    const { value, cursor } = this.#snapshot ?? { value: '', cursor: 0 };
    // With its cursor behind the line, the shell leaves out repetitions and lines with a leading blank, and no others.
    const command = value === '' ? '' : this.#typed.entered(value, cursor === 0);
    this.#repeats = command !== '' && command === value;
    return command;
  }
}
