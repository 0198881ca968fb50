import { MAX_TASK_LABEL_CHARS } from '#contracts/shared/developer/task-limits.ts';
import type { TaskPort } from './task-port.ts';

interface Claim {
  readonly cancellation: PromiseWithResolvers<false>;
  runId?: string | undefined;
}

/** The task that a configuration's "preLaunchTask" or "postDebugTask" names. */
export function configurationTaskLabel(value: unknown): string | null {
  return typeof value === 'string' && value.trim() !== '' && value.length <= MAX_TASK_LABEL_CHARS ? value : null;
}

/** Runs the tasks before and after a launch. Only its newest launch may go on after its task. */
export class ConfigurationTasks {
  #port: TaskPort | undefined;
  #pre: Claim | undefined;

  connect(port: TaskPort): void {
    this.#port = port;
  }

  /** Whether the launch may go on. After a task that failed or reported errors the person decides. */
  async before(
    root: string,
    labelValue: unknown,
    file: string | null | undefined,
    current: () => boolean,
  ): Promise<boolean> {
    if (labelValue === undefined || labelValue === null) return current();
    const label = configurationTaskLabel(labelValue);
    const port = this.#port;
    if (label === null || !port || !current()) return false;
    const claim: Claim = { cancellation: Promise.withResolvers() };
    this.#pre = claim;
    const isCurrent = (): boolean => this.#pre === claim && current();
    const succeeds = async (): Promise<boolean> => {
      const run = await port.runTask(root, label, optionsFor(file));
      if (!run) return false;
      claim.runId = run.id;
      if (!isCurrent()) {
        await port.stopTask(run.id);
        return false;
      }
      return (await Promise.race([port.waitForReady(run.id), claim.cancellation.promise])) && !port.hasErrors(run.id);
    };
    try {
      const succeeded = await succeeds().catch(() => false);
      if (!isCurrent()) return false;
      return succeeded || ((await port.chooseAfterErrors(label)) === 'run' && isCurrent());
    } finally {
      if (this.#pre === claim) this.#pre = undefined;
    }
  }

  /** Ends the wait for the task before a launch, and stops that task. */
  async cancelPre(): Promise<void> {
    const claim = this.#pre;
    if (!claim) return;
    this.#pre = undefined;
    claim.cancellation.resolve(false);
    if (claim.runId !== undefined) await this.#port?.stopTask(claim.runId);
  }

  /** Settles once the task has been started. */
  async after(
    root: string,
    labelValue: unknown,
    file: string | null | undefined,
    current: () => boolean,
  ): Promise<void> {
    const label = configurationTaskLabel(labelValue);
    if (label !== null && current()) await this.#port?.runTask(root, label, optionsFor(file));
  }
}

function optionsFor(file: string | null | undefined): { readonly file?: string } {
  return typeof file === 'string' ? { file } : {};
}
