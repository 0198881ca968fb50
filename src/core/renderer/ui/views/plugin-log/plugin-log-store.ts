import { GuardedListeners } from '#core/shared/lifecycle/guarded-listeners.ts';
import { cleanLogText } from '../../panels/log-text.ts';
import { MAX_ENTRIES, MAX_PLUGIN_ID_LENGTH, MAX_TEXT_LENGTH } from './limits.ts';

export interface PluginLogRecord {
  /** "error" and "warn" stand out; any other is plain. */
  readonly level: string;
  readonly pluginId: string;
  readonly text: string;
}

export interface PluginLogEntry extends PluginLogRecord {
  /** Counted from 1 over the life of the log; never used twice. */
  readonly seq: number;
  /** When it came, in milliseconds. */
  readonly at: number;
}

/** What plugins said, in order. */
export class PluginLogStore {
  readonly #now: () => number;
  readonly #listeners = new GuardedListeners<void>('[plugin-log] listener failed:');
  #entries: PluginLogEntry[] = [];
  #lastSeq = 0;
  #unseenErrors = 0;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** The oldest first. */
  get all(): readonly PluginLogEntry[] {
    return this.#entries;
  }

  get plugins(): readonly string[] {
    return [...new Set(this.#entries.map(({ pluginId }) => pluginId))].toSorted((one, other) =>
      one.localeCompare(other),
    );
  }

  /** Errors that came since the log was last looked at. */
  get unseenErrorCount(): number {
    return this.#unseenErrors;
  }

  append({ level, pluginId, text }: PluginLogRecord): void {
    const cleanText = cleanLogText(text).trimEnd().slice(0, MAX_TEXT_LENGTH);
    const cleanId = cleanLogText(pluginId).trim().slice(0, MAX_PLUGIN_ID_LENGTH);
    if (!cleanText || !cleanId) return;
    this.#lastSeq += 1;
    this.#entries.push({ level, pluginId: cleanId, text: cleanText, seq: this.#lastSeq, at: this.#now() });
    if (this.#entries.length > MAX_ENTRIES) this.#entries.shift();
    if (level === 'error') this.#unseenErrors += 1;
    this.#listeners.call();
  }

  markSeen(): void {
    if (this.#unseenErrors === 0) return;
    this.#unseenErrors = 0;
    this.#listeners.call();
  }

  clear(): void {
    if (this.#entries.length === 0 && this.#unseenErrors === 0) return;
    this.#entries = [];
    this.#unseenErrors = 0;
    this.#listeners.call();
  }

  /** Answers the function that ends the subscription. */
  onChange(listener: () => void): () => void {
    return this.#listeners.add(listener);
  }
}
