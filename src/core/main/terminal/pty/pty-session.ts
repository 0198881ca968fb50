import { sendEvent } from '#contracts/shared/channels/host.ts';
import { terminalChannels } from '#contracts/shared/channels/terminal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { EXIT_UNCONFIRMED, type ProcessJoin, type StartAttempt } from './contract.ts';
import { PtyInputQueue } from './input-queue.ts';
import { INPUT_LOSS_GRACE_MS, PTY_STOP_DEADLINE_MS } from './limits.ts';
import { OutputPacer } from './output-pacer.ts';

export interface PtySessionPorts {
  readonly id: string;
  readonly page: Page;
  readonly backend: StartAttempt;
  readonly processJoin: ProcessJoin | undefined;
  readonly clock: Clock;
  readonly onLateFailure: (error: unknown) => void;
}

/** One terminal of a window: its program, and what goes to and fro. */
export class PtySession {
  readonly id: string;
  readonly backend: StartAttempt;
  readonly input: PtyInputQueue;
  readonly output: OutputPacer;
  readonly #ports: PtySessionPorts;
  readonly #stopFailures: unknown[] = [];
  #stopRequestedAt: number | undefined;
  attached = false;

  constructor(ports: PtySessionPorts) {
    const { id, page, backend, clock } = ports;
    this.#ports = ports;
    this.id = id;
    this.backend = backend;
    this.input = new PtyInputQueue({
      write: (input) => backend.pty.write(input),
      onFailed(error) {
        // Keys pressed as the program ended are no loss.
        backend.pty.waitForExit(INPUT_LOSS_GRACE_MS).catch(() => {
          console.warn(`[pty] terminal ${id} takes no more input:`, error);
          sendEvent(page, terminalChannels.onPtyInputFailed, { id });
        });
      },
      clock,
    });
    this.output = new OutputPacer({
      send: (data) => sendEvent(page, terminalChannels.onPtyData, { id, data }),
      source: backend.pty,
      onSilentWindow: () => console.warn(`[pty] the window does not acknowledge the output of terminal ${id}`),
      clock,
    });
    backend.pty.onData((text) => this.output.queueVisible(text));
  }

  get stopping(): boolean {
    return this.#stopRequestedAt !== undefined;
  }

  /** Asks the program to end, once more if need be. Answers the failure of asking. */
  stop(): unknown {
    this.#stopRequestedAt ??= this.#ports.clock.monotonic();
    this.input.dispose();
    this.output.discardPending();
    try {
      this.backend.pty.kill();
      return undefined;
    } catch (error) {
      this.#stopFailures.push(error);
      return error;
    }
  }

  /** The program has ended: it takes no more input, and the launch's owner is told. */
  programEnded(): void {
    this.input.dispose();
    try {
      this.#ports.processJoin?.exited?.();
    } catch (error) {
      this.#ports.onLateFailure(error);
    }
  }

  /** Lets go of everything, and waits for the program's end as long as its deadline allows. */
  async release(): Promise<void> {
    const { clock, processJoin, onLateFailure } = this.#ports;
    const { pty } = this.backend;
    this.input.dispose();
    this.output.discardPending();
    const spent = clock.monotonic() - (this.#stopRequestedAt ?? clock.monotonic());
    const unconfirmed = await pty.waitForExit(Math.max(0, PTY_STOP_DEADLINE_MS - spent)).then(
      () => undefined,
      (error: unknown) => error,
    );
    const failures = [...this.#stopFailures];
    const mayEndLate =
      failures.length === 0 && unconfirmed instanceof Error && unconfirmed.message === EXIT_UNCONFIRMED;
    if (unconfirmed !== undefined) failures.push(unconfirmed);
    try {
      await processJoin?.disposed?.(
        failures.length === 0 ? undefined : new AggregateError(failures, 'PTY cleanup failed'),
      );
      if (mayEndLate) {
        void pty
          .whenRetired()
          .then(() => processJoin?.disposed?.())
          .catch(onLateFailure);
      }
    } catch (error) {
      failures.push(error);
    }
    if (failures.length > 0) throw new AggregateError(failures, 'PTY session cleanup failed');
  }
}
