/*
 * Exercises the registrar, the argument checks and the window port together, with a map of
 * listeners in place of the shell's wire. setUp builds one window and returns `call`, which plays
 * the page by invoking the registered listener directly. Tests register a handler first, then
 * call, then compare the answer with the collected reports, because the page and the log learn
 * different things. The last group checks the real channel table instead of the made-up channels.
 */
import { describe, expect, it, vi } from 'vitest';
import { BoundaryError, type BoundaryReport } from '#contracts/shared/boundary/index.ts';
import { bulkRequest, oneWay, request } from '#contracts/shared/channels/channel.ts';
import { list, longText, optional, record, text, wholeNumber } from '#contracts/shared/channels/checks.ts';
import { textBytes, type LongText } from '#contracts/shared/channels/long-text.ts';
import { channelRows } from '#contracts/shared/channels/rows.ts';
import { BulkText, type MessageEvent, type Page, type ShellWindow } from '#contracts/shared/shell/index.ts';
import { WindowWorkspaceContexts } from '../../workspace/contexts.ts';
import { ChannelHandlers } from './channel-handlers.ts';
import type { ChannelPort } from './port.ts';
import { createWindowWorkspaceIpc } from './window-port.ts';

/**
 * The limits matter to the cases below: a name of at most 10 characters, a content of at most
 * 1,048,576 bytes, and at most 2 ids.
 */
const channels = {
  rename: request<(from: string, options?: { tries: number }) => string>('test:rename', [
    text({ max: 10 }),
    optional(record({ tries: wholeNumber({ min: 1 }) })),
  ]),
  write: bulkRequest<(path: string, content: LongText) => number>('test:write', [text(), longText(1 << 20)]),
  cancel: oneWay<(ids: string[]) => void>('test:cancel', [list(text(), 2)]),
};

type Listener = Parameters<ChannelPort['handle']>[1];

/** One workbench window and the shell's messages, without a wire. */
function setUp(initialFolder = '/a') {
  const listeners = new Map<string, Listener>();
  const connect = (channel: string, listener: Listener) => {
    listeners.set(channel, listener);
    return () => listeners.delete(channel);
  };
  const page = { id: 1, destroyed: false, documentId: 'd1' } as Page;
  const window = { page, destroyed: false } as ShellWindow;
  const reports: BoundaryReport[] = [];
  const contexts = new WindowWorkspaceContexts({ initialFolder: () => initialFolder, projectKey: () => '' });
  const port = createWindowWorkspaceIpc(
    { handle: connect, on: connect },
    (sender) => (sender === page ? window : null),
    contexts,
    (_event, report) => reports.push(report),
  );
  // Stands for the rights behind each call; aborting it plays the closing of the window.
  const control = new AbortController();
  const handlers = new ChannelHandlers(port, (_event, run) => run({ signal: control.signal, assertCurrent() {} }));
  const event: MessageEvent = { sender: page, documentId: 'd1' };
  // Being async, it turns what a listener throws at once into a rejection, so tests treat both
  // alike.
  const call = async (channel: { name: string }, args: readonly unknown[], from = event): Promise<unknown> =>
    listeners.get(channel.name)!(from, ...args);
  return { handlers, call, reports, contexts, page, event, control };
}

