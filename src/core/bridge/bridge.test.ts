/*
 * Runs the bridge against a fake host in one process. Calls pass from the members through a side
 * that clones values into handlers registered by `handleTypedIpc`, and events come back through
 * the shared subscriber. `setUp` builds that chain anew for each test and records in `calls` what
 * was sent. The last group goes through `startBridge` instead and claims the object as a page
 * does, which touches globalThis and the module cache, so both are reset after each of its tests.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { BoundaryCompatibilityError, BoundaryError } from '#contracts/shared/boundary/index.ts';
import { bridgeArguments, type BridgeFacts } from '#contracts/shared/channels/bridge-arguments.ts';
import { bulkRequest, event, oneWay, request } from '#contracts/shared/channels/channel.ts';
import { flag, longText, optional, text } from '#contracts/shared/channels/checks.ts';
import type { HostApi, Members } from '#contracts/shared/channels/host-api.ts';
import type { LongText } from '#contracts/shared/channels/long-text.ts';
import { type PluginPrincipal, pluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { channelRows } from '#contracts/shared/channels/rows.ts';
import type { BridgeSide, MessageEvent, Page } from '#contracts/shared/shell/index.ts';
import { handleTypedIpc } from '../main/ipc/typed/handle.ts';
import type { ChannelPort } from '../main/ipc/typed/port.ts';
import { adaptHostApiBoundary } from '../renderer/ui/adapters/host/boundary.ts';
import { createMembers } from './members.ts';
import { startBridge } from './start.ts';
import { createSharedSubscriber } from './subscriber.ts';

const facts: BridgeFacts = {
  homeDir: '/home/anna',
  platform: 'linux',
  telemetryEnabled: false,
  automation: false,
};

/**
 * Several rows share the wire name `test:read`, so one handler serves them all while each row
 * shapes its arguments or checks its answer in its own way.
 */
const channels = {
  read: request<(path: string, encoding?: string) => string>('test:read', [text(), optional(text())]),
  write: bulkRequest<(content: LongText) => number>('test:write', [longText(100)]),
  cancel: oneWay<(id?: string) => void>('test:cancel', [optional(text())]),
  onChunk: event<{ data: string }>('test:chunk'),
  onText: event<string>('test:chunk', { filter: (payload) => (typeof payload === 'string' ? payload.trim() : null) }),
  call: request<(id: string, more?: string) => void>('test:call', [text(), optional(text())], {
    sends: 'last-if-present',
  }),
  save: request<(id: string, force?: boolean) => void>('test:save', [text(), optional(flag)], {
    sends: 'last-if-true',
  }),
  pass: request<(path: string, encoding?: string) => string>('test:read', [text(), optional(text())], {
    sends: 'as-given',
  }),
  checked: request<(path: string) => string>('test:read', [text()], {
    // JSON.parse serves only as a check that throws on bad text. Its result is dropped, so the
    // caller gets the answer unparsed.
    checkAnswer: (answer) => JSON.parse(String(answer)),
  }),
  group: {
    read: request<(path: string) => string>('test:read', [text()]),
    forPrincipal: {
      read: request<(principal: PluginPrincipal, encoding: string) => string>('test:read', [pluginPrincipal, text()]),
    },
  },
};

