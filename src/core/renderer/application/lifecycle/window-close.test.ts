/*
 * Drives the close, the teardown and the cold start of a window through fake ports that write each
 * call into a log, and then compares the whole log, so the order of steps is what these tests hold
 * fast. No timers are faked: work that hangs is a promise that never settles, and limits of 15 or
 * 20 ms let it run out quickly. The close cases share one builder, while the teardown and the cold
 * start set up their own ports.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { AppLifecycle, AppLifecycleClosedError } from './app-lifecycle.ts';
import { CloseGuards } from './close-guards.ts';
import { runColdStart } from './cold-start.ts';
import { WindowLifecycleController, type WindowClosePorts } from './window-close.ts';
import { tearDownWindow } from './window-teardown.ts';

afterEach(() => void vi.restoreAllMocks());

/**
 * The defaults describe a close that goes through: nothing is busy and nothing has to be given up.
 * The other questions answer no, so a case in which one of them comes up ends in "cancelled"
 * unless it overrides the answer. Overrides replace a port together with its logging, which is why
 * cases with their own flushSession show no "flush".
 */
function closing(ports: Partial<WindowClosePorts> = {}, timeoutMs = 20) {
  const log: string[] = [];
  const says =
    (text: string) =>
    (...values: unknown[]): void =>
      void log.push([text, ...values].join(' '));
  const close = new WindowLifecycleController(
    {
      closeGuards: new CloseGuards(),
      // Only the code is logged, so the wording of a failure message can change without breaking a
      // case.
      report: ({ code }) => void log.push(code),
      confirmBusy: async () => true,
      unsavedToGiveUp: () => [],
      // The controller calls this on every close that goes on, also with an empty list; logging
      // that would add an entry to cases without unsaved text.
      giveUp(documents) {
        if (documents.length > 0) log.push(`given up ${documents.length}`);
      },
      confirmUnsaved: async (count) => {
        log.push(`unsaved ${count}?`);
        return false;
      },
      flushSession: async () => {
        log.push('flush');
        return [];
      },
      confirmNotKept: async (names) => {
        log.push(`not kept ${names.join()}?`);
        return false;
      },
      confirmNotStored: async (error) => {
        log.push(`${String(error)}?`);
        return false;
      },
      makeWindowInert: says('inert'),
      tearDown: async () => says('tear down')(),
      closeDeferred: says('deferred'),
      closeConfirmed: says('confirmed'),
      closeCancelled: says('cancelled'),
      ...ports,
    },
    timeoutMs,
    timeoutMs,
  );
  return { close, log };
}

const unsavedToGiveUp = () => [{ tabId: 'tab:1', title: 'a.txt' }];
/**
 * Two flushes belong to a full close: one while the window can still stay, and one after it is
 * inert, for changes made in between.
 */
const whole = ['flush', 'deferred', 'inert', 'flush', 'tear down', 'confirmed'];

// Each row holds a name, the ports that differ from the defaults and the full expected log. An
// override of flushSession serves both flushes: with "big.txt" the first leads to the question,
// and once that is accepted the second, which may no longer ask, ends as session_not_stored.
test.each<[string, Partial<WindowClosePorts>, string[]]>([
  ['unsaved files that the session keeps need no question', {}, whole],
  ['text that would not come back is asked about', { unsavedToGiveUp }, ['unsaved 1?', 'cancelled']],
  [
    'text that is given up stays until nothing keeps the window any more',
    { unsavedToGiveUp, confirmUnsaved: async () => true },
    ['flush', 'deferred', 'inert', 'given up 1', 'flush', 'tear down', 'confirmed'],
  ],
  ['running work can keep the window', { confirmBusy: async () => false }, ['cancelled']],
  [
    'unsaved text that the session could not keep is never dropped unasked',
    { flushSession: async () => ['big.txt'] },
    ['not kept big.txt?', 'cancelled'],
  ],
  [
    'text that the person gives up is named in the log',
    { flushSession: async () => ['big.txt'], confirmNotKept: async () => true },
    ['deferred', 'inert', 'session_not_stored', 'tear down', 'confirmed'],
  ],
  [
    'a session that can not be stored is a question',
    { flushSession: () => Promise.reject(new Error('disk full')) },
    ['Error: disk full?', 'cancelled'],
  ],
  [
    'a window can be closed although its session can not be stored',
    { flushSession: () => Promise.reject(new Error('disk full')), confirmNotStored: async () => true },
    ['deferred', 'inert', 'session_not_stored', 'tear down', 'confirmed'],
  ],
  [
    'a write that hangs is a question too',
    { flushSession: () => new Promise(() => {}) },
    ['session_flush_timeout', 'OperationTimeoutError: renderer.close.flush took longer than 20 ms?', 'cancelled'],
  ],
  [
    'a window that is already taken apart always closes',
    { tearDown: () => Promise.reject(new Error('stuck')) },
    ['flush', 'deferred', 'inert', 'flush', 'renderer_cleanup_failed', 'confirmed'],
  ],
])('%s', async (_name, ports, expected) => {
  const { close, log } = closing(ports);
  await close.requestClose();
  expect(log).toEqual(expected);
});

