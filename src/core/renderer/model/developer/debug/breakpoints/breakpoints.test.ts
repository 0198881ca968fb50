/*
 * Checks the breakpoint store first alone and then behind a whole test debugger with a mocked
 * host. The tests on the store alone compare its entries with the paths it announced, so they
 * cover both the result and the number and spelling of the notices. The tests on the debugger
 * drive edits, starts, stops and verdicts, and read from the calls to debugSetBreakpoints which
 * list the host was given. Those calls run asynchronously, so a test lets them settle before it
 * clears or counts them.
 */
import { expect, test } from 'vitest';
import { MAX_BREAKPOINT_TEXT_CHARS, MAX_PERSISTED_BREAKPOINTS_PER_FILE } from '#contracts/shared/debug/limits.ts';
import { MAIN, openTestDebugger, settled } from '../testing.ts';
import { BreakpointStore } from './breakpoint-store.ts';

/**
 * Lower-casing makes two spellings of a path one key. The listener is added before any change, so
 * told holds every notice in order.
 */
function openStore() {
  const store = new BreakpointStore((path) => path.toLowerCase());
  const told: string[] = [];
  store.onChange((path) => told.push(path));
  return { store, told };
}

// The first spelling stays: the toggles of /a are announced as /A too, even the last one, because
// the store reads the known spelling before it drops the entry.
test('a file is one whatever its spelling, and goes with its last breakpoint', () => {
  const { store, told } = openStore();
  expect([store.toggle('/A', 7), store.toggle('/a', 2)]).toEqual([true, true]);
  expect(store.requestFor('/a')).toEqual([{ line: 2 }, { line: 7 }]);
  expect([store.toggle('/a', 7), store.toggle('/a', 2)]).toEqual([false, false]);
  expect(told).toEqual(['/A', '/A', '/A', '/A']);
  expect(store.persist()).toBeUndefined();
});

test('a patch is taken whole or not at all, and only new texts take the verdict away', () => {
  const { store } = openStore();
  store.toggle('/a', 1);
  store.update('/a', 1, { condition: 'x > 1' });
  store.applyVerification([{ filePath: '/a', line: 1, verified: true }]);
  // The condition alone would be fine, but one text over the limit refuses the patch, so x > 1 and
  // its verdict are still there below.
  expect(store.update('/a', 1, { condition: 'y', logMessage: 'x'.repeat(MAX_BREAKPOINT_TEXT_CHARS + 1) })).toBe(false);
  store.setEnabled('/a', 1, false);
  expect(store.for('/a')).toEqual([{ line: 1, enabled: false, condition: 'x > 1', verified: true }]);
  expect(store.requestFor('/a')).toEqual([]);
  expect(store.persist()?.files[0]?.breakpoints).toEqual([{ line: 1, enabled: false, condition: 'x > 1' }]);
  // An empty text still counts as a new text, so it takes away the verdict as well as the
  // condition.
  store.update('/a', 1, { condition: '' });
  expect(store.for('/a')).toEqual([{ line: 1, enabled: false }]);
});

test('what is stored can always be restored: the highest lines are left out', () => {
  const { store } = openStore();
  // Added from the highest line down, so the result depends on the store's sorting and not on the
  // order of adding. The cut keeps the start of the list, which drops the five highest lines.
  for (let line = MAX_PERSISTED_BREAKPOINTS_PER_FILE + 5; line > 0; line--) store.toggle('/a', line);
  const other = openStore();
  other.store.toggle('/old', 1);
  expect(other.store.restore(store.persist())).toBe(true);
  expect(other.store.for('/a').at(-1)?.line).toBe(MAX_PERSISTED_BREAKPOINTS_PER_FILE);
  // The first /old is the toggle. The restore then announces the file it removed and the one it
  // brought, so listeners hear of both.
  expect(other.told).toEqual(['/old', '/old', '/a']);
});

const holding = (entry: object, filePath = '/b') => ({
  version: 1,
  files: [{ filePath, breakpoints: [{ line: 1, enabled: true, ...entry }] }],
});

test.each([
  ['another version', { version: 2, files: [] }],
  ['a further member', { version: 1, files: [], more: 1 }],
  ['a verdict', holding({ verified: true })],
  ['line 0', holding({ line: 0 })],
  ['half a line', holding({ line: 1.5 })],
  ['an endless path', holding({}, 'x'.repeat(4097))],
])('a document with %s changes nothing', (_name, document) => {
  const { store } = openStore();
  store.toggle('/a', 1);
  expect(store.restore(document)).toBe(false);
  expect(store.files()).toEqual(['/a']);
});

