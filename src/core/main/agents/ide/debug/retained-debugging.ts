/*
 * Ties debug sessions to the attempts that started them and waits for their cleanups at the end. A
 * caller first awaits a registering function, then hands it the session's cleanup. The attempt's
 * end and the call that ends everything both go through one closure per session, which starts the
 * cleanup once. Started cleanups gather in a shared set that disposal drains before it reports a
 * failure.
 */
import type { IdeToolAttempt } from '#contracts/plugin-api/agents/ide-tools.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import type { RetainDebug } from './execution.ts';
import type { IdeWorkspacePorts } from '../workspace.ts';

/** The debug sessions that agents have started. */
export class RetainedDebugging {
  readonly #ports: Pick<IdeWorkspacePorts, 'attempts' | 'disposeDebug'>;
  readonly #retained = new Set<() => void>();
  readonly #cleanups = new Set<Promise<void>>();
  #hasFailed = false;

  constructor(ports: Pick<IdeWorkspacePorts, 'attempts' | 'disposeDebug'>) {
    this.#ports = ports;
  }

  /** Keeps a debug session until its attempt ends, or all of this. */
  async retention(page: Page, pluginId: string, attempt: IdeToolAttempt): Promise<RetainDebug> {
    const { taskId, attemptId, generation } = attempt;
    const attempts = await this.#ports.attempts();
    return (cleanup) => {
      let release: (() => void) | null = null;
      const end = (): void => {
        // Removal from the set is the latch: whichever end comes second finds nothing to delete
        // and returns, so the cleanup is not started twice.
        if (!this.#retained.delete(end)) return;
        release?.();
        this.#track(cleanup());
      };
      release = attempts.own(page, pluginId, { taskId, attemptId, generation }, end);
      if (!release) throw new IdeToolError('ide_tool_attempt_unavailable', 'Debug attempt ended during retention');
      this.#retained.add(end);
    };
  }

  endAll(): void {
    // Each end deletes itself from the set during this loop, which a Set's iterator allows.
    for (const end of this.#retained) end();
  }

  /** Fails when one may still be there. */
  async dispose(): Promise<void> {
    this.#track(this.#ports.disposeDebug());
    // Settled cleanups remove themselves from the set, and the loop goes round again for those
    // added during the wait. Their errors are already caught, so only the flag carries a failure
    // further.
    while (this.#cleanups.size > 0) await Promise.allSettled(this.#cleanups);
    if (this.#hasFailed) throw new Error('ide_debug_cleanup_uncertain');
  }

  #track(cleanup: Promise<void>): void {
    const tracked = cleanup
      .catch((error: unknown) => {
        this.#hasFailed = true;
        console.error("[agents] an agent's debug session may still run", error);
      })
      .finally(() => this.#cleanups.delete(tracked));
    this.#cleanups.add(tracked);
  }
}
