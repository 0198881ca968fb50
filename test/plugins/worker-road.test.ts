/** The window's runtime, both lane ends, the loader, the worker's runtime and the test client, joined in one process. */
import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';
import type { PluginWorkerRuntimeOptions } from '#core/renderer/plugin-host/workers/runtime/contract.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import type { LoaderWorker } from '#runtime/container-loader/contract.ts';
import { PluginContainerLoader } from '#runtime/container-loader/loader.ts';
import type { PluginLink, PluginWorkerStart } from '#runtime/plugin-worker/contract.ts';
import { PluginRealm } from '#runtime/plugin-worker/plugin-realm.ts';
import { type Client, plugin } from './client.ts';
import { windowSide } from './window-side.ts';

const { minimumGrantBytes } = PLUGIN_LANE_LIMITS;
/**
 * The smallest grant that the limits allow, in both directions, so that ordinary traffic already
 * runs into the credit.
 */
const grants = { toHost: minimumGrantBytes, toWorker: minimumGrantBytes };
const sha256 = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex');
/**
 * Length and digest are taken from the bytes, so a source is consistent unless a test overrides
 * one member. The code in it never runs here: the realm is handed an entry object instead.
 */
const sourceOf = (bytes: Uint8Array = Buffer.from('export {}')) => ({
  bytes,
  length: bytes.length,
  digest: sha256(bytes),
});

function container(entry: object = {}) {
  const told: { type: string; [member: string]: unknown }[] = [];
  const workers: (LoaderWorker & { terminated: boolean })[] = [];
  const loader = new PluginContainerLoader(
    {
      origin: `vorn-plugin-container://${'a'.repeat(32)}`,
      sha256: async (bytes) => sha256(bytes),
      createChannel: () => new MessageChannel(),
      randomId: randomUUID,
      now: Date.now,
      createWorker(kind) {
        const postMessage = (start: unknown, [data, control]: MessagePort[]): void => {
          // Any other kind, such as a compute worker, gets no realm and never answers, so it stays
          // unready until something stops it.
          if (kind !== 'worker') return;
          void new PluginRealm(
            start as PluginWorkerStart,
            { data: data!, control: control! },
            async () => entry,
          ).activate();
        };
        // Merely notes the call. The realm shares this process and is not really stopped, so tests
        // look at the flag.
        const terminate = () => void (worker.terminated = true);
        const worker = { onmessage: null, onerror: null, terminated: false, postMessage, terminate };
        workers.push(worker);
        return worker;
      },
    },
    (message) => told.push(message),
  );
  // The window's end goes along with each opened session, while the test keeps the host's end to
  // put its own questions to the runtime.
  const { port1: hostControl, port2: windowControl } = new MessageChannel();
  // Begins a session and returns without waiting; `opened` settles when the loader is done with
  // it, which lets a test act in between. `changes` override the opening message and also the
  // returned grants, so both lane ends work with the same numbers. The session id in the result is
  // always the generated one.
  function open(generation: string, changes: object = {}) {
    const [data, control] = [new MessageChannel(), new MessageChannel()];
    const sessionId = randomUUID();
    const opening = { type: 'session-open', sessionId, pluginId: 'sample', generation, grants, ...sourceOf() };
    const opened = loader.receive({ ...opening, ...changes }, [data.port2, control.port2]);
    return { grants, ...changes, sessionId, ports: [data.port1, control.port1, windowControl], opened };
  }
  return { loader, told, workers, open, hostControl };
}

/**
 * Joins the window's side to a container but does not activate, for tests that expect the
 * activation itself to fail. The runtime is finished after the test whatever its outcome.
 * `options` go to the runtime and `changes` to the opening message.
 */
function start(entry: object, options: Partial<PluginWorkerRuntimeOptions> = {}, changes = {}) {
  const page = container(entry);
  const own = { plugin: { id: 'sample', version: '1.0.0' }, declaredCommands: ['run'], ...options };
  const side = windowSide(async (generation) => page.open(generation, changes), own, { workerEntries: ['sum.js'] });
  onTestFinished(() => side.runtime.finish());
  return { ...page, ...side };
}