test('two adapters that disagree come to rest, and the one that verifies counts while it lives', async () => {
  const { controller, store, host, emit, start, world } = openTestDebugger();
  world.multiSession = true;
  store.toggle(MAIN, 3);
  await start('yes');
  await start('no');
  host.debugSetBreakpoints.mockClear().mockImplementation(async (filePath, list) => {
    await Promise.resolve();
    // Ends the exchange if lists and verdicts should keep causing each other, so that a regression
    // fails on the call count below instead of running on.
    if (host.debugSetBreakpoints.mock.calls.length > 10) return;
    for (const sessionId of ['yes', 'no']) {
      const breakpoints = list.map(({ line }) => ({
        filePath,
        line,
        enabled: true as const,
        verified: sessionId === 'yes',
      }));
      emit({ kind: 'breakpoints', sessionId, breakpoints });
    }
  });
  store.toggle(MAIN, 5);
  await settled();
  // The verdicts change the store and so trigger another send, but a verdict is no part of the
  // request: the list is the same text as before and is held back.
  expect(host.debugSetBreakpoints).toHaveBeenCalledOnce();
  expect(store.at(MAIN, 5)?.verified).toBe(true);
  // With yes gone only the refusal of no is left, so the verdict turns false. Once no session has
  // a say it is undefined, not false.
  await controller.stopSession('yes');
  expect(store.at(MAIN, 5)?.verified).toBe(false);
  await controller.stopSession('no');
  expect(store.at(MAIN, 5)?.verified).toBeUndefined();
});

test('breakpoints go along with an edit, and the host hears of it with the first start after the save', async () => {
  const { controller, store, host, start } = openTestDebugger();
  const stop = () => controller.stopSession();
  store.toggle(MAIN, 3);
  store.toggle(MAIN, 5);
  store.toggle(MAIN, 8);
  await settled();
  host.debugSetBreakpoints.mockClear();
  store.move(MAIN, (line) => (line === 3 ? undefined : line + 1));
  await settled();
  expect([store.for(MAIN).map(({ line }) => line), host.debugSetBreakpoints.mock.calls]).toEqual([[6, 9], []]);
  await start();
  // The saved text is what runs, so the start sends 5 and 8 although the window shows 6 and 9.
  expect(host.debugSetBreakpoints).toHaveBeenLastCalledWith(MAIN, [{ line: 5 }, { line: 8 }]);
  // Adapters speak of the saved lines too: a verdict on 5 reaches the breakpoint now shown on 6.
  store.applyVerification([{ filePath: MAIN, line: 5, verified: true }]);
  expect(store.at(MAIN, 6)?.verified).toBe(true);
  store.saved(MAIN);
  await stop();
  await start();
  expect(host.debugSetBreakpoints).toHaveBeenLastCalledWith(MAIN, [{ line: 6 }, { line: 9 }]);

  store.move(MAIN, (line) => line + 10);
  store.toggle(MAIN, 9);
  store.discarded(MAIN);
  expect(store.for(MAIN).map(({ line, savedLine }) => [line, savedLine])).toEqual([
    [6, undefined],
    [9, undefined],
  ]);
});

test('breakpoints follow their file to another path, unsaved lines included, and replace what was there', () => {
  const { store, told } = openStore();
  store.toggle('/a', 3);
  store.toggle('/b', 9);
  store.move('/a', () => 4);
  told.length = 0;
  store.retarget('/a', '/b');
  expect(store.all()).toEqual([{ filePath: '/b', breakpoints: [{ line: 4, savedLine: 3, enabled: true }] }]);
  // Both spellings share a key. The old entry is emptied first, as otherwise the store would keep
  // the spelling /b.
  store.retarget('/b', '/B');
  expect([store.files(), told]).toEqual([['/B'], ['/a', '/b', '/b', '/B']]);
});

test.each(['stop', 'end'])(
  'the line of a run to the cursor outlives verdicts, and goes with the next %s',
  async (how) => {
    const { controller, store, host, emit, start, stop, run } = openTestDebugger();
    store.toggle(MAIN, 3);
    await start();
    await stop();
    await controller.features.runToCursor(MAIN, 8);
    emit({
      kind: 'breakpoints',
      sessionId: 'a',
      breakpoints: [{ filePath: MAIN, line: 3, enabled: true, verified: true }],
    });
    run();
    expect(host.debugSetBreakpoints).toHaveBeenLastCalledWith(MAIN, [{ line: 3 }, { line: 8 }]);
    expect(host.debugContinue).toHaveBeenCalledWith('a', 0);
    await (how === 'stop' ? stop() : controller.stopSession());
    expect(host.debugSetBreakpoints).toHaveBeenLastCalledWith(MAIN, [{ line: 3 }]);
  },
);