test('a guard that never answers delays the close by the limit only', async () => {
  const closeGuards = new CloseGuards();
  closeGuards.register({ name: 'plugins', busyReason: () => null, prepare: () => new Promise(() => {}) });
  const { close, log } = closing({ closeGuards });
  // The second request comes while the first is in flight and returns at once, so the log shows
  // one close and not two.
  await Promise.all([close.requestClose(), close.requestClose()]);
  expect(log).toEqual(['flush', 'deferred', 'close_preparation_timeout', 'inert', 'flush', 'tear down', 'confirmed']);
});

test('stages that hang or fail do not hold up the later ones', async () => {
  const lifecycle = new AppLifecycle('renderer:test');
  lifecycle.start();
  // An operation that never settles makes the stop run into its limit, which is the one way to the
  // admission cleanup.
  void lifecycle.run(() => new Promise(() => {}));
  await Promise.resolve();
  const log: string[] = [];
  await tearDownWindow(
    {
      lifecycle,
      report: ({ code }) => void log.push(code),
      disposeAdmissionResources: async () => void log.push('admission'),
      stopPlugins: () => new Promise(() => {}),
      clearPluginHost: () => {
        throw new Error('slot');
      },
      disposeCode: () => Promise.reject(new Error('code')),
      closeQuickPick: () => void log.push('quick pick'),
      // An aggregate is reported cause by cause, so these two errors account for the last two
      // entries of the expected log.
      finalize: () => Promise.reject(new AggregateError([new Error('a'), new Error('b')], 'two')),
    },
    15,
  );
  expect(log).toEqual([
    'renderer_operations_timeout',
    'admission',
    'plugin_shutdown_timeout',
    'renderer_cleanup_failed',
    'language_server_shutdown_failed',
    'quick pick',
    'renderer_cleanup_failed',
    'renderer_cleanup_failed',
  ]);
  // The lifecycle stays closed to new work even though its stop ran out of time.
  await expect(lifecycle.run(() => 1)).rejects.toThrow(AppLifecycleClosedError);
});

test('a cold start prepares the plugins once and reports a failed project configuration once', async () => {
  const start = async (adopt: () => Promise<void>, restoreCalls: number): Promise<string[]> => {
    const log: string[] = [];
    await runColdStart({
      plugins: {
        prepare: async () => void log.push('prepare'),
        start: async () => void log.push('start'),
      },
      adoptProjectConfiguration: adopt,
      // Stands for a restore that asks for the plugins as often as the case says: twice, not at
      // all or once.
      restoreSession: async (prepare) => {
        for (let call = 0; call < restoreCalls; call++) await prepare();
        log.push('restored');
      },
      sessionRestoreFailed: (error) => void log.push(`failed: ${(error as Error).message}`),
      pluginStartFailed: () => void log.push('plugins failed'),
      // Comes after the full start has settled, for which runColdStart does not wait, so an entry
      // here would not be tied to its return.
      pluginsPrepared: () => {},
      sessionFinished: () => void log.push('finished'),
    });
    return log;
  };
  expect(await start(async () => {}, 2)).toEqual(['prepare', 'start', 'restored', 'finished']);
  // A restore that never asks for the plugins still gets them started, but only after it is
  // through.
  expect(await start(async () => {}, 0)).toEqual(['restored', 'prepare', 'start', 'finished']);
  // The failed adoption is told inside the preparation and then passes through the restore, so
  // "restored" is missing, no plugin starts, and the same error is not told again.
  expect(await start(() => Promise.reject(new Error('broken')), 1)).toEqual(['failed: broken', 'finished']);
});