async function running(
  setUp: (client: Client) => unknown,
  options: Partial<PluginWorkerRuntimeOptions> = {},
  changes = {},
) {
  const all = start({ activate: plugin(setUp) }, options, changes);
  await all.runtime.activate();
  return all;
}

/**
 * The part of an ending that tests compare: its code, and whether the plugin is to be quarantined.
 */
const failure = (code: string, quarantine: boolean) => ({ envelope: { code }, quarantine });

describe('on the smallest lanes', () => {
  test('many calls with large arguments and results pass, far beyond the slots and the credit', async () => {
    const { runtime } = await running(
      ({ command }) =>
        command('run', async ({ call }) => {
          // For index 7 the text is "7я" 20,000 times: 40,000 characters, but 60,000 bytes in
          // UTF-8, so counting characters as bytes would show. The answer is three times as long.
          const texts = Array.from({ length: 100 }, (_, index) => `${index}я`.repeat(20_000));
          const answers = await Promise.all(texts.map((text) => call('compute.start', text)));
          // Counts the answers that belong to their own question, so 100 also rules out answers
          // that were swapped. Two such commands run at once, 200 calls in all.
          return answers.filter((answer, index) => answer === texts[index]!.repeat(3)).length;
        }),
      { broker: { call: (_method, [text]) => (text as string).repeat(3) } },
    );
    expect(await Promise.all([runtime.invoke('run'), runtime.invoke('run')])).toEqual([100, 100]);
  });

  test('every call that is cancelled at any moment gets one result and gives its slot back', async () => {
    // Waits 0 to 4 milliseconds depending on the index. The broker uses it for its answers and the
    // command for its cancellations, so the two meet in changing order.
    const pause = (index: number) => new Promise((resolve) => setTimeout(resolve, index % 5));
    const { runtime } = await running(
      ({ command }) =>
        command('run', async ({ call }) => {
          const outcomes = await Promise.all(
            Array.from({ length: 60 }, async (_, index) => {
              const answer = call('compute.start', index);
              const outcome = answer.then(
                (text: string) => text.length,
                ({ code }) => code,
              );
              // Indexes 0, 4, 8 and so on are cancelled at once. Others wait: index 1 for 3 ms
              // against an answer after 1 ms, index 2 for 1 ms against 2 ms. Cancelling thus falls
              // before, near and after the answer.
              if (index % 4) await pause(index * 3);
              answer.cancel();
              return outcome;
            }),
          );
          // Two outcomes are right: the full 100,000 characters or the code for a cancelled call.
          // Whatever is left over is a fault and appears in the failed comparison.
          return outcomes.filter((outcome) => outcome !== 100_000 && outcome !== 'plugin_broker_cancelled');
        }),
      { broker: { call: (_method, [index]) => pause(index as number).then(() => 'x'.repeat(100_000)) } },
    );
    // Eight rounds of 60 calls share one session, so slots that were not given back would add up
    // and block a later round.
    for (let round = 0; round < 8; round++) expect(await runtime.invoke('run')).toEqual([]);
    await expect.poll(() => runtime.hasPendingCapacityCall).toBe(false);
  });

  const shared = {};
  // A string of exactly the granted size cannot fit once anything is put around it. The last value
  // holds one object twice, which is refused by identity even though the object is empty.
  test.each([
    ['too large', 'x'.repeat(minimumGrantBytes), 'plugin_lane_queue_exhausted'],
    ['no plain data', new Map(), 'not plain data (value)'],
    ['shared', [shared, shared], 'not plain data (shared)'],
  ])('a result that is %s fails its command alone', async (_, value, error) => {
    // The first run takes the bad value and the second takes "next", which shows that the session
    // outlives the failed result.
    const values = [value, 'next'];
    const { runtime } = await running(({ command }) => command('run', () => values.shift()));
    await expect(runtime.invoke('run')).rejects.toThrow(error);
    expect(await runtime.invoke('run')).toBe('next');
  });
});

