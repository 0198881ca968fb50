/*
 * Plays both sides of a terminal for tests: a page that records what is sent to it, and a program
 * whose output and end the test triggers by hand. What the page knows comes in through `send`,
 * which logs the event and then, by channel, extends the text kept for that terminal or settles
 * its exit promise. New text also wakes the waiters. The fake program notes the calls it gets and
 * passes text and exit codes straight to the listeners registered so far.
 */
import type { CreatedPty, PtyData, PtyExit } from '#contracts/shared/channels/terminal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PtyBackend } from './contract.ts';
import { Retirement } from './retirement.ts';

/** A page that takes the events of its terminals, in order. */
export interface TerminalPage extends Page {
  readonly events: readonly { readonly channel: string; readonly payload: unknown }[];
  /** What a terminal has shown so far. */
  shown(id: CreatedPty['id']): string;
  /** Resolves with a terminal's exit code. */
  exitOf(id: CreatedPty['id']): Promise<number>;
  /** Resolves as soon as a terminal has shown a text. */
  waitFor(id: CreatedPty['id'], text: string): Promise<void>;
}

let pageIds = 0;

export function createTerminalPage(onData: (data: PtyData) => void = () => {}): TerminalPage {
  const events: { channel: string; payload: unknown }[] = [];
  const texts = new Map<string, string>();
  const exits = new Map<string, PromiseWithResolvers<number>>();
  const waits = new Set<() => void>();
  // Whoever comes first makes the promise, the asker or the exit event, so a test may ask for the
  // code after the terminal has ended. A second exit for the same id changes nothing, as a promise
  // settles once.
  const exitOf = (id: string): PromiseWithResolvers<number> => {
    const exit = exits.get(id) ?? Promise.withResolvers<number>();
    exits.set(id, exit);
    return exit;
  };
  pageIds += 1;
  const page: Partial<TerminalPage> = {
    id: pageIds,
    destroyed: false,
    events,
    shown: (id) => texts.get(id) ?? '',
    exitOf: (id) => exitOf(id).promise,
    waitFor: (id, text) =>
      new Promise((resolve) => {
        // Searches the whole text so far, not the last piece: "he" followed by "llo" satisfies a
        // wait for "hello". A Set allows the entry being visited to be deleted, so `send` can loop
        // over the waiters while they leave.
        const look = (): void => {
          if (!texts.get(id)?.includes(text)) return;
          waits.delete(look);
          resolve();
        };
        // Added before the first look, so that a text already shown takes the waiter out again at
        // once.
        waits.add(look);
        look();
      }),
    send(channel, ...[payload]) {
      events.push({ channel, payload });
      if (channel === 'pty:data') {
        const data = payload as unknown as PtyData;
        texts.set(data.id, (texts.get(data.id) ?? '') + data.data);
        onData(data);
        for (const look of waits) look();
      }
      if (channel === 'pty:exit') {
        const { id, exitCode } = payload as unknown as PtyExit;
        exitOf(id).resolve(exitCode);
      }
    },
  };
  return page as TerminalPage;
}

/** A program that a test plays itself. */
export interface FakePty extends PtyBackend {
  readonly calls: string[];
  print(text: string): void;
  exit(exitCode: number): void;
}

/**
 * The overrides are spread last and win. A replaced `write` no longer lands in `calls`, and a
 * replaced `onData` leaves `print` with no listeners to tell.
 */
export function createFakePty(overrides: Partial<PtyBackend> = {}): FakePty {
  const { whenRetired, waitForExit, finish } = (() => {
    const retirement = new Retirement();
    return {
      whenRetired: retirement.whenRetired,
      waitForExit: retirement.waitForExit,
      finish: () => retirement.finish(),
    };
  })();
  const calls: string[] = [];
  const dataListeners: ((text: string) => void)[] = [];
  const exitListeners: ((exitCode: number) => void)[] = [];
  return {
    calls,
    write: (text) => void calls.push(`write ${text}`),
    resize: (cols, rows) => void calls.push(`resize ${cols} ${rows}`),
    pause: () => void calls.push('pause'),
    resume: () => void calls.push('resume'),
    kill: () => void calls.push('kill'),
    onData: (listener) => void dataListeners.push(listener),
    onExit: (listener) => void exitListeners.push(listener),
    whenReady: async () => {},
    whenRetired,
    waitForExit,
    print: (text) => dataListeners.forEach((listener) => listener(text)),
    exit(exitCode) {
      finish();
      exitListeners.forEach((listener) => listener(exitCode));
    },
    ...overrides,
  };
}
