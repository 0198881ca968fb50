import type { Page } from '#contracts/shared/shell/index.ts';
import type { PageRoom } from '../../windows/page-room.ts';

interface Job {
  readonly page: Page;
  readonly pluginId: string;
  readonly requestId: string | undefined;
  readonly done: Promise<unknown>;
}

/** The runs that plugins wait for. A window's room cancels them when it ends, or when their plugin does. */
export class ExecJobs {
  readonly #roomOf: (page: Page) => PageRoom;
  readonly #jobs = new Map<AbortController, Job>();

  constructor(roomOf: (page: Page) => PageRoom) {
    this.#roomOf = roomOf;
  }

  /** Runs the work with a signal that `cancelExec` aborts. */
  ownExec<Answer>(
    page: Page,
    pluginId: string,
    requestId: string | undefined,
    work: (signal: AbortSignal) => Promise<Answer>,
  ): Promise<Answer> {
    const { execJobs, disposed } = this.#roomOf(page);
    const controller = new AbortController();
    if (disposed) controller.abort();
    else execJobs.set(controller, { pluginId });
    const done = work(controller.signal).finally(() => {
      execJobs.delete(controller);
      this.#jobs.delete(controller);
    });
    this.#jobs.set(controller, { page, pluginId, requestId, done });
    return done;
  }

  cancelExec(page: Page, pluginId: string, requestId: string): void {
    void this.cancelAll((job) => job.page === page && job.pluginId === pluginId && job.requestId === requestId);
  }

  /** Answers when their processes and private folders are gone. */
  async cancelAll(isMeant: (job: Job) => boolean = () => true): Promise<void> {
    const meant = [...this.#jobs].filter(([, job]) => isMeant(job));
    for (const [controller] of meant) controller.abort();
    await Promise.allSettled(meant.map(([, { done }]) => done));
  }
}