test('a burst in the background waits its turn, and what a person asks for passes it', async () => {
  const order: string[] = [];
  const burst = Promise.withResolvers<unknown>();
  const { runtime, seen } = await running(
    ({ call, command }) => {
      command('run', (invocation) => invocation.call('compute.start', 'asked'));
      // These calls are made during set-up, outside any invocation, which makes them background
      // work. The command uses the `call` of its own invocation instead.
      const calls = Array.from({ length: 100 }, (_, index) => call('compute.start', `${index}`));
      burst.resolve(Promise.all(calls));
    },
    {
      broker: {
        async call(_method, [text]) {
          await new Promise(setImmediate);
          return order.push(text as string);
        },
      },
    },
    { grants: { toHost: PLUGIN_LANE_LIMITS.dataBytes, toWorker: PLUGIN_LANE_LIMITS.dataBytes } },
  );
  await runtime.invoke('run');
  // Had the command's call queued behind the burst, all 100 entries would be in the list before it
  // returned.
  expect(order.length).toBeLessThan(100);
  expect(await burst.promise).toHaveLength(100);
  expect(seen.refusals).toEqual([]);
});

describe('commands', () => {
  test('settle only when their scope has ended, and their calls carry its id', async () => {
    const steps: string[] = [];
    const { runtime } = await running(({ command }) => command('run', ({ call }) => call('ui.notify', 'a')), {
      broker: { call: (_method, _args, invocation) => steps.push(`call ${invocation}`) },
      invocations: {
        bind: (id) => steps.push(`bind ${id}`),
        // Ending the scope takes a turn of the event loop and then fails. The command still
        // succeeds, so a failed end must not become its result.
        end: (id) => new Promise(setImmediate).then(() => Promise.reject(new Error(String(steps.push(`end ${id}`))))),
      },
    });
    // `push` returns the new length: "bind" makes it 1 and "call" makes it 2, and that 2 travels
    // back as the answer of the call. "end" is already in the list when the result arrives, so the
    // runtime waited for it.
    expect(await runtime.invoke('run')).toBe(2);
    expect(steps).toEqual(['bind h:1', 'call h:1', 'end h:1']);
  });

  test('a slow one is forgiven when it answers; three that never do close the plugin', async () => {
    const clock = createTestClock();
    let [begun, isSlow] = [0, true];
    const { runtime, ended, workers } = await running(
      ({ command }) =>
        command('run', async ({ signal }) => {
          begun++;
          // While `isSlow` holds, the handler returns after the abort, too late but still an
          // answer. Afterwards it waits for a promise that never settles.
          await (isSlow ? once(signal, 'abort') : new Promise(() => {}));
        }),
      { clock, commandTimeoutMs: 2500 },
    );
    // Runs the command past its 2.5 seconds on the test clock and gives back the error message.
    // The clock moves only after the handler has begun, so that the worker is surely busy when the
    // time runs out.
    async function overrun(): Promise<string> {
      const expected = begun + 1;
      const outcome = runtime.invoke('run').catch(({ message }) => message);
      await expect.poll(() => begun).toBe(expected);
      await clock.advance(2500);
      return outcome;
    }
    for (let round = 0; round < 10; round++) {
      expect(await overrun()).toBe('Command run did not finish within 2.5s');
      // The late answer has to be counted off before the next round. Ten timeouts in a row then
      // leave nothing outstanding and the plugin stays open.
      await expect.poll(() => runtime.tokens.standing).toBe(0);
    }
    isSlow = false;
    // None of these three is ever answered, so they add up: the third exceeds the ceiling of 2 and
    // closes the session.
    for (let round = 0; round < 3; round++) await overrun();
    expect(await ended).toMatchObject({
      envelope: { code: 'plugin_circuit_open', details: { outstanding: 3, ceiling: 2 } },
    });
    await expect.poll(() => workers[0]!.terminated).toBe(true);
    expect(clock.pendingTimers).toBe(0);
  });

  test('the time in a dialog is not charged', async () => {
    const clock = createTestClock();
    const answer = Promise.withResolvers<string>();
    const { runtime } = await running(({ command }) => command('run', () => answer.promise), { clock });
    const result = runtime.invoke('run');
    // "h:1" is the id of the first invocation. The 90 seconds pass entirely between the two marks,
    // and the command can still finish afterwards.
    runtime.dialogWaiting('h:1', true);
    await clock.advance(90_000);
    runtime.dialogWaiting('h:1', false);
    answer.resolve('done');
    expect(await result).toBe('done');
  });

  test('one waits behind the gate, and a failed gate ends the session', async () => {
    const handler = vi.fn();
    const { runtime, session } = await running(({ command }) => command('run', handler));
    // The gate is awaited before a command is sent to the worker. When it rejects, its message
    // ends up in the error and the handler is never reached.
    session.secrets.beforeDispatch(() => Promise.reject(new Error('no drafts')));
    await expect(runtime.invoke('run')).rejects.toThrow('plugin_container_unavailable: no drafts');
    expect(handler).not.toHaveBeenCalled();
  });
});