describe('a request', () => {
  it('reaches its handler with checked arguments, and answers its value', async () => {
    const { handlers, call, page } = setUp();
    handlers.handle(channels.rename, async (from, path, options) => `${from.page.id} ${path} ${options?.tries}`);
    expect(await call(channels.rename, ['x', { tries: 2 }])).toBe('1 x 2');
    expect(await call(channels.rename, ['x', undefined])).toBe(`${page.id} x undefined`);
  });

  // The first text has 11 characters, one too many. An optional argument may be undefined but not
  // null. Surplus arguments are refused by their count, while an empty list fails at the first
  // argument that is missing.
  it.each([
    [['12345678901'], 'argument 1 must be a text with a length of at most 10'],
    [['x', { tries: 0 }], 'argument 2.tries must be a whole number of at least 1'],
    [['x', { tries: 1, more: 1 }], 'argument 2.more is not known'],
    [['x', null], 'argument 2 must be a record'],
    [['x', undefined, 1], '3 arguments in place of 2'],
    [[], 'argument 1 must be a text with a length of at most 10'],
  ])('with %j is refused, and only the log learns why', async (args, fault) => {
    const { handlers, call, reports } = setUp();
    const handler = vi.fn(() => '');
    handlers.handle(channels.rename, handler);
    expect(await call(channels.rename, args)).toMatchObject({
      error: { code: 'invalid_ipc_arguments', operationId: 'ipc.test.rename', details: { channel: 'test:rename' } },
    });
    expect(handler).not.toHaveBeenCalled();
    // The precise fault lies two causes deep in the diagnostic. The envelope must not carry it.
    expect(reports[0]?.diagnostic?.cause.cause?.message).toBe(fault);
    expect(JSON.stringify(reports[0]?.envelope)).not.toContain(fault);
  });

  it('answers expected failures as such and rejects with all others unchanged', async () => {
    const { handlers, call, reports } = setUp();
    const stale = new BoundaryError({
      code: 'stale',
      category: 'conflict',
      message: 'It has changed',
      retryable: false,
      operationId: 'test',
      correlationId: 'c',
    });
    // The second error has a `code` too, but is no BoundaryError, so it must not become an answer.
    const failures: unknown[] = [stale, Object.assign(new Error('gone'), { code: 'ESTALE' })];
    // Covers both ways to fail: thrown before any promise exists, and rejected afterwards.
    handlers.handle(channels.rename, (_call, from) => {
      if (from === 'now') throw failures[0];
      return Promise.reject(failures[0] as Error);
    });
    for (const when of ['now', 'later']) {
      expect(await call(channels.rename, [when])).toMatchObject({ error: { code: 'stale', category: 'conflict' } });
    }
    expect(reports).toHaveLength(2);
    // Drops the expected failure, so that the handler now fails with the plain error. `toBe` then
    // demands that very object, not a copy.
    failures.shift();
    for (const when of ['now', 'later']) await expect(call(channels.rename, [when])).rejects.toBe(failures[0]);
  });
});

describe('a large text', () => {
  // Makes count * 1024 + 1 bytes: full pieces of the letter a, then a piece of one byte, which a
  // test can spoil through `last`.
  const pieces = (count: number, last = 0x61) =>
    new BulkText([...Array.from({ length: count }, () => new Uint8Array(1024).fill(0x61)), Uint8Array.of(last)]);

  it('is checked in slices before its handler starts', async () => {
    const { handlers, call } = setUp();
    handlers.handle(channels.write, (_call, _path, content) => textBytes(content));
    let turns = 0;
    // The timer can fire only when the check gives way to the event loop; a check done in one go
    // would leave `turns` at 0.
    const ticker = setInterval(() => (turns += 1), 0);
    expect(await call(channels.write, ['x', pieces(1000)])).toBe(1000 * 1024 + 1);
    clearInterval(ticker);
    expect(turns).toBeGreaterThan(0);
  });

  it('is refused over its size or when it is no text', async () => {
    const { handlers, call } = setUp();
    handlers.handle(channels.write, () => 0);
    // In turn: 1024 * 1024 + 1 bytes, one over the limit; a final byte 0xff, which never occurs in
    // UTF-8; and a value that is no text at all.
    for (const content of [pieces(1024), pieces(20, 0xff), 5]) {
      expect(await call(channels.write, ['x', content])).toMatchObject({ error: { code: 'invalid_ipc_arguments' } });
    }
  });

  it('never reaches its handler once the window is gone', async () => {
    const { handlers, call, control } = setUp();
    const handler = vi.fn(() => 0);
    handlers.handle(channels.write, handler);
    const written = call(channels.write, ['x', pieces(1000)]);
    // Aborted in the turn that made the call, while the text is still being checked. The abort's
    // reason becomes the rejection.
    control.abort(new Error('closed'));
    await expect(written).rejects.toThrow('closed');
    expect(handler).not.toHaveBeenCalled();
  });
});

