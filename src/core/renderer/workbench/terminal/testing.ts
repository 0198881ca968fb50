/*
 * Stands in for the host that starts terminal processes, so that tests need no real shell. Code
 * under test calls `host`, which notes each request in plain lists; the test then plays the other
 * side by sending output, control messages and exits to whoever subscribed. Everything is sent
 * synchronously, and nothing is kept for listeners that come later.
 */
import { vi } from 'vitest';
import type { CreatedPty, PtyCreateOptions } from '#contracts/shared/channels/terminal.ts';
import type { TerminalControlMessage } from '#contracts/shared/terminal/control-messages.ts';
import type { TerminalHost } from './contract.ts';

type Listener = (event: never) => void;

/** The host's side of terminals, which a test plays by hand. */
export class FakePtyHost {
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly created: PtyCreateOptions[] = [];
  readonly attached: string[] = [];
  readonly killed: string[] = [];
  readonly written: string[] = [];
  readonly sizes: (readonly [number, number])[] = [];
  readonly copied: string[] = [];
  acknowledged = 0;
  busy = false;
  /** What the host knows of the next process, or why there is none. */
  create = async (): Promise<Partial<CreatedPty>> => ({});

  /**
   * Its functions are arrows bound to this fake, so they may be passed on without it.
   */
  readonly host: TerminalHost = {
    platform: 'linux',
    automation: false,
    analyticsTrack: () => {},
    ptyCreate: async (options) => {
      // push answers the new length, so the first process is pty-1, the same id that the `id`
      // getter works out. What `create` answers is spread last and can replace any default.
      const id = `pty-${this.created.push(options)}`;
      return {
        id,
        fallback: false,
        shell: 'sh',
        shellIntegration: false,
        historyMode: 'off',
        ...(await this.create()),
      };
    },
    ptyAttach: (id) => void this.attached.push(id),
    ptyWrite: (_id, data) => void this.written.push(data),
    // Bytes are noted as decimal numbers, so 27 and 91 become "27 91" and can't be mistaken for
    // typed text.
    ptyWriteBytes: (_id, data) => void this.written.push([...data].join(' ')),
    ptyResize: (_id, cols, rows) => void this.sizes.push([cols, rows]),
    ptyAck: (_id, chars) => void (this.acknowledged += chars),
    ptyIsBusy: async () => this.busy,
    ptyKill: (id) => void this.killed.push(id),
    ptyResolveLink: async () => null,
    onPtyControl: (listener) => this.#on('control', listener),
    onPtyData: (listener) => this.#on('data', listener),
    onPtyExit: (listener) => this.#on('exit', listener),
    onPtyInputFailed: (listener) => this.#on('input-failed', listener),
    clipboardReadText: async () => this.copied.at(-1) ?? '',
    clipboardWriteText: async (text) => void this.copied.push(text),
  };

  /** The id of the process created last. */
  get id(): string {
    return `pty-${this.created.length}`;
  }

  get typed(): string {
    return this.written.join('');
  }

  get subscriptions(): number {
    // Returns to 0 once every listener has unsubscribed, which shows whether a disposed terminal
    // left any behind.
    return [...this.#listeners.values()].reduce((sum, { size }) => sum + size, 0);
  }

  /**
   * Goes to the newest process unless an id is given. Every data listener hears it, so telling ids
   * apart is up to them.
   */
  data(data: string, id = this.id): void {
    this.#emit('data', { id, data });
  }

  control(message: TerminalControlMessage): void {
    this.#emit('control', message);
  }

  exit(exitCode: number, id = this.id): void {
    this.#emit('exit', { id, exitCode });
  }

  async attachedTo(id: string): Promise<void> {
    // Rejects if the id isn't attached before the wait times out.
    await vi.waitUntil(() => this.attached.includes(id));
  }

  #on(name: string, listener: Listener): () => void {
    // A Set holds the same listener once, so subscribing it twice still takes only one call to
    // end.
    const listeners = this.#listeners.get(name) ?? new Set();
    this.#listeners.set(name, listeners.add(listener));
    return () => void listeners.delete(listener);
  }

  #emit(name: string, event: unknown): void {
    for (const listener of this.#listeners.get(name) ?? []) listener(event as never);
  }
}