test('services, callbacks and agent contributions are called; a result that nobody awaits is handed over', async () => {
  const late = vi.fn();
  const begun = Promise.withResolvers<void>();
  const { runtime } = await running(
    ({ on, agentContribution }) => {
      agentContribution('tool', ({ message }) => message.input);
      on('invoke-callback', ({ args }) => args[0] + 1);
      // Echoes the name of the operation. "slow" first waits until its signal is aborted and then
      // answers all the same, when its caller has already left.
      on('invoke-service', async ({ operation }, { signal }) => {
        if (operation !== 'slow') return operation;
        begun.resolve();
        await once(signal, 'abort');
        return operation;
      });
    },
    { declaredAgentContributions: ['tool'], onLateServiceAnswer: late },
  );
  expect(await runtime.invokeAgentContribution('tool', 'run', { a: 1 })).toEqual({ a: 1 });
  expect(await runtime.invokeServiceCallback('c1', [1])).toBe(2);
  expect(await runtime.invokeService('sample.notes', 1, 'list', [])).toBe('list');
  const caller = new AbortController();
  const slow = runtime.invokeService('sample.notes', 1, 'slow', [], { signal: caller.signal });
  // The abort has to come after the handler has begun; otherwise there might be no late answer to
  // hand over.
  await begun.promise;
  caller.abort(new Error('left'));
  await expect(slow).rejects.toThrow('left');
  // The caller got its own reason, "left", while the worker's answer goes to the callback exactly
  // once.
  await expect.poll(() => late.mock.calls).toEqual([['slow']]);
});

test('floods of logs and notices are cut, and an unknown method is only refused', async () => {
  const { runtime, seen } = await running(({ command, log }) =>
    command('run', async ({ call }) => {
      for (let line = 0; line < 700; line++) log('line');
      // The 31st notice is refused, and the catch lets the command go on to the unknown method.
      for (let notice = 0; notice < 31; notice++) await call('ui.notify', 'a').catch(() => null);
      return call('from.theFuture').catch(({ code }) => code);
    }),
  );
  expect(await runtime.invoke('run')).toBe('method_unsupported');
  expect([seen.logs.length, seen.notices.length]).toEqual([600, 30]);
  // 100 lines and one notice are dropped, yet each limit is reported once, so the reports can't
  // become a flood themselves.
  expect(seen.refusals).toEqual([
    'Log rate limit reached (600 lines per minute); further lines are dropped',
    'Notification rate limit reached (30 per minute; busiest: ui.notify ×30)',
  ]);
});

