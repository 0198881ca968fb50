import { failureText } from '#core/shared/text/failure-text.ts';
import { type CloseGuards, describeGuardReports } from './close-guards.ts';
import { type LifecycleFailure, SHUTDOWN_TIMEOUT_MS } from './window-teardown.ts';
import { OperationTimeoutError, withTimeout } from './with-timeout.ts';

/** A preparation this long is worth a line in the log. */
const SLOW_PREPARATION_MS = 1_000;

/** Beyond the 10 s for which a flush waits for running saves, so that it still has time of its own after those. */
const SESSION_FLUSH_TIMEOUT_MS = 15_000;

export interface UnsavedDocument {
  readonly tabId: string;
  readonly title: string;
}

export interface WindowClosePorts {
  readonly closeGuards: CloseGuards;
  readonly report: (failure: LifecycleFailure) => void;
  /** Asks about running work; true when there is none or the person goes on. */
  readonly confirmBusy: (reasons: readonly string[]) => Promise<boolean>;
  /** The documents whose unsaved text ends with the window: none where the next start opens them again. */
  readonly unsavedToGiveUp: () => readonly UnsavedDocument[];
  readonly confirmUnsaved: (count: number) => Promise<boolean>;
  /** Closes the documents without their texts. */
  readonly giveUp: (documents: readonly UnsavedDocument[]) => void;
  /** Stores the session now and answers the names of unsaved documents that it could not keep. */
  readonly flushSession: () => Promise<readonly string[]>;
  /** Asks whether to close although the unsaved text of these documents is kept nowhere. */
  readonly confirmNotKept: (names: readonly string[]) => Promise<boolean>;
  /** Asks whether to close although the session could not be stored at all. */
  readonly confirmNotStored: (error: unknown) => Promise<boolean>;
  readonly makeWindowInert: () => void;
  readonly tearDown: () => Promise<void>;
  readonly closeDeferred: () => void;
  readonly closeConfirmed: () => void;
  readonly closeCancelled: () => void;
}

/**
 * Leads one window through its close: questions first, then the session is stored, and only when no
 * unsaved text can be lost any more is the window hidden and taken apart.
 */
export class WindowLifecycleController {
  readonly #ports: WindowClosePorts;
  readonly #timeoutMs: number;
  readonly #flushTimeoutMs: number;
  #inFlight = false;

  constructor(ports: WindowClosePorts, timeoutMs = SHUTDOWN_TIMEOUT_MS, flushTimeoutMs = SESSION_FLUSH_TIMEOUT_MS) {
    this.#flushTimeoutMs = flushTimeoutMs;
    this.#ports = ports;
    this.#timeoutMs = timeoutMs;
  }

  async requestClose(): Promise<void> {
    if (this.#inFlight) return;
    this.#inFlight = true;
    try {
      const givenUp = await this.#settleQuestions();
      if (!givenUp) {
        this.#ports.closeCancelled();
        return;
      }
      this.#ports.closeDeferred();
      await this.#prepareGuards();
      this.#ports.makeWindowInert();
      // Not before: a window that stays after all has every text still.
      this.#ports.giveUp(givenUp);
      await this.#storeLateChanges();
      // From here on the workbench is no longer whole: the only way is out.
      await this.#ports.tearDown().catch((error: unknown) =>
        this.#ports.report({
          operationId: 'renderer.resources.dispose',
          code: 'renderer_cleanup_failed',
          message: 'Renderer resource cleanup failed',
          error,
        }),
      );
      this.#ports.closeConfirmed();
    } catch (error) {
      this.#ports.closeCancelled();
      throw error;
    } finally {
      this.#inFlight = false;
    }
  }

  /** Answers the documents that the person gives up; undefined when the window stays. */
  async #settleQuestions(): Promise<readonly UnsavedDocument[] | undefined> {
    const ports = this.#ports;
    if (!(await ports.confirmBusy(ports.closeGuards.busyReasons()))) return undefined;
    const givenUp = ports.unsavedToGiveUp();
    if (givenUp.length > 0 && !(await ports.confirmUnsaved(givenUp.length))) return undefined;
    return (await this.#storeSession(givenUp)) ? givenUp : undefined;
  }

  async #storeSession(givenUp: readonly UnsavedDocument[]): Promise<boolean> {
    const ports = this.#ports;
    try {
      const notKept = await withTimeout(ports.flushSession(), this.#flushTimeoutMs, 'renderer.close.flush');
      const unasked = notKept.filter((name) => !givenUp.some(({ title }) => title === name));
      return unasked.length === 0 || (await ports.confirmNotKept(unasked));
    } catch (error) {
      if (error instanceof OperationTimeoutError) {
        ports.report({
          operationId: 'renderer.close.flush',
          code: 'session_flush_timeout',
          message: 'Session snapshot did not settle before close',
          error,
        });
      }
      return ports.confirmNotStored(error);
    }
  }

  /** Documents can change until the window is hidden: by the person's keys, and by work that is brought to its end. */
  async #storeLateChanges(): Promise<void> {
    try {
      const notKept = await withTimeout(this.#ports.flushSession(), this.#timeoutMs, 'renderer.close.session');
      if (notKept.length > 0) throw new Error(`not kept: ${notKept.join(', ')}`);
    } catch (error) {
      this.#ports.report({
        operationId: 'renderer.close.session',
        code: 'session_not_stored',
        message: 'The last changes before the window closed could not be stored',
        error,
      });
    }
  }

  async #prepareGuards(): Promise<void> {
    const { closeGuards, report } = this.#ports;
    const start = performance.now();
    try {
      await withTimeout(closeGuards.prepareToClose(), this.#timeoutMs, 'renderer.close.prepare');
    } catch (error) {
      const late = error instanceof OperationTimeoutError;
      const reports = describeGuardReports(closeGuards.lastPreparation);
      const detail = reports && ` (guards: ${reports})`;
      const failure = failureText(error);
      report({
        operationId: 'renderer.close.prepare',
        code: late ? 'close_preparation_timeout' : 'close_preparation_failed',
        message: late
          ? `Window close preparation timed out${detail}`
          : `Window close preparation failed: ${failure}${detail}`,
        error,
      });
    }
    const elapsed = Math.round(performance.now() - start);
    if (elapsed <= SLOW_PREPARATION_MS) return;
    const reports = describeGuardReports(closeGuards.lastPreparation) || 'no guard answered in time';
    console.warn(`[close] preparation took ${elapsed} ms: ${reports}`);
  }
}
