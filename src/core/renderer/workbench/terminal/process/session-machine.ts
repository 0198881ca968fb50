import type { TerminalControlStatusMessage } from '#contracts/shared/terminal/control-messages.ts';
import type { BlockState } from '../blocks/terminal-blocks.ts';

/** The life of one terminal process, as its window sees it. */
export type ProcessState =
  | { readonly phase: 'starting' }
  | { readonly phase: 'running'; readonly ptyId: string }
  /** It has ended; the rest of its output is still being drawn, and acknowledged under this id. */
  | { readonly phase: 'draining'; readonly ackPtyId: string }
  | { readonly phase: 'exited' }
  | { readonly phase: 'failed' }
  | { readonly phase: 'disposed' };

export type ProcessEvent =
  | { readonly type: 'process.created'; readonly ptyId: string; readonly generation?: string | undefined }
  | { readonly type: 'process.create-failed' }
  | { readonly type: 'process.exit' }
  | { readonly type: 'process.drained' }
  | { readonly type: 'process.dispose' };

/** The channel on which the shell reports. "closed" and "failed" are final. */
export type ProtocolState =
  | { readonly phase: 'closed' | 'failed' }
  | { readonly phase: 'connecting'; readonly generation: string }
  | { readonly phase: 'active'; readonly generation: string; readonly features: readonly string[] };

export type ShellEvent =
  | { readonly type: 'protocol.status'; readonly status: TerminalControlStatusMessage }
  | { readonly type: 'block.changed'; readonly mode: BlockState }
  | { readonly type: 'line.changed'; readonly isEmpty: boolean };

export interface SessionSnapshot {
  readonly process: ProcessState;
  readonly protocol: ProtocolState;
  readonly block: BlockState;
  /** "none" away from a prompt; "dirty" once anything was typed at it. */
  readonly shellLine: 'none' | 'empty' | 'dirty';
  /** Who reads the next key. "shell" only at a prompt that the shell has told of. */
  readonly inputOwner: 'none' | 'shell' | 'program';
}

/** Keeps the state of a terminal's session, and refuses what can't follow on it. */
export class TerminalSessionMachine {
  #process: ProcessState = { phase: 'starting' };
  #protocol: ProtocolState = { phase: 'closed' };
  #block: BlockState = 'raw';
  #shellLine: SessionSnapshot['shellLine'] = 'none';

  get process(): ProcessState {
    return this.#process;
  }

  /** The process that takes input. */
  get ptyId(): string | undefined {
    return this.#process.phase === 'running' ? this.#process.ptyId : undefined;
  }

  /** The process whose output is drawn and acknowledged. */
  get ackPtyId(): string | undefined {
    return this.#process.phase === 'draining' ? this.#process.ackPtyId : this.ptyId;
  }

  get disposed(): boolean {
    return this.#process.phase === 'disposed';
  }

  snapshot(): SessionSnapshot {
    const reader = this.#protocol.phase === 'active' && this.#block === 'prompt' ? 'shell' : 'program';
    return {
      process: this.#process,
      protocol: this.#protocol,
      block: this.#block,
      shellLine: this.#shellLine,
      inputOwner: this.#process.phase === 'running' ? reader : 'none',
    };
  }

  /** Answers whether the event applied; if not, nothing changed. */
  dispatch(event: ProcessEvent | ShellEvent): boolean {
    if (event.type === 'protocol.status') return this.#followProtocol(event.status);
    if (event.type === 'block.changed') {
      if (event.mode === this.#block) return false;
      this.#block = event.mode;
      // Nothing is known of the line until a prompt's end says so.
      this.#shellLine = event.mode === 'prompt' ? 'dirty' : 'none';
      return true;
    }
    if (event.type === 'line.changed') {
      if (this.#block !== 'prompt') return false;
      this.#shellLine = event.isEmpty ? 'empty' : 'dirty';
      return true;
    }
    const next = follow(this.#process, event);
    if (!next) return false;
    this.#process = next;
    if (event.type === 'process.created' && event.generation !== undefined) {
      this.#protocol = { phase: 'connecting', generation: event.generation };
    } else if (next.phase !== 'draining') {
      this.#protocol = { phase: 'closed' };
    }
    return true;
  }

  #followProtocol(status: TerminalControlStatusMessage): boolean {
    const { generation } = status;
    if (!('generation' in this.#protocol) || this.#protocol.generation !== generation) return false;
    if (status.state === 'active') this.#protocol = { phase: 'active', generation, features: [...status.features] };
    else if (status.state === 'failed' || status.state === 'closed') this.#protocol = { phase: status.state };
    else return false;
    return true;
  }
}

function follow(state: ProcessState, event: ProcessEvent): ProcessState | undefined {
  const { phase } = state;
  switch (event.type) {
    case 'process.created':
      return phase === 'starting' ? { phase: 'running', ptyId: event.ptyId } : undefined;
    case 'process.create-failed':
      return phase === 'starting' || phase === 'running' ? { phase: 'failed' } : undefined;
    case 'process.exit':
      return phase === 'running' ? { phase: 'draining', ackPtyId: state.ptyId } : undefined;
    case 'process.drained':
      return phase === 'draining' ? { phase: 'exited' } : undefined;
    case 'process.dispose':
      return phase === 'disposed' ? undefined : { phase: 'disposed' };
  }
}