/** A page's end of the messages whose wire only copies values. */
function setUp(launch: Partial<BridgeFacts> = {}) {
  const handlers = new Map<string, Parameters<ChannelPort['handle']>[1]>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const globals: Record<string, unknown> = {};
  const calls: unknown[][] = [];
  const from = { sender: {} as Page, documentId: '' } satisfies MessageEvent;
  const invoke =
    (how: string) =>
    async (channel: string, ...values: unknown[]): Promise<never> => {
      // Recorded before a handler is looked up, so a call that nobody handles still shows here and
      // answers undefined.
      calls.push([how, channel, ...values]);
      // Arguments and answer are both cloned, so the two ends never share an object, and a value
      // that cannot be cloned rejects the call.
      return structuredClone(await handlers.get(channel)?.(from, ...structuredClone(values))) as never;
    };
  const side: BridgeSide = {
    arguments: bridgeArguments({ ...facts, ...launch }),
    invoke: invoke('invoke'),
    invokeBulk: invoke('bulk'),
    send: (channel, ...values) => void calls.push(['send', channel, ...values]),
    on(channel, listener) {
      const heard = listeners.get(channel) ?? new Set();
      // `add` returns the set itself, so this registers the listener and stores the set in one
      // step. An emptied set stays in the map, which lets a test read a size of 0.
      listeners.set(channel, heard.add(listener as (payload: unknown) => void));
      return () => heard.delete(listener as (payload: unknown) => void);
    },
    expose: (name, value) => void (globals[name] = value),
    pathOf: async () => '/dropped',
  };
  const port: ChannelPort = { handle: (channel, listener) => handlers.set(channel, listener), on: () => {} };
  const control = { signal: new AbortController().signal, assertCurrent() {} };
  const subscribe = createSharedSubscriber(side);
  // The bare members reject an expected failure with a plain record. The tests see it behind this
  // adapter, as a BoundaryCompatibilityError.
  const api = adaptHostApiBoundary(createMembers(side, subscribe, channels) as Members<typeof channels>);
  const emit = (payload: unknown) => {
    for (const listener of listeners.get('test:chunk') ?? []) listener(payload);
  };
  // Handles `test:read` by the `read` row, whichever member sent the call. The first argument on
  // the wire arrives as `path`, even when it is a bound principal.
  const handleRead = (handler: (path: string) => unknown) =>
    handleTypedIpc(
      port,
      channels.read,
      (_call, path) => handler(path),
      (_event, run) => run(control),
    );
  return { side, globals, calls, api, emit, listeners, handleRead };
}

describe('a member', () => {
  it('sends all declared arguments and no others', async () => {
    const { api, calls } = setUp();
    await (api.read as (...args: unknown[]) => unknown)('a', undefined, 'more');
    await api.read('a');
    await api.write('text');
    api.cancel();
    // One value is sent for each declared check, so `read('a')` sends two, the second undefined,
    // and 'more' is cut off.
    expect(calls).toEqual([
      ['invoke', 'test:read', 'a', undefined],
      ['invoke', 'test:read', 'a', undefined],
      ['bulk', 'test:write', 'text'],
      ['send', 'test:cancel', undefined],
    ]);
    expect(api.read).toBe(api.read);
  });

  it('leaves its last argument out, or passes any, where its row says so', async () => {
    const { api, calls, handleRead } = setUp();
    handleRead((path) => path);
    // `call` leaves its last argument out only when it is undefined. `save` sends it only when it
    // is exactly true, so 1 is left out.
    await Promise.all([
      api.call('a'),
      api.call('a', ''),
      api.save('a', true),
      api.save('a', 1 as never),
      api.pass('a'),
    ]);
    // With `as-given` the member does not count its arguments. The surplus 'c' travels, and the
    // handler's end refuses it.
    await expect((api.pass as (...args: string[]) => unknown)('a', 'b', 'c')).rejects.toMatchObject({
      code: 'invalid_ipc_arguments',
    });
    expect(calls.map((call) => call.slice(2))).toStrictEqual([
      ['a'],
      ['a', ''],
      ['a', true],
      ['a'],
      ['a'],
      ['a', 'b', 'c'],
    ]);
  });

  it('keeps from the page what its row refuses', async () => {
    const { api, emit, handleRead } = setUp();
    handleRead((path) => path);
    expect(await api.checked('{}')).toBe('{}');
    await expect(api.checked('{')).rejects.toThrow(SyntaxError);
    const heard: string[] = [];
    api.onText((payload) => heard.push(payload));
    // Only null holds an event back: 5 is dropped, while the blank text is trimmed and still
    // delivered.
    for (const payload of [' a ', 5, ' ']) emit(payload);
    expect(heard).toEqual(['a', '']);
  });

  it('may stand in a group, with its principal bound, and fails there like any other', async () => {
    const { api, calls, handleRead } = setUp();
    handleRead((path) => path);
    // `forPrincipal` puts its principal before the call's own arguments, so `one.read('utf8')`
    // travels as 'one', 'utf8' and the handler answers 'one'. Each group keeps its own principal.
    const [one, two] = [api.group.forPrincipal('one'), api.group.forPrincipal('two')];
    expect([await one.read('utf8'), await two.read('utf8'), await api.group.read('a')]).toEqual(['one', 'two', 'a']);
    expect(calls[0]).toEqual(['invoke', 'test:read', 'one', 'utf8']);
    await expect(api.group.read(5 as never)).rejects.toBeInstanceOf(BoundaryCompatibilityError);
    await expect(one.read(5 as never)).rejects.toBeInstanceOf(BoundaryCompatibilityError);
  });

  it('shares its name and its channel with no other of the table', () => {
    const rows = channelRows(true);
    // The sort is part of the second key, so an event and a request may share a wire name, but two
    // requests may not.
    for (const names of [
      rows.map(({ member }) => member),
      rows.map(({ channel }) => `${channel.sort} ${channel.name}`),
    ]) {
      // `indexOf` finds the first occurrence, so only repeats are left, and a failing run prints
      // the names that clash.
      expect(names.filter((name, index) => names.indexOf(name) !== index)).toEqual([]);
    }
  });

  it('answers the host, its expected failures and its other errors', async () => {
    const { api, handleRead } = setUp();
    const missing = new BoundaryError({
      code: 'file_missing',
      category: 'not_found',
      message: 'There is no such file',
      retryable: false,
      operationId: 'file.read',
      correlationId: 'c-1',
    });
    handleRead((path) => {
      if (path === 'missing') throw missing;
      if (path === 'broken') throw Object.assign(new Error('stale'), { code: 'ESTALE' });
      // An answer with an `error` field of its own has to come back as a value, not be taken for a
      // failure.
      return { error: path };
    });
    expect(await api.read('x')).toEqual({ error: 'x' });
    const failure: unknown = await api.read('missing').catch((error: unknown) => error);
    expect(failure).toBeInstanceOf(BoundaryCompatibilityError);
    expect(failure).toMatchObject({ code: 'file_missing', envelope: missing.envelope });
    // This error is no BoundaryError, yet its message and its code still have to reach the caller.
    await expect(api.read('broken')).rejects.toMatchObject({ message: 'stale', code: 'ESTALE' });
    await expect(api.read(5 as never)).rejects.toMatchObject({ code: 'invalid_ipc_arguments' });
  });
});