describe('a worker that', () => {
  const registered = { type: 'command-registered', command: 'run' };
  const violation = failure('plugin_protocol_violation', true);
  // Each row has the messages sent, a part of the error, and the expected ending. Breaking the
  // protocol quarantines the plugin; an activation that merely failed, as with a missing
  // registration or the lane's own message type, does not.
  test.each([
    ['registers nothing', [], 'did not register every command', failure('plugin_activation_failed', false)],
    ['registers twice', [registered, registered], 'undeclared or duplicate command: run', violation],
    [
      'answers unasked',
      [{ type: 'command-result', requestId: 'h:9', ok: true, value: 1 }],
      'unknown request id',
      violation,
    ],
    ['sends nonsense', [{ type: 'view-ops', ops: 1 }], '(view-ops: not a list of operations)', violation],
    [
      'forges housekeeping',
      [{ type: 'lane-credit', messages: 1 }],
      'sends no',
      failure('plugin_activation_failed', false),
    ],
  ])('%s does not start', async (_, messages, text, expected) => {
    // Sends through the bare link, past the test client, so that messages the client would not
    // form can be tried. The protocol number is added here to keep that from being the reason for
    // a refusal.
    const activate = (link: PluginLink) => messages.forEach((message) => link.send({ protocol: 3, ...message }));
    const { runtime, ended, loader } = start({ activate });
    await expect(runtime.activate()).rejects.toThrow(text);
    expect(await ended).toMatchObject(expected);
    // A failed start must leave no session behind in the loader.
    await expect.poll(() => loader.size).toBe(0);
  });

  test('answers its ready request as a command is ended', async () => {
    const { runtime } = await running(({ on, send }) =>
      on('ready', ({ requestId }) => send({ type: 'command-result', requestId, ok: true, value: null })),
    );
    await expect(runtime.ready(60_000)).rejects.toThrow('mismatched onReady request id');
  });

  test('has no time is never told to start', async () => {
    // With a limit of 0 the activation fails straight away, and the entry's code must not run even
    // later.
    const activate = vi.fn();
    await expect(start({ activate }).runtime.activate(0)).rejects.toThrow(
      'Activation of sample did not finish within 0s',
    );
    expect(activate).not.toHaveBeenCalled();
  });

  test('is started as another plugin is refused by the loader', async () => {
    // The window side calls itself "other", while `open` announces the session for "sample". The
    // loader notices the difference and ends the session.
    const { runtime, told } = start({}, { plugin: { id: 'other', version: '1' } });
    await expect(runtime.activate()).rejects.toMatchObject(failure('plugin_container_frame_refused', true));
    expect(told.at(-1)).toMatchObject({ type: 'session-ended', code: 'plugin_container_frame_refused' });
  });
});

describe('the end', () => {
  test('waits for the entry, and survives a clean-up that throws', async () => {
    const silenced = vi.spyOn(console, 'error').mockImplementation(() => {});
    let log: Client['log'];
    // The client's log is kept from the activation and used during the stop, so "bye" arrives only
    // if the lanes are still open while the entry shuts down.
    const entry = { activate: plugin((client) => ({ log } = client)), deactivate: async () => log('bye') };
    const dispose = (): never => {
      throw new Error('stuck');
    };
    const { runtime, ended, told, seen } = start(entry, { registerCommand: () => ({ dispose }) });
    await runtime.activate();
    // Two stops at once must share one run: "bye" is logged a single time. `ended` settles with
    // undefined, meaning without a failure, although `dispose` throws.
    await Promise.all([runtime.deactivateOnce(), runtime.deactivateOnce()]);
    expect([await ended, seen.logs]).toEqual([undefined, ['info: bye']]);
    await expect.poll(() => told.at(-1)).toMatchObject({ type: 'session-ended', code: 'closed' });
    silenced.mockRestore();
  });

  test('is put off by progress, up to the total', async () => {
    const clock = createTestClock();
    let client: Client;
    const begun = Promise.withResolvers<void>();
    // Never settles, but tells the test that the stop has reached the entry; the clock must not
    // move before that.
    const deactivate = () => new Promise(() => begun.resolve());
    const { runtime, ended } = start({ activate: plugin((own) => (client = own)), deactivate }, { clock });
    await runtime.activate();
    const outcome = runtime.deactivateOnce().catch(({ message }) => message);
    await begun.promise;
    // The spy comes after the first timer was set, so it counts just the renewals that progress
    // causes.
    const timers = vi.spyOn(clock, 'after');
    // Each step stays below the 3 seconds allowed without progress, and the wait makes sure the
    // timer was renewed before the clock moves on. After four steps 8 seconds have passed and the
    // runtime is still stopping.
    for (let step = 1; step <= 4; step++) {
      await clock.advance(2000);
      client!.send({ type: 'deactivate-progress' });
      await expect.poll(() => timers.mock.calls.length).toBe(step);
    }
    expect(runtime.state).toBe('stopping');
    // Just 2 seconds after the last progress, which would otherwise be in time. So it's the total
    // that ends the stop here, at 10 seconds at the latest.
    await clock.advance(2000);
    expect(await outcome).toBe('Deactivation of sample did not finish within 3s');
    expect(await ended).toMatchObject(failure('plugin_deactivate_timeout', false));
  });

  test('of an idle session ends its runtime without a failure; a busy one stays', async () => {
    const answer = Promise.withResolvers<null>();
    const { runtime, session, hostControl, ended, seen } = await running(({ command }) =>
      command('run', () => answer.promise),
    );
    // Asks as the host would, over the control port, with the identity of the running session. A
    // reply of true also ends the runtime, so it can be had once.
    async function challenge(): Promise<boolean> {
      hostControl.postMessage({ type: 'idle-challenge', challengeId: 'c', ...session.control.identity() });
      const { data } = await new Promise<MessageEvent>((resolve) => (hostControl.onmessage = resolve));
      return data.idle;
    }
    const result = runtime.invoke('run');
    expect(await challenge()).toBe(false);
    answer.resolve(null);
    await result;
    // The result can arrive before the runtime has let go of its last hold. Asking earlier might
    // still find the session busy.
    await expect.poll(() => seen.holds.at(-1)).toBe('');
    expect(await challenge()).toBe(true);
    expect([await ended, runtime.state]).toEqual([undefined, 'stopped']);
  });
});

