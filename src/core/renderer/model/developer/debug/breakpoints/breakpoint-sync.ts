import { MAX_REQUESTED_BREAKPOINTS } from '#contracts/shared/debug/limits.ts';
import type { DebugBreakpointRequest, DebugBreakpointState } from '#contracts/shared/debug/records.ts';
import { pathComparison, type PathComparison } from '#core/shared/platform/path-comparison.ts';
import type { DebugHost } from '../contract.ts';
import type { BreakpointStore } from './breakpoint-store.ts';

type Host = Pick<DebugHost, 'platform' | 'debugSetBreakpoints'>;

const NONE = '[]';

/**
 * Keeps the host's breakpoints like the window's, and brings the sessions' verdicts back. Only a list that differs is
 * sent: adapters answer every list with verdicts, and two that disagree would otherwise never come to rest.
 */
export class BreakpointSync {
  readonly #store: BreakpointStore;
  readonly #host: Host;
  readonly #paths: PathComparison;
  /** By comparable path: the JSON text of the list that the host has. */
  readonly #sent = new Map<string, string>();
  /** By comparable path: a line to stop at that is no breakpoint of the person's. */
  readonly #extraLines = new Map<string, number>();
  /** By session, then by comparable path. */
  readonly #verdicts = new Map<string, Map<string, readonly DebugBreakpointState[]>>();
  readonly dispose: () => void;

  constructor(store: BreakpointStore, host: Host) {
    this.#store = store;
    this.#host = host;
    this.#paths = pathComparison(host.platform);
    // What runs was made from the text before the edit: its lines are sent with the next start.
    this.dispose = store.onChange((filePath, isEdit) => {
      if (!isEdit) void this.#sendQuietly(filePath);
    });
  }

  /** Before a start. With `anew` also what was sent before: the host forgets it with the project. */
  async sendAll(anew: boolean): Promise<void> {
    const files = this.#store.files();
    if (anew) for (const filePath of files) this.#sent.delete(this.#paths.comparable(filePath));
    await Promise.all(files.map((filePath) => this.#sendQuietly(filePath)));
  }

  /** Sends the file's breakpoints with one more line, or without it again. */
  setLineBreakpoints(filePath: string, line?: number): Promise<void> {
    if (line === undefined) this.#extraLines.delete(this.#paths.comparable(filePath));
    else this.#extraLines.set(this.#paths.comparable(filePath), line);
    return this.#send(filePath);
  }

  applyVerification(sessionId: string, states: readonly DebugBreakpointState[]): void {
    const files = this.#verdicts.get(sessionId) ?? new Map<string, readonly DebugBreakpointState[]>();
    this.#verdicts.set(sessionId, files);
    for (const [key, ofFile] of Map.groupBy(states, ({ filePath }) => this.#paths.comparable(filePath)))
      files.set(key, ofFile);
    this.#judge(states);
  }

  /** A session's verdicts end with it. */
  ended(sessionId: string): void {
    const states = [...(this.#verdicts.get(sessionId)?.values() ?? [])].flat();
    this.#verdicts.delete(sessionId);
    this.#judge(states);
  }

  /** A breakpoint is verified when any live session says so. */
  #judge(places: readonly DebugBreakpointState[]): void {
    const sessions = [...this.#verdicts.values()];
    const verdicts = places.map(({ filePath, line }) => {
      const key = this.#paths.comparable(filePath);
      const said = sessions.flatMap((files) => files.get(key)?.filter((state) => state.line === line) ?? []);
      return { filePath, line, verified: said.length > 0 ? said.some(({ verified }) => verified) : undefined };
    });
    this.#store.applyVerification(verdicts);
  }

  async #send(filePath: string): Promise<void> {
    const key = this.#paths.comparable(filePath);
    const list: DebugBreakpointRequest[] = this.#store.requestFor(filePath).slice(0, MAX_REQUESTED_BREAKPOINTS - 1);
    const line = this.#extraLines.get(key);
    if (line !== undefined && !list.some((breakpoint) => breakpoint.line === line)) list.push({ line });
    const text = JSON.stringify(list);
    if (text === (this.#sent.get(key) ?? NONE)) return;
    this.#sent.set(key, text);
    try {
      await this.#host.debugSetBreakpoints(filePath, list);
    } catch (error) {
      // Nobody knows what the host has now, so the next list goes out whatever it is.
      if (this.#sent.get(key) === text) this.#sent.set(key, '');
      throw error;
    }
  }

  /** A file that is gone or out of reach must not keep a session from starting. */
  async #sendQuietly(filePath: string): Promise<void> {
    await this.#send(filePath).catch((error: unknown) => console.warn('[breakpoints] not sent:', filePath, error));
  }
}
