/*
 * Tracks a launched process from starting through running to one final state, and passes changes,
 * metadata and output to listeners. The owner reports events through the methods, while the holder
 * of the handle reads the snapshot, subscribes, and may stop or release. All state changes go
 * through one gate that ignores whatever follows a final state, so racing reports of an exit and a
 * stop do no harm to each other.
 */
import type { Event, Listener } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type {
  SessionTitleSource,
  TerminalLaunchHandle,
  TerminalLaunchMetadata,
  TerminalLaunchSnapshot,
} from './contract.ts';

export interface TerminalLaunchLifecyclePorts {
  /** Answers whether something was shown. */
  readonly reveal: (isAsked: boolean) => boolean;
  /** Resolves once the process is gone. */
  readonly stop: () => Promise<void>;
}

/** The exit code of a process that could not be brought to an end. */
const UNCONFIRMED = -1;

/** Follows one launched process, and tells whoever holds its handle. Its first final state stays. */
export class TerminalLaunchLifecycle {
  readonly handle: TerminalLaunchHandle;
  readonly #ports: TerminalLaunchLifecyclePorts;
  readonly #onChange = new Set<Listener<TerminalLaunchSnapshot>>();
  readonly #onMetadata = new Set<Listener<TerminalLaunchMetadata>>();
  readonly #onOutput = new Set<Listener<string>>();
  #snapshot: TerminalLaunchSnapshot = { state: 'starting', exitCode: null };
  /**
   * Shared by all who ask to stop, so the process is stopped once and they get the same result.
   */
  #stopping: Promise<TerminalLaunchSnapshot> | undefined;
  /**
   * Decides how a later exit is read: as one of its own accord, or as the result of stopping.
   */
  #stopAsked = false;
  #released = false;

  constructor(ports: TerminalLaunchLifecyclePorts) {
    this.#ports = ports;
    this.handle = {
      snapshot: () => this.#snapshot,
      onDidChange: this.#eventOf(this.#onChange),
      onDidMetadata: this.#eventOf(this.#onMetadata),
      onDidOutput: this.#eventOf(this.#onOutput),
      reveal: (isAsked = true) => ports.reveal(isAsked),
      stop: () => (this.#stopping ??= this.#stop()),
      // Drops the listeners and takes no new ones. The process goes on, and the snapshot is still
      // kept up to date.
      release: () => {
        this.#released = true;
        for (const listeners of [this.#onChange, this.#onMetadata, this.#onOutput]) listeners.clear();
      },
    };
  }

  get hasEnded(): boolean {
    return this.#snapshot.state !== 'starting' && this.#snapshot.state !== 'running';
  }

  running(): void {
    // A late report of running must not undo a final state.
    if (this.#snapshot.state === 'starting') this.#become({ state: 'running', exitCode: null });
  }

  /**
   * Without a stop, an exit code of 0 is kept as exited with 0. After a stop was asked for, -1
   * becomes a failure with the reason stop_failed and no exit code, and any other code counts as
   * stopped.
   */
  exited(exitCode: number | null): void {
    if (!this.#stopAsked) this.#become({ state: 'exited', exitCode });
    else if (exitCode === UNCONFIRMED) this.#become({ state: 'failed', exitCode: null, reason: 'stop_failed' });
    else this.#become({ state: 'exited', exitCode, reason: 'stopped' });
  }

  failed(): void {
    this.#become({ state: 'failed', exitCode: null });
  }

  /** The person has closed what showed the process, and so ended it. */
  disposed(): void {
    this.#become({ state: 'disposed', exitCode: null, reason: 'stopped' });
  }

  sessionTitle(title: string, source: SessionTitleSource): void {
    tell(this.#onMetadata, { title, source });
  }

  output(data: string): void {
    if (!this.hasEnded) tell(this.#onOutput, data);
  }

  async #stop(): Promise<TerminalLaunchSnapshot> {
    if (this.hasEnded) return this.#snapshot;
    // Set before the wait, because the process may report its exit while the port is still
    // stopping it. That report then counts as stopped, and the call after the wait changes
    // nothing.
    this.#stopAsked = true;
    try {
      await this.#ports.stop();
      this.exited(null);
    } catch (error) {
      console.error('[terminal] a process could not be stopped:', error);
      this.exited(UNCONFIRMED);
    }
    return this.#snapshot;
  }

  #become(snapshot: TerminalLaunchSnapshot): void {
    if (this.hasEnded) return;
    // Stored before the listeners are told, so one that reads the snapshot sees the new state.
    this.#snapshot = snapshot;
    tell(this.#onChange, snapshot);
  }

  #eventOf<Payload>(listeners: Set<Listener<Payload>>): Event<Payload> {
    return (listener) => {
      // After a release the caller still gets something to dispose, but is never told anything.
      if (!this.#released) listeners.add(listener);
      return { dispose: () => void listeners.delete(listener) };
    };
  }
}

/**
 * Goes through a copy, so listeners may come and go during the round. One removed by an earlier
 * listener is skipped, and one that throws does not keep the others from being told.
 */
function tell<Payload>(listeners: ReadonlySet<Listener<Payload>>, payload: Payload): void {
  for (const listener of Array.from(listeners)) {
    try {
      if (listeners.has(listener)) listener(payload);
    } catch (error) {
      console.error('[terminal] a listener of a launch failed:', error);
    }
  }
}
