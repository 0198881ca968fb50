/** Rules that a binding names while their plugin does not run. A visible document that needs one starts it. */
import {
  pluginMarkdownColdRemainingMs,
  pluginMarkdownDispatchDeadlineMs,
} from '#contracts/plugin-api/views/markdown/batches.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';

interface ColdRecord {
  readonly startedAt: number;
  /** The text for which the rule came too late. */
  failedSource?: string;
}

/** The clock of each such rule, from when it is first needed until it has been asked. */
export class MarkdownColdTransforms {
  readonly #clock: Pick<Clock, 'monotonic'>;
  readonly #records = new Map<string, ColdRecord>();

  constructor(clock: Pick<Clock, 'monotonic'> = systemClock) {
    this.#clock = clock;
  }

  get size(): number {
    return this.#records.size;
  }

  observationTime(): number {
    return this.#clock.monotonic();
  }

  observeUnregistered(
    key: string,
    visible: boolean,
    source: string,
    activate: () => void,
    observedAt = this.observationTime(),
  ): 'idle' | 'waiting' | 'failed' {
    const known = this.#records.get(key);
    if (!known && !visible) return 'idle';
    const record = known ?? { startedAt: Math.min(observedAt, this.observationTime()) };
    this.#records.set(key, record);
    if (this.#remainingMs(record) <= 0) {
      record.failedSource ??= source;
      return 'failed';
    }
    if (!known) activate();
    return 'waiting';
  }

  /** The rule has registered. One that came too late for a text runs only once that text has changed. */
  dispatch(key: string, source: string): { readonly run: boolean; readonly deadlineMs?: number } {
    const record = this.#records.get(key);
    if (!record) return { run: true };
    const remainingMs = this.#remainingMs(record);
    if (remainingMs <= 0 && (record.failedSource ??= source) === source) return { run: false };
    this.#records.delete(key);
    return remainingMs > 0
      ? { run: true, deadlineMs: pluginMarkdownDispatchDeadlineMs(record.startedAt, this.observationTime()) }
      : { run: true };
  }

  #remainingMs({ startedAt }: ColdRecord): number {
    return pluginMarkdownColdRemainingMs(startedAt, this.observationTime());
  }
}
