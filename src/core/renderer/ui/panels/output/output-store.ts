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

/** Hears which channel has other lines, or that the list of channels changed. It is called often: be quick. */
export type OutputListener = (change: { readonly linesOf: string } | 'channels') => void;

const CHANNELS = 'channels';
const NO_LINES = new OutputLines();

/** What programs behind the workbench say, by channel. Each channel keeps its newest lines. */
export class OutputStore {
  readonly #scrollback: () => number;
  readonly #channels = new Map<string, Channel>();
  readonly #listeners = new Set<OutputListener>();

  /** `scrollback` is asked for each text that comes: how many lines a channel keeps. */
  constructor(scrollback: () => number) {
    this.#scrollback = scrollback;
  }

  /** Adds a channel, or gives it another label. */
  open(id: string, label: string): void {
    const { lines = new OutputLines(), isCut = false } = this.#channels.get(id) ?? {};
    this.#channels.set(id, { id, label, lines, isCut });
    this.#announce(CHANNELS);
  }

  /** Takes a channel away with its lines. */
  close(id: string): void {
    if (this.#channels.delete(id)) this.#announce(CHANNELS);
  }

  /** Adds whole lines. A line break at the end of the text adds no empty one. */
  append(channelId: string, text: string, isError = false): void {
    const channel = this.#channels.get(channelId);
    if (!channel) return;
    const lines = cleanLogText(text).split('\n');
    if (lines.length > 1 && lines.at(-1) === '') lines.pop();
    for (const line of lines) {
      for (let from = 0; from === 0 || from < line.length; from += MAX_LINE_CHARACTERS) {
        channel.lines.push(line.slice(from, from + MAX_LINE_CHARACTERS), isError);
      }
    }
    if (channel.lines.keepLast(Math.max(1, this.#scrollback()))) channel.isCut = true;
    this.#announce({ linesOf: channelId });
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
    this.#announce({ linesOf: channelId });
  }

  /** Answers the function that ends the subscription. */
  onChange(listener: OutputListener): () => void {
    const subscription: OutputListener = (change) => listener(change);
    this.#listeners.add(subscription);
    return () => void this.#listeners.delete(subscription);
  }

  dispose(): void {
    this.#listeners.clear();
    this.#channels.clear();
  }

  #announce(change: Parameters<OutputListener>[0]): void {
    for (const listener of this.#listeners) listener(change);
  }
}