describe('the loader', () => {
  const generation = 'b'.repeat(32);
  // The first two rows contradict the bytes. In the others length and digest are right, so they're
  // refused for what they contain: 0x80 alone is not valid UTF-8, and the last has an import.
  test.each([
    ['another length', { length: 3 }],
    ['another digest', { digest: '0'.repeat(64) }],
    ['a lone continuation byte', sourceOf(Buffer.from([0x80]))],
    ['an import', sourceOf(Buffer.from('import "x"'))],
  ])('starts no worker for a source with %s', async (_, changes) => {
    const { open, told, workers } = container();
    await open(generation, changes).opened;
    expect([told, workers]).toMatchObject([[{ type: 'session-ended', code: 'plugin_container_source_refused' }], []]);
  });

  test('says nothing of an invalid opening, or of one that the host has closed meanwhile', async () => {
    const { open, loader, told, workers } = container();
    // An unknown member makes the opening invalid as a whole. It gets no reply at all, not even
    // that the session ended.
    await open(generation, { extra: 1 }).opened;
    const { sessionId, opened } = open(generation);
    // The close is sent while the opening is still in progress. The loader has to notice this
    // afterwards and neither start a worker nor keep the session.
    await Promise.all([loader.receive({ type: 'session-close', sessionId }), opened]);
    expect([told, workers, loader.size]).toEqual([[], [], 0]);
  });

  test('ends a compute worker that is stopped before it is ready, and starts none from a damaged source', async () => {
    const { compute, told, loader, workers, runtime } = await running(() => {});
    // Plays the host: it waits for the one new message that asks for the source and sends it back
    // as the answer, so the ids in it match. The number of messages is read before the start, as
    // the request could otherwise be missed.
    async function startWith(source: object) {
      const { length } = told;
      const outcome = compute.start('sum').catch(({ message }) => message);
      await expect.poll(() => told.length).toBe(length + 1);
      await loader.receive({ ...told.at(-1), type: 'compute-source', ok: true, ...source });
      // Wrapped in an object because an async function waits for a promise it returns. The second
      // start settles only after `stop`, so returning the bare promise would hang the test.
      return { outcome };
    }
    expect(await (await startWith({ ...sourceOf(), length: 1 })).outcome).toMatch(
      'sum failed to start: the compute source',
    );
    expect(runtime.hasPendingCapacityCall).toBe(false);
    const { outcome } = await startWith(sourceOf());
    expect(runtime.hasPendingCapacityCall).toBe(true);
    compute.stop('sum');
    expect(await outcome).toBe('The plugin is no longer running');
    // The first worker is the plugin's own and goes on; the second is the stopped compute worker.
    // There is no third, so the damaged source started none.
    await expect.poll(() => workers.map(({ terminated }) => terminated)).toEqual([false, true]);
  });
});
