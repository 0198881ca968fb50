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
  | { readonly type: 'process.created'; readonly ptyId: string }
  | { readonly type: 'process.create-failed' }
  | { readonly type: 'process.exit' }
  | { readonly type: 'process.drained' }
  | { readonly type: 'process.dispose' };

/** Keeps the state of a terminal's session, and refuses what can't follow on it. */
export class TerminalSessionMachine {
  #process: ProcessState = { phase: 'starting' };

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

  /** Answers whether the event applied; if not, nothing changed. */
  dispatch(event: ProcessEvent): boolean {
    const next = follow(this.#process, event);
    if (!next) return false;
    this.#process = next;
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
