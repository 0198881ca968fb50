import { cleanLogText } from '../log-text.ts';
import { MAX_LINE_CHARACTERS } from './limits.ts';
import { OutputLines } from './output-lines.ts';

export interface OutputChannel {
  readonly id: string;
  readonly label: string;
}

interface Channel extends OutputChannel {
  lines: OutputLines;
  isCut: boolean;
}

const NO_LINES = new OutputLines();

/** What programs behind the workbench say, by channel. Each channel keeps its newest lines. */
export class OutputStore {
  readonly #scrollback: () => number;
  readonly #channels = new Map<string, Channel>();
  readonly #listeners = new Set<(channelId: string) => void>();

  /** `scrollback` is asked for each text that comes: how many lines a channel keeps. */
  constructor(scrollback: () => number) {
    this.#scrollback = scrollback;
  }

  /** Adds a channel, or gives it another label. */
  open(id: string, label: string): void {
    const { lines = new OutputLines(), isCut = false } = this.#channels.get(id) ?? {};
    this.#channels.set(id, { id, label, lines, isCut });
    this.#announce(id);
  }

  /** Takes a channel away with its lines. */
  close(id: string): void {
    if (this.#channels.delete(id)) this.#announce(id);
  }

  /** Adds whole lines. A line break at the end of the text adds no empty one. */
  append(channelId: string, text: string, isError = false): void {
    const channel = this.#channels.get(channelId);
    if (!channel) return;
    const lines = cleanLogText(text).split('\n');
    if (lines.length > 1 && lines.at(-1) === '') lines.pop();
    for (const line of lines) {
      let from = 0;
      do {
        channel.lines.push({ text: line.slice(from, from + MAX_LINE_CHARACTERS), isError });
        from += MAX_LINE_CHARACTERS;
      } while (from < line.length);
    }
    if (channel.lines.keepLast(Math.max(1, this.#scrollback()))) channel.isCut = true;
    this.#announce(channelId);
  }

  list(): readonly OutputChannel[] {
    return [...this.#channels.values()];
  }

  /** The lines of a channel now and later; none for one that is not there. */
  buffer(channelId: string): OutputLines {
    return this.#channels.get(channelId)?.lines ?? NO_LINES;
  }

  /** Whether older lines had to go. */
  historyCut(channelId: string): boolean {
    return this.#channels.get(channelId)?.isCut ?? false;
  }

  clear(channelId: string): void {
    const channel = this.#channels.get(channelId);
    if (!channel) return;
    channel.lines = new OutputLines();
    channel.isCut = false;
    this.#announce(channelId);
  }

  /** The listener hears the id of the channel that changed, came or went. It must be quick. */
  onChange(listener: (channelId: string) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  dispose(): void {
    this.#listeners.clear();
    this.#channels.clear();
  }

  #announce(channelId: string): void {
    for (const listener of this.#listeners) listener(channelId);
  }
}
