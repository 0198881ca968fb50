/*
 * Collects loopback web addresses from terminal output, kept apart by process. Output counts only
 * between `start` and `exit` of its process; chunks are joined into whole lines, and each finished
 * line is searched for links. Listeners hear only that something changed and then ask `all` for
 * the present list. Every store has a limit, so a noisy program cannot make it grow without end.
 */
import { isWebPreviewLoopback, WEB_PREVIEW_LIMITS, webPreviewUrl } from '#contracts/shared/web-preview.ts';
import { stripEscapeSequences } from '#core/shared/terminal/bounded-line-reader.ts';

const MAX_PROCESS_ID_UNITS = 256;
const MAX_PROCESSES = 128;
/** Of one chunk, its end: a flood of output must not cost the terminal its speed. */
const MAX_SCANNED_UNITS = 64 * 1024;
const MAX_URLS_PER_PROCESS = 8;

/** Servers that listen on every address print one that names none. */
const REACHED_AT: ReadonlyMap<string, string> = new Map([
  ['0.0.0.0', '127.0.0.1'],
  ['[::]', '[::1]'],
]);

export interface DevServerOffer {
  readonly processId: string;
  readonly url: string;
}

interface Source {
  /** The unfinished line. */
  tail: string;
  /** That line is too long, or its start is lost. */
  overflowing: boolean;
  readonly urls: Set<string>;
}

/** Finds the addresses of local servers in what running programs print. */
export class DevServerPreviewOffers {
  readonly #sources = new Map<string, Source>();
  readonly #listeners = new Set<() => void>();

  start(processId: string): void {
    // A second start of a running process changes nothing, so its addresses and its unfinished
    // line survive.
    if (processId === '' || processId.length > MAX_PROCESS_ID_UNITS || this.#sources.has(processId)) return;
    if (this.#sources.size < MAX_PROCESSES)
      this.#sources.set(processId, { tail: '', overflowing: false, urls: new Set() });
  }

  output(processId: string, chunk: string): void {
    const source = this.#sources.get(processId);
    if (!source) return;
    const known = source.urls.size;
    const text = source.tail + chunk.slice(-MAX_SCANNED_UNITS);
    // When the front of a chunk is cut away, the first line is a tail glued to text from
    // elsewhere, so it is left out below.
    const isFirstLost = source.overflowing || chunk.length > MAX_SCANNED_UNITS;
    const end = text.lastIndexOf('\n');
    if (end >= 0 && text.includes('http')) {
      for (const line of text
        .slice(0, end)
        .split('\n')
        .slice(isFirstLost ? 1 : 0))
        scan(line, source.urls);
    }
    const rest = text.slice(end + 1);
    // A newline ends the trouble of a lost start; from then on only the length of the new rest
    // counts. Without a newline the line stays lost, however short the next chunk is.
    source.overflowing = (end < 0 && isFirstLost) || rest.length > WEB_PREVIEW_LIMITS.urlBytes;
    source.tail = source.overflowing ? '' : rest;
    if (source.urls.size > known) this.#notify();
  }

  exit(processId: string): void {
    if (this.#sources.delete(processId)) this.#notify();
  }

  all(): DevServerOffer[] {
    return [...this.#sources].flatMap(([processId, { urls }]) => Array.from(urls, (url) => ({ processId, url })));
  }

  onChanged(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  clear(): void {
    this.#sources.clear();
    this.#notify();
  }

  #notify(): void {
    for (const listener of this.#listeners) listener();
  }
}

/**
 * The length is tested before the regular expressions run, which bounds their work on one line.
 */
function scan(line: string, urls: Set<string>): void {
  if (line.length > WEB_PREVIEW_LIMITS.urlBytes || !line.includes('http')) return;
  // A carriage return writes the line anew.
  const shown = stripEscapeSequences(line.replace(/\r+$/, '').split('\r').at(-1)!);
  for (const [found] of shown.matchAll(/https?:\/\/[^\s<>"']+/g)) {
    const url = webPreviewUrl(found.replace(/[),.;]+$/, ''));
    if (url) url.hostname = REACHED_AT.get(url.hostname) ?? url.hostname;
    if (url && isWebPreviewLoopback(url) && urls.size < MAX_URLS_PER_PROCESS) urls.add(url.href);
  }
}
