/*
 * Ties one running terminal program to the page that shows it. Typed input goes through the input
 * queue to the pty; output comes from the pty, passes through the control if there is one, and
 * leaves by the pacer as events to the page, as do the control's messages. The end comes in
 * separate steps: `stop` asks the program to end, `programEnded` tells the owner and the control
 * of it, and `release` waits for it and gathers the failures. `stop` and `release` both detach
 * first, so detaching has to bear being repeated.
 */
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { terminalChannels } from '#contracts/shared/channels/terminal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { TerminalControlMessage } from '#contracts/shared/terminal/control-messages.ts';
import type { TerminalLocationRef } from '#contracts/shared/terminal/locations.ts';
import type { TerminalRun } from '#contracts/shared/terminal/runs.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { SessionLocation } from '../locations/contract.ts';
import {
  EXIT_UNCONFIRMED,
  type LaunchObserver,
  type ProcessJoin,
  type SessionControl,
  type StartAttempt,
} from './contract.ts';
import { PtyInputQueue } from './input-queue.ts';
import { INPUT_LOSS_GRACE_MS, MAX_TERMINAL_CONTROL_BUFFERED_EVENTS, PTY_STOP_DEADLINE_MS } from './limits.ts';
import { OutputPacer } from './output-pacer.ts';

export interface PtySessionPorts {
  readonly id: string;
  readonly page: Page;
  readonly backend: StartAttempt;
  readonly processJoin: ProcessJoin | undefined;
  readonly observer: LaunchObserver | undefined;
  readonly pluginId: string | undefined;
  readonly location: SessionLocation;
  readonly control: SessionControl | undefined;
  readonly clock: Clock;
  readonly onControlFailure: (error: unknown) => void;
  /**
   * Takes failures that have no caller left to throw to: a failing `exited`, and a failing
   * `disposed` after a late end.
   */
  readonly onLateFailure: (error: unknown) => void;
}

/** One terminal of a window: its program, and what goes to and fro. */
export class PtySession {
  readonly id: string;
  readonly backend: StartAttempt;
  /** The plugin whose terminal it is. */
  readonly pluginId: string | undefined;
  readonly control: SessionControl | undefined;
  /** In milliseconds since the epoch. */
  readonly startedAt: number;
  readonly startLocation: TerminalLocationRef;
  readonly input: PtyInputQueue;
  readonly output: OutputPacer;
  readonly #ports: PtySessionPorts;
  readonly #stopFailures: unknown[] = [];
  #stopRequestedAt: number | undefined;
  #controlDisposal: Promise<void> | undefined;
  #bufferedControlEvents = 0;
  /**
   * Not set in this class: whoever attaches the window sets it, and from then on control events
   * are no longer counted.
   */
  attached = false;

  constructor(ports: PtySessionPorts) {
    const { id, page, backend, control, clock } = ports;
    this.#ports = ports;
    this.id = id;
    this.backend = backend;
    this.pluginId = ports.pluginId;
    this.control = control;
    this.startedAt = clock.now();
    this.startLocation = ports.location.ref;
    this.input = new PtyInputQueue({
      write(input) {
        // Only text is told to the control as typed; bytes go to the program alone.
        if (typeof input === 'string') control?.type(input);
        backend.pty.write(input);
      },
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
      source: {
        pause() {
          control?.setOutputPaused(true);
          backend.pty.pause();
        },
        resume() {
          control?.setOutputPaused(false);
          backend.pty.resume();
        },
      },
      onSilentWindow: () => console.warn(`[pty] the window does not acknowledge the output of terminal ${id}`),
      clock,
    });
    // Connected before the data handler is set, so that the control can already show text when the
    // first output is pushed to it.
    control?.connect({
      show: (text) => this.output.queueVisible(text),
      publish: (message) => this.#publishControl(message),
    });
    backend.pty.onData((text) => {
      this.#observe((observer) => observer.onData?.(text));
      if (control) control.push(text);
      else this.output.queueVisible(text);
    });
  }

