import type { TerminalHistoryMode } from '#contracts/shared/channels/terminal.ts';
import type { TerminalConsumerPolicy, TerminalControlEvent } from '#contracts/shared/terminal/control-messages.ts';
import { isPrivateTerminalCommand } from '#core/shared/terminal/private-commands.ts';
import { redact } from '#core/shared/terminal/redaction.ts';
import { TerminalJournal } from '../journal/terminal-journal.ts';
import type { ControlRequest } from '../pty/contract.ts';
import type { ControlEnvelope } from './protocol.ts';

const POLICY_BY_MODE: Readonly<Record<TerminalHistoryMode, TerminalConsumerPolicy>> = {
  persist: 'persist',
  session: 'session-only',
  off: 'display-only',
};

/** Keeps a terminal's journal and location by its shell's events, and makes each into what the window may know. */
export class ControlEventProjection {
  readonly journal: TerminalJournal;
  readonly #terminal: ControlRequest;
  #consumerPolicy: TerminalConsumerPolicy = 'display-only';

  constructor(terminal: ControlRequest) {
    this.#terminal = terminal;
    this.journal = new TerminalJournal(terminal.id);
  }

  /** Null for an event that does not fit what the host knows of the terminal. */
  project({ kind, payload, sequence }: ControlEnvelope): TerminalControlEvent | null {
    const { journal } = this;
    const { location, historyMode } = this.#terminal;
    switch (kind) {
      case 'command.accepted': {
        const { text, count } = redact(payload.command, { typed: true });
        const isSecret = count > 0 || isPrivateTerminalCommand(payload.command);
        this.#consumerPolicy = isSecret ? 'display-only' : POLICY_BY_MODE[historyMode];
        journal.accept(payload.commandId, text);
        return { kind, command: { text, consumerPolicy: this.#consumerPolicy, redactions: count } };
      }
      case 'history.decision': {
        const { commandId, decision, reason } = payload;
        const consumerPolicy = decision === 'persist' ? this.#consumerPolicy : 'display-only';
        return journal.decide(commandId, payload) ? { kind, history: { decision, reason, consumerPolicy } } : null;
      }
      case 'command.started':
        return journal.start(payload.commandId, sequence, location.ref) ? { kind } : null;
      case 'command.finished': {
        const run = journal.finish(payload.commandId, payload.exit);
        return run ? { kind, exit: payload.exit, journal: run } : null;
      }
      case 'location.changed':
        return location.moveTo(payload) ? { kind, location: location.ref } : null;
      case 'prompt.started':
      case 'prompt.ready':
      case 'input.snapshot':
      case 'features.changed':
        return { kind };
    }
  }
}
