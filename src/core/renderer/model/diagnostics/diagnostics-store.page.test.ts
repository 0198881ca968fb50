/*
 * Checks how the diagnostics store merges, orders, counts and clears findings, and how a plugin
 * reads them. Updates and snapshots are step generators: a test either drains one with
 * `finishSteps`, or takes a single step, changes the store and then drains the rest, which makes
 * interleavings repeatable without timers.
 */
import { expect, test } from 'vitest';
import { PLUGIN_WORKER_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { DiagnosticsStore } from './diagnostics-store.ts';
import { readProblemSnapshot } from './problem-snapshot.ts';

/**
 * Without a severity the field is left out altogether, and the store counts such a finding as an
 * error.
 */
function finding(message: string, line = 0, severity?: number): LspDiagnostic {
  return {
    range: { start: { line, character: 0 }, end: { line, character: 1 } },
    message,
    ...(severity && { severity }),
  };
}

/**
 * Paths compare in lower case, so `/b` and `/B` are one file. `applying` returns a generator that
 * has done nothing until it is stepped, while `apply` runs it to its end.
 */
function open() {
  const store = new DiagnosticsStore((path) => path.toLowerCase());
  const applying = (filePath: string, serverId: string, ...diagnostics: LspDiagnostic[]) =>
    store.applySteps({ filePath, serverId, diagnostics });
  const apply = (...values: Parameters<typeof applying>): void => finishSteps(applying(...values));
  const shown = (): string[] =>
    finishSteps(store.snapshotSteps())!.files.map(
      ({ filePath, diagnostics }) => `${filePath}: ${diagnostics.map(({ message }) => message)}`,
    );
  return { store, applying, apply, shown };
}

test('each provider replaces its own slot, and totals and snapshot follow', () => {
  const { store, apply, shown } = open();
  apply('/b', 'ts', finding('old'), finding('older'));
  apply('/B', 'lint', finding('style', 1, 2));
  apply('/a', 'ts', finding('hint', 0, 4));
  // Replaces both old `ts` findings but leaves the `lint` one. Sorted by line, `early` (0),
  // `style` (1) and `late` (2) come out interleaved across providers.
  apply('/b', 'ts', finding('late', 2), finding('early', 0, 3));
  expect(shown()).toEqual(['/a: hint', '/b: early,style,late']);
  expect(store.counts()).toEqual({ errors: 1, warnings: 1, infos: 1, hints: 1 });
  expect(finishSteps(store.snapshotSteps())).toBe(finishSteps(store.snapshotSteps()));
  apply('/a', 'ts');
  for (const serverId of ['one', 'two']) {
    // With a capability given, the slot follows it and not the server id, so `two` replaces `one`.
    finishSteps(store.applySteps({ filePath: '/c', serverId, capability: 'lint', diagnostics: [finding(serverId)] }));
  }
  expect(shown()).toEqual(['/b: early,style,late', '/c: two']);
});

test('a hint that only fades its text goes to the editors, and is neither listed nor counted', () => {
  const { store, apply, shown } = open();
  const unused = { ...finding('unused', 0, 4), tags: [1] };
  apply('/a', 'py', unused, { ...finding('outdated', 1, 4), tags: [2] });
  apply('/b', 'py', { ...finding('unused import', 0, 2), tags: [1] }, unused);
  expect(shown()).toEqual(['/b: unused import']);
  expect(store.counts()).toEqual({ errors: 0, warnings: 1, infos: 0, hints: 0 });
  // The editors' records still hold both hints that the snapshot leaves out.
  expect(store.recordsFor('/a')[0]?.diagnostics).toHaveLength(2);
});

// Each row interrupts a half-counted publication and names what must be left. When `/A` is cleared
// the file has no entry yet, so dropping the pending token is what voids the publication.
test.each<[string, (opened: ReturnType<typeof open>) => void, string[]]>([
  ['a newer one', ({ apply }) => apply('/a', 'ts', finding('newer')), ['/a: newer']],
  ['a clear of its file', ({ store }) => store.clearFile('/A'), []],
  ['a clear of everything', ({ store }) => finishSteps(store.clearAllSteps()), []],
])('a publication that is being counted gives way to %s', (_, interrupt, expected) => {
  const opened = open();
  const steps = opened.applying('/a', 'ts', finding('first'), finding('second'));
  // One step counts `first` and pauses before the slot is written; the resumed generator finds its
  // token gone or replaced and returns.
  steps.next();
  interrupt(opened);
  finishSteps(steps);
  expect(opened.shown()).toEqual(expected);
});

test('a task source is replaced in all files at once, and a clear up to a revision keeps what came since', () => {
  const { store, apply, shown } = open();
  store.replaceSource(
    'build',
    ['/a', '/b'].map((filePath) => ({ filePath, diagnostics: [finding('built')] })),
  );
  const told: string[] = [];
  store.onChange((path) => told.push(path));
  // `/b` is missing from the new list, so its slot is emptied and its listeners are told too. `/a`
  // is emptied and refilled but told once.
  store.replaceSource('build', [{ filePath: '/a', diagnostics: [finding('rebuilt')] }]);
  expect([shown(), told]).toEqual([['/a: rebuilt'], ['/a', '/b']]);
  apply('/a', 'ts', finding('before'));
  // Taken between the two publications: `before` is stamped with this revision and goes, `after`
  // has a higher one and stays. The older `build` slot goes as well.
  const { version } = store;
  apply('/a', 'lint', finding('after'));
  finishSteps(store.clearFileBeforeSteps('/a', version));
  store.replaceSource('build', []);
  expect([shown(), store.counts().errors]).toEqual([['/a: after'], 1]);
});

test('a clear of everything voids a snapshot on its way, and a listener that throws stops no other', () => {
  const { store, apply } = open();
  apply('/a', 'ts', finding('one'));
  const told: string[] = [];
  // Registered first, so it throws before the recording listener gets its turn.
  store.onChange(() => {
    throw new Error('a broken listener');
  });
  store.onChange((path) => told.push(path));
  store.onPublication(() => told.push('projected'));
  store.onScopeChange(() => told.push('scope'));
  const snapshot = store.snapshotSteps();
  snapshot.next();
  // `false` silences the publication listeners, hence no `projected`. The scope listener is told
  // in the first step, ahead of the files.
  finishSteps(store.clearAllSteps(false));
  expect([finishSteps(snapshot), told]).toEqual([undefined, ['scope', '/a']]);
});

test('a plugin gets a copy of the newest findings, or a refusal', async () => {
  const { store, apply } = open();
  apply('/a', 'ts', ...Array.from({ length: 300 }, () => finding('old')));
  // Not awaited yet, so the findings change while the read is under way; the result must hold the
  // new one alone.
  const reading = readProblemSnapshot(store);
  const fresh = finding('fresh');
  apply('/a', 'ts', fresh);
  expect(await reading).toEqual([{ filePath: '/a', diagnostics: [fresh] }]);
  // `toEqual` would accept the store's own object, so the copy needs a check of identity.
  expect((await readProblemSnapshot(store, '/a'))[0]).not.toBe(fresh);
  await expect(readProblemSnapshot(store, '/a', { signal: AbortSignal.abort(new Error('gone')) })).rejects.toThrow(
    'gone',
  );
  apply('/b', 'ts', { ...fresh, data: Infinity });
  await expect(readProblemSnapshot(store, '/b')).rejects.toThrow('problem_snapshot_exceeds_wire_limits');
  // One element over the limit. The read covers all files, and `/b` still holds its `Infinity`,
  // yet the refusal expected is the one for size.
  const diagnostics = Array.from({ length: PLUGIN_WORKER_LIMITS.arrayLength + 1 }, () => fresh);
  store.replaceSource('flood', [{ filePath: '/c', diagnostics }]);
  await expect(readProblemSnapshot(store)).rejects.toThrow('problem_snapshot_too_large');
});