describe('subscriptions', () => {
  it('share one listener, which lives as long as the last of them', () => {
    const { api, emit, listeners } = setUp();
    // The failing callback below gets logged. The spy keeps that out of the test output and lets
    // the line be checked.
    const error = vi.spyOn(console, 'error').mockImplementation(() => {});
    const heard: string[] = [];
    const first = ({ data }: { data: string }) => heard.push(`first ${data}`);
    // `first` is subscribed twice on purpose. Each subscription wraps its callback in a new
    // function, so the set holds both, and each remover takes away only its own.
    const removers = [
      api.onChunk(() => {
        throw new Error('broken view');
      }),
      api.onChunk(first),
      api.onChunk(first),
    ];
    expect(listeners.get('test:chunk')?.size).toBe(1);
    emit({ data: '1' });
    removers[1]!();
    // The second call finds its subscriber already gone and returns, so the other subscription of
    // `first` still hears event 2.
    removers[1]!();
    emit({ data: '2' });
    expect(heard).toEqual(['first 1', 'first 1', 'first 2']);
    expect(error).toHaveBeenCalledWith('[preload] test:chunk subscriber failed:', expect.any(Error));
    // `removers[1]` runs a third time here, again without effect. Only the removal that empties
    // the set stops the host listener.
    for (const remove of removers) remove();
    expect(listeners.get('test:chunk')?.size).toBe(0);
    // The emptied channel was also forgotten by the subscriber, so this subscription has to start
    // a new host listener.
    api.onChunk(first);
    emit({ data: '3' });
    expect(heard.at(-1)).toBe('first 3');
  });

  it('deliver an event to those who were there when it came', () => {
    const { api, emit } = setUp();
    const heard: string[] = [];
    // `removeSecond` is declared further down, which works because this callback runs only at
    // `emit`, when it has its value.
    const removeLate = api.onChunk(() => {
      removeSecond();
      api.onChunk(() => heard.push('late'));
    });
    const removeSecond = api.onChunk(() => heard.push('second'));
    emit({ data: '' });
    // The event goes to a copy of the set taken when it came: 'second' is removed during delivery
    // and still hears it, while 'late' joins during delivery and does not.
    expect(heard).toEqual(['second']);
    removeLate();
  });
});

