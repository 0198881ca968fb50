import type { CreatedPty } from '#contracts/shared/channels/terminal.ts';
import type { TerminalControlFailure, TerminalControlMessage } from '#contracts/shared/terminal/control-messages.ts';
import type { TerminalLocationRef } from '#contracts/shared/terminal/locations.ts';
import type { TerminalRun } from '#contracts/shared/terminal/runs.ts';
import { type TerminalMark, terminalMarkFromSecureControl } from '../marks.ts';

/** Whether marks come. "plain" is a program that never reports, or one that has ended. */
export type ControlMode =
  | { readonly mode: 'plain' | 'connecting' | 'active' }
  | { readonly mode: 'failed'; readonly reason: TerminalControlFailure };

export interface ShellSessionPorts {
  readonly controlMode: (mode: ControlMode) => void;
  /** The emulator's cursor stands at the mark's place. */
  readonly applyTerminalMark?: (mark: TerminalMark) => void;
  /** The host's record of a command; told right before the mark of its end. */
  readonly journal?: (run: TerminalRun) => void;
}

/** Follows what the host tells of a pane's shell, from one process of the pane to the next. */
export class ShellSessionController {
  readonly #ports: ShellSessionPorts;
  /** That of the channel which still counts. */
  #generation: string | undefined;
  #location: TerminalLocationRef | undefined;

  constructor(ports: ShellSessionPorts) {
    this.#ports = ports;
  }

  /** The shell's folder as last told. */
  get location(): TerminalLocationRef | undefined {
    return this.#location;
  }

  attach({ controlGeneration, controlLocation }: CreatedPty): void {
    this.#generation = controlGeneration;
    this.#location = controlLocation;
    this.#ports.controlMode({ mode: controlGeneration === undefined ? 'plain' : 'connecting' });
  }

  observe(message: TerminalControlMessage): void {
    const { controlMode, applyTerminalMark, journal } = this.#ports;
    if (message.generation !== this.#generation) return;
    if (message.type === 'status') {
      if (message.state === 'failed' || message.state === 'closed') this.#generation = undefined;
      if (message.state === 'failed') controlMode({ mode: 'failed', reason: message.reason });
      else controlMode({ mode: MODE_BY_STATE[message.state] });
      return;
    }
    if (message.kind === 'location.changed') this.#location = message.location;
    if (message.kind === 'command.finished') journal?.(message.journal);
    const mark = terminalMarkFromSecureControl(message);
    if (mark) applyTerminalMark?.(mark);
  }
}

const MODE_BY_STATE = {
  requested: 'connecting',
  handshaking: 'connecting',
  active: 'active',
  closed: 'plain',
} as const;