describe('a one-way message', () => {
  it('is dropped with a report when its arguments are bad or its listener fails', async () => {
    const { handlers, call, reports } = setUp();
    const heard: string[][] = [];
    handlers.on(channels.cancel, async (_call, ids) => {
      heard.push(ids);
      if (ids.length === 0) throw new Error('nothing to cancel');
    });
    // One id is heard, three exceed the limit of 2 and are dropped, and the empty list is valid
    // but makes the listener fail. Hence two lists heard and two reports, in that order.
    for (const ids of [['a'], ['a', 'b', 'c'], []]) await call(channels.cancel, [ids]);
    // The listener fails through a promise, so its report may come a microtask later.
    await Promise.resolve();
    expect(heard).toEqual([['a'], []]);
    expect(reports.map(({ envelope }) => envelope.code)).toEqual(['invalid_ipc_arguments', 'ipc_message_failed']);
  });
});

describe('the window port', () => {
  it('admits only the document that a workbench window shows now', async () => {
    const { handlers, call, event } = setUp();
    const handler = vi.fn(() => '');
    handlers.handle(channels.rename, handler);
    handlers.on(channels.cancel, handler);
    // First the right page with an earlier document, then an unknown page that copies the right
    // document id.
    for (const from of [
      { ...event, documentId: 'd0' },
      { ...event, sender: { documentId: 'd1' } as Page },
    ]) {
      await expect(call(channels.rename, ['x'], from)).rejects.toMatchObject({ code: 'ERR_IPC_SENDER' });
      // The arguments are valid, so only the sender can keep this message out. It is dropped
      // without a rejection, as nobody awaits an answer.
      await call(channels.cancel, [[]], from);
    }
    expect(handler).not.toHaveBeenCalled();
  });

  it('refuses a result for a project that the window has left', async () => {
    const { handlers, call, contexts, page } = setUp();
    handlers.handle(channels.rename, async () => {
      // The folder is read before the wait, so the result belongs to the project that was open
      // when the handler began.
      const { folder } = contexts.current()!;
      await new Promise((resolve) => setTimeout(resolve, 5));
      return folder!;
    });
    const late = call(channels.rename, ['x']);
    // Selects the other project while the handler still waits its 5 ms, which makes its result
    // stale.
    contexts.runWindowControl(page, () => contexts.select('/b'));
    expect(await late).toMatchObject({ error: { code: 'invocation_generation_fenced', category: 'cancelled' } });
    // Only the late call is fenced; a new one runs for the project now selected.
    expect(await call(channels.rename, ['x'])).toBe('/b');
  });
});

describe('the channel table', () => {
  const rows = channelRows(true);

  it('names every channel and every member once, in one form', () => {
    const names = rows.map(({ channel }) => channel.name);
    // Comparing the filtered list with an empty one makes a failure show the offending names.
    expect(names.filter((name) => !/^[a-z-]+:[a-z][a-z\d-]*$/.test(name))).toEqual([]);
    expect(new Set(names).size).toBe(names.length);
    expect(new Set(rows.map(({ member }) => member)).size).toBe(rows.length);
  });

  it('tells which channels lack a handler, and takes one only once', () => {
    const { handlers } = setUp();
    // Events are left out because they take no handler.
    const calls = rows.flatMap(({ channel }) => (channel.sort === 'event' ? [] : [channel]));
    expect(handlers.missing(true)).toEqual(calls.map(({ name }) => name));
    for (const channel of calls) {
      if (channel.sort === 'one-way') handlers.on(channel, () => {});
      else handlers.handle(channel, () => undefined);
    }
    expect(handlers.missing(true)).toEqual([]);
    // A channel outside the table can be registered as well, and the rule of one handler for each
    // name holds for it too.
    expect(() => handlers.handle(channels.rename, () => '')).not.toThrow();
    expect(() => handlers.handle(channels.rename, () => '')).toThrow('test:rename has a handler already');
  });
});
