/*
 * Opens a text stream on a resource and serves its lines in windows through a frozen reader.
 * `readAll` pages with `read`, which asks the host again until it has the lines it wants. `close`
 * sets a flag that makes `read` refuse to go on, and gives up both the stream and the ref. If the
 * opening fails, the ref is released before the error is passed on.
 */
import { PLUGIN_RESOURCE_TEXT_WINDOW_LINES as WINDOW_LINES } from './limits.ts';

export interface PluginResourceTextApi<Ref, Stream> {
  openResourceText(ref: Ref, principal: string): Promise<{ stream: Stream; lines: number; bytes: number }>;
  readResourceTextLines(stream: Stream, start: number, count: number, principal: string): Promise<unknown>;
  closeResourceText(stream: Stream, principal: string): unknown;
  closeResource(ref: Ref, principal: string): unknown;
}

export interface PluginResourceTextReader {
  readonly lines: number;
  readonly bytes: number;
  /** At least one line and at most one window, from the nearest line that exists. */
  read(start: number, count: number): Promise<string[]>;
  readAll(maxBytes: number): Promise<string>;
  close(): void;
}

/** Pages through the text of a resource that a plugin holds. The reader owns the ref, also when the opening fails. */
export async function openPluginResourceText<Ref, Stream>(
  api: PluginResourceTextApi<Ref, Stream>,
  ref: Ref,
  principal: string,
): Promise<PluginResourceTextReader> {
  // The host may have dropped either already, with the plugin.
  const quietly = (close: () => unknown): Promise<unknown> => Promise.try(close).catch(() => null);
  const closeResource = (): Promise<unknown> => quietly(() => api.closeResource(ref, principal));
  const { stream, lines, bytes } = await Promise.try(() => api.openResourceText(ref, principal)).catch(
    async (error: unknown) => {
      await closeResource();
      throw error;
    },
  );
  let isClosed = false;

  function assertOpen(): void {
    if (isClosed) throw new Error('resource text reader is closed');
  }

  async function read(start: number, count: number): Promise<string[]> {
    // `NaN` counts as 0. With 1000 lines, a start of 995 and a count of 50, `first` is 995 and at
    // most the 5 lines left are wanted; a start of 2000 becomes 999.
    const first = Math.max(0, Math.min(Math.trunc(start) || 0, lines - 1));
    const wanted = Math.max(1, Math.min(Math.trunc(count) || 0, WINDOW_LINES, lines - first));
    const got: string[] = [];
    while (got.length < wanted) {
      const rest = wanted - got.length;
      assertOpen();
      const answer = await api.readResourceTextLines(stream, first + got.length, rest, principal);
      // `close` may have come during the wait, and the lines are then not handed out.
      assertOpen();
      // An empty answer would keep the loop going for ever.
      if (!Array.isArray(answer) || answer.length === 0) throw new Error('resource text reader answered nothing');
      got.push(...answer.slice(0, rest).map(String));
    }
    return got;
  }

  async function readAll(maxBytes: number): Promise<string> {
    if (bytes > maxBytes) throw new Error('resource text exceeds the view limit');
    const all: string[] = [];
    // `read` shortens the last window: with a window of 100 and 250 lines the steps start at 0,
    // 100 and 200, and the last gives 50. Without lines the text is empty.
    for (let start = 0; start < lines; start += WINDOW_LINES) all.push(...(await read(start, WINDOW_LINES)));
    return all.join('\n');
  }

  function close(): void {
    if (isClosed) return;
    // Set before the host is called, so that a second `close` doesn't release twice. The caller
    // waits for neither release.
    isClosed = true;
    void quietly(() => api.closeResourceText(stream, principal));
    void closeResource();
  }

  return Object.freeze({ lines, bytes, read, readAll, close });
}