  get stopping(): boolean {
    return this.#stopRequestedAt !== undefined;
  }

  /** Asks the program to end, once more if need be. Answers the failure of asking. */
  stop(): unknown {
    // The first request sets the time and later ones keep it, so asking again does not lengthen
    // the deadline.
    this.#stopRequestedAt ??= this.#ports.clock.monotonic();
    this.#detach();
    try {
      this.backend.pty.kill();
      return undefined;
    } catch (error) {
      this.#stopFailures.push(error);
      return error;
    }
  }

  /** The program has ended: it takes no more input, and the launch's owner is told. Answers the command cut short. */
  programEnded(exitCode: number): TerminalRun | undefined {
    this.input.dispose();
    try {
      this.#ports.processJoin?.exited?.();
    } catch (error) {
      // Kept apart from the steps below, so that a failing owner does not keep the observer and
      // the control from learning of the end.
      this.#ports.onLateFailure(error);
    }
    this.#observe((observer) => observer.onExit?.(exitCode));
    return this.control?.finish(exitCode);
  }

  /** Lets go of everything, and waits for the program's end as long as its deadline allows. */
  async release(): Promise<void> {
    const { clock, processJoin, onLateFailure } = this.#ports;
    const { pty } = this.backend;
    this.#detach();
    // Time already spent since the first stop counts: after 2000 ms, `release` waits for
    // PTY_STOP_DEADLINE_MS less 2000. Without a stop the whole deadline is left.
    const spent = clock.monotonic() - (this.#stopRequestedAt ?? clock.monotonic());
    const unconfirmed = await pty.waitForExit(Math.max(0, PTY_STOP_DEADLINE_MS - spent)).then(
      () => undefined,
      (error: unknown) => error,
    );
    // A failed disposal adds itself to the stop failures, so it must have settled before they are
    // copied.
    await this.#controlDisposal;
    const failures = [...this.#stopFailures];
    // Decided before the missing end joins the list: only when that is the sole failure may a
    // later end still make the cleanup good.
    const mayEndLate =
      failures.length === 0 && unconfirmed instanceof Error && unconfirmed.message === EXIT_UNCONFIRMED;
    if (unconfirmed !== undefined) failures.push(unconfirmed);
    try {
      await processJoin?.disposed?.(
        failures.length === 0 ? undefined : new AggregateError(failures, 'PTY cleanup failed'),
      );
      if (mayEndLate) {
        // Not awaited, since the program may run on for long. A late end calls `disposed` a second
        // time, now without an error, so the owner can let go of what it kept.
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

  /** Ends all that goes to and fro. */
  #detach(): void {
    this.#ports.location.invalidate();
    this.input.dispose();
    this.output.discardPending();
    // The control is disposed once, however often this runs. The catch keeps its failure for
    // `release` to report.
    this.#controlDisposal ??= this.control?.dispose().catch((error: unknown) => {
      this.#stopFailures.push(error);
      this.#ports.onControlFailure(error);
    });
  }

  #publishControl(message: TerminalControlMessage): boolean {
    if (!this.attached && message.type === 'event') {
      // Before the window attaches, only so many events may pile up in the pacer; false tells the
      // control that this one was refused. Other kinds of message are not counted.
      if (this.#bufferedControlEvents >= MAX_TERMINAL_CONTROL_BUFFERED_EVENTS) return false;
      this.#bufferedControlEvents += 1;
    }
    this.output.queueMessage(() => sendEvent(this.#ports.page, terminalChannels.onPtyControl, message));
    return true;
  }

  /**
   * An observer that throws costs a warning only; output and the handling of the end go on.
   */
  #observe(tell: (observer: LaunchObserver) => void): void {
    try {
      if (this.#ports.observer) tell(this.#ports.observer);
    } catch (error) {
      console.warn(`[pty] the observer of terminal ${this.id} failed:`, error);
    }
  }
}