describe('the start of the bridge', () => {
  // The claim module keeps the object it got, so without a reset the next test would receive the
  // API of the previous one.
  afterEach(() => {
    vi.resetModules();
    for (const name of ['__vornClaim', 'vorn']) Reflect.deleteProperty(globalThis, name);
  });
  const openPage = async (globals: object) => {
    // The exposed names stand on globalThis before the claim module loads. The import is dynamic
    // so that each test gets a fresh module after the reset.
    Object.assign(globalThis, globals);
    const { claimHostApi } = await import('../renderer/ui/adapters/host/claim.ts');
    return claimHostApi;
  };

  it('gives the page one object, once', async () => {
    // A home folder with a space and an equals sign shows that the facts survive the way through
    // the launch arguments.
    const { side, globals, calls, listeners } = setUp({ homeDir: '/a b=c' });
    startBridge(side);
    expect(Object.keys(globals)).toEqual(['__vornClaim']);
    const claimHostApi = await openPage(globals);
    const api: HostApi = claimHostApi();
    expect({ ...api }).toMatchObject({ ...facts, homeDir: '/a b=c' });
    // Outside an automated run only the fact `automation` itself bears such a name; the members
    // for automation are not built.
    expect(Object.keys(api).filter((name) => name.startsWith('automation'))).toEqual(['automation']);
    api.closeHandling();
    expect(calls).toEqual([['send', 'app:close-handling']]);
    const asked = vi.fn<(...payload: unknown[]) => void>();
    api.onCloseRequest(asked);
    // The payload of the host is not passed on: the callback gets a single undefined.
    for (const listener of listeners.get('app:close-request') ?? []) listener({ more: 1 });
    expect(asked.mock.calls).toStrictEqual([[undefined]]);
    // The page's module answers again from what it kept. The global is gone by then, and the
    // exposed function itself answers null from its second call on.
    expect(claimHostApi()).toBe(api);
    expect(globalThis).not.toHaveProperty('__vornClaim');
    expect((globals['__vornClaim'] as () => unknown)()).toBeNull();
  });

  it('leaves nothing for a page that comes too late', async () => {
    const { side, globals } = setUp();
    startBridge(side);
    // Uses up the only claim, so that the page's own attempt gets null.
    (globals['__vornClaim'] as () => unknown)();
    const claimHostApi = await openPage(globals);
    expect(claimHostApi).toThrow('the privileged API is unavailable');
  });

  it('leaves the object open in automated runs only', async () => {
    const { side, globals } = setUp({ automation: true });
    startBridge(side);
    // With the claim used up, the page's module can get the object only from the open global
    // `vorn`.
    (globals['__vornClaim'] as () => unknown)();
    const claimHostApi = await openPage(globals);
    expect(claimHostApi()).toBe(globals['vorn']);
    expect(claimHostApi().automationQuit).toBeTypeOf('function');
  });

  // `closeHandling` is already a member, and a symbol is refused whatever it names. `more` is a
  // new name but a getter; it is also not enumerable, so only a look at all own keys finds it.
  it.each([
    [{ closeHandling: 1 }, 'preload_extension_conflict'],
    [{ [Symbol('x')]: 1 }, 'preload_extension_conflict'],
    [Object.defineProperty({}, 'more', { get: () => 1 }), 'preload_extension_invalid'],
  ])('exposes nothing with a bad extension', (extension, message) => {
    const { side, globals } = setUp();
    expect(() => startBridge(side, extension)).toThrow(message);
    // The extension is checked before the first `expose`, so a refused one leaves not even the
    // claim function behind.
    expect(globals).toEqual({});
  });
});
