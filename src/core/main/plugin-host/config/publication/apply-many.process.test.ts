/*
 * Runs the coordinator, the journal and recovery on real files in a temporary folder, with a built
 * native publisher. The start() helper writes the target files, builds a host and returns
 * shortcuts for planning and for reading the folder. A crash is played by leaving one host stuck
 * or broken and starting a second one on the same user data and files. The tests then compare the
 * target texts, the names left in the folder and what the journal and the recovery list say.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import type { ConfigApplyManyPorts } from './contract.ts';
import { builtConfigFilePublisher } from './native/testing.ts';
import { OwnedFilesLedger } from './staging/ledger.ts';
import { CONFIG_CONTEXT, configTestHost, type ConfigTestHostOptions, manifestOf, requestFor } from './testing.ts';

const { publisherIn } = builtConfigFilePublisher();

/**
 * Options are spread last, so a test can replace any default. Passing the userData and files of an
 * earlier host, with no texts, starts a second host on what the first one left on disk.
 */
function start(texts: Readonly<Record<string, string | Buffer>>, options: Partial<ConfigTestHostOptions> = {}) {
  const userData = options.userData ?? temporaryFolder();
  const files = options.files ?? path.join(userData, 'files');
  mkdirSync(files, { recursive: true });
  for (const [name, text] of Object.entries(texts)) writeFileSync(path.join(files, name), text);
  const host = configTestHost({ userData, files, publisher: publisherIn(userData), ...options });
  const read = (name: string) =>
    existsSync(path.join(files, name)) ? readFileSync(path.join(files, name), 'utf8') : null;
  // The manifest declares a, b and c whichever ids are requested. The default key is the same for
  // all calls, so a second plan in one test repeats the first unless it names another key.
  const plan = (ids: readonly string[], key = 'key', text?: string) =>
    host.coordinator.plan(
      CONFIG_CONTEXT,
      manifestOf('a', 'b', 'c'),
      ids.map((id) => requestFor(id, text)),
      key,
    );
  // Throws with the whole answer when no plan came back, so that a refusal shows its code instead
  // of failing later on a missing plan id.
  const planned = async (...args: Parameters<typeof plan>) => {
    const answer = await plan(...args);
    if (!answer.ok || answer.outcome !== 'planned') throw new Error(JSON.stringify(answer));
    return answer;
  };
  return { ...host, userData, files, read, plan, planned, names: () => readdirSync(files).toSorted() };
}

/**
 * Gives the state of each target in request order. A refusal has no targets and is returned whole,
 * so a failed comparison shows why.
 */
const statesOf = (result: object): unknown =>
  'targets' in result ? (result.targets as { state: string }[]).map(({ state }) => state) : result;

test('a confirmed change reaches all its targets at once, keeps their modes, and leaves nothing beside them', async () => {
  const { files, coordinator, planned, plan, names, read, userData } = start({ a: '\ufeffold\r\n', b: 'b\n' });
  // A mode unlike that of a newly created target, so that the check below can tell a kept mode
  // from a default one.
  chmodSync(path.join(files, 'a'), 0o640);
  const { planId, previews } = await planned(['a', 'b', 'c'], 'key', 'hidden');
  expect(previews.map(({ label, change, secret }) => [label, change, secret])).toEqual([
    ['The a file', 'add', true],
    ['The b file', 'add', true],
    ['The c file', 'add', true],
  ]);
  // Planning has staged the new text by now, but the target itself still has its old one.
  expect(read('a')).toBe('\ufeffold\r\n');
  const result = await coordinator.apply(planId, 'confirm');
  expect(statesOf(result)).toEqual(['applied', 'applied', 'applied']);
  // The new line is appended and the rest kept byte for byte: a keeps its byte order mark and its
  // CRLF, and c, which did not exist, holds the new line alone.
  expect([read('a'), read('b'), read('c')]).toEqual(['\ufeffold\r\nhidden\n', 'b\nhidden\n', 'hidden\n']);
  expect(names()).toEqual(['a', 'b', 'c']);
  // The existing file keeps 0o640, while the new one is readable and writable by its owner only.
  expect(['a', 'c'].map((name) => statSync(path.join(files, name)).mode & 0o777)).toEqual([0o640, 0o600]);
  expect(readdirSync(path.join(userData, 'plugin-config-recovery'))).toEqual([]);
  // The same key gives the same answer and touches nothing.
  expect(await plan(['a', 'b', 'c'], 'key', 'hidden')).toEqual({ ok: true, outcome: 'complete', result });
  // The same key with fewer targets is another request, so it is refused instead of answered from
  // the journal.
  expect(await plan(['a', 'b'], 'key', 'hidden')).toMatchObject({ code: 'config_mutation_key_conflict' });
  // The first apply() took the plan out, so its id no longer leads anywhere.
  expect(await coordinator.apply(planId, 'confirm')).toMatchObject({ code: 'config_target_unavailable' });
});

test('a plan that was declined, or overtaken by an edit, writes nothing and leaves no staged file', async () => {
  const { coordinator, planned, names, read, files } = start({ a: 'a\n', b: 'b\n' });
  // Both calls use the same key at the same time and must share one plan; otherwise the targets
  // would be staged twice.
  const [first, second] = await Promise.all([planned(['a', 'b']), planned(['a', 'b'])]);
  expect(first.planId).toBe(second.planId);
  // Two targets and one staged file beside each make four names.
  expect(names()).toHaveLength(4);
  expect(await coordinator.apply(first.planId, 'dismiss')).toEqual({ outcome: 'dismissed', targets: [] });
  expect(names()).toEqual(['a', 'b']);
  // The dismissed plan gave its key back, so the same key can be planned afresh.
  const { planId } = await planned(['a', 'b']);
  writeFileSync(path.join(files, 'b'), 'edited\n');
  // Only b was edited, yet a is not written either, because the checks on all stages come before
  // the first publication.
  expect(await coordinator.apply(planId, 'confirm')).toMatchObject({ code: 'config_target_stale' });
  expect([read('a'), read('b'), names()]).toEqual(['a\n', 'edited\n', ['a', 'b']]);
});

test('a file that is not UTF-8 is left alone', async () => {
  // In UTF-8 the byte 0xe4 must be followed by two continuation bytes, and 0x0a is not one, so the
  // text can't be decoded.
  const { plan, files, names } = start({ a: Buffer.from([0x70, 0xe4, 0x0a]) });
  expect(await plan(['a'])).toMatchObject({ ok: false, code: 'config_target_unavailable' });
  expect([...readFileSync(path.join(files, 'a'))]).toEqual([0x70, 0xe4, 0x0a]);
  expect(names()).toEqual(['a']);
});

/**
 * Answers for one target in place of the real publisher and lets the others through. It takes the
 * real ports as a second step, since they exist only once the host is being built.
 */
const failingOn =
  (id: string, answer: Awaited<ReturnType<ConfigApplyManyPorts['publish']>>) =>
  ({ publish }: ConfigApplyManyPorts): Partial<ConfigApplyManyPorts> => ({
    publish: (stage, ...rest) => (stage.request.localId === id ? Promise.resolve(answer) : publish(stage, ...rest)),
  });

test('when the second target fails, the first is taken back and the third is never tried', async () => {
  const changes = failingOn('b', { ok: false, certainty: 'not-applied', code: 'io' });
  const { coordinator, planned, names, read, recovery } = start({ a: 'a\n', b: 'b\n', c: 'c\n' }, { changes });
  const { planId } = await planned(['a', 'b', 'c']);
  const result = await coordinator.apply(planId, 'confirm');
  expect(result).toMatchObject({ outcome: 'partial', targets: [{}, { errorCode: 'io' }, {}] });
  // The commit goes in order: a was published and then undone, b failed for certain, and c had not
  // had its turn.
  expect(statesOf(result)).toEqual(['rolled-back', 'failed', 'not-attempted']);
  expect([read('a'), names(), recovery.list()]).toEqual(['a\n', ['a', 'b', 'c'], []]);
});

test('an outcome that nobody knows blocks the target until the person settles it', async () => {
  // Unlike "not-applied", this answer leaves open whether b was written, so it can be neither
  // reported as failed nor simply undone.
  const changes = failingOn('b', { ok: false, certainty: 'unknown', code: 'recovery_required' });
  const { coordinator, planned, names, recovery } = start({ a: 'a\n', b: 'b\n' }, { changes });
  const { planId } = await planned(['a', 'b']);
  expect(statesOf(await coordinator.apply(planId, 'confirm'))).toEqual(['rolled-back', 'recovery-required']);
  const isBlocked = () => ['a', 'b'].map((id) => recovery.isBlocked('installation', id));
  // The entry lists both targets of the change, but only b is blocked, since a was taken back with
  // certainty.
  expect([isBlocked(), recovery.list()]).toMatchObject([[false, true], [{ targetIds: ['a', 'b'], live: true }]]);
  expect(await recovery.act('installation', 'key', 'resolve')).toBe('settled');
  expect([isBlocked(), names()]).toEqual([
    [false, false],
    ['a', 'b'],
  ]);
});

/** The process "dies" at the second publication. */
async function crashBetween(change: (files: string) => void = () => {}) {
  const dying = start(
    { a: 'a\n', b: 'b\n' },
    {
      alive: ['dead'],
      changes: ({ publish }) => ({
        // This promise never settles, so apply() stays stuck with a published and b still staged,
        // as after a sudden end.
        publish: (stage, ...rest) =>
          stage.request.localId === 'b' ? new Promise<never>(() => {}) : publish(stage, ...rest),
      }),
    },
  );
  const { planId } = await dying.planned(['a', 'b']);
  void dying.coordinator.apply(planId, 'confirm');
  // Waits until the journal has the receipt for a. Going on sooner could start the next host
  // before there is a half-done change to find.
  await expect.poll(() => dying.journal.all()[0]?.effectReceipts).toHaveLength(1);
  change(dying.files);
  // No texts are passed, because writing them again would cover up what the first host left
  // behind.
  return start({}, { userData: dying.userData, files: dying.files });
}

// Only "retry" puts the old text of a back. The other two leave the new text in place and differ
// in the answer they give.
test.each([
  ['retry', 'settled', 'a\n'],
  ['resolve', 'settled', 'a\nnew\n'],
  ['discard', 'discarded', 'a\nnew\n'],
] as const)('a crash between two targets waits for the person, who says "%s"', async (action, answer, text) => {
  const { recovery, read, names, journal, userData, plan } = await crashBetween();
  // The start only finds and counts the change. It undoes nothing by itself, so a still has its
  // new text and is blocked.
  expect(await recovery.recoverAtStart()).toEqual({ blockedAll: false, unresolved: 1 });
  expect([read('a'), read('b'), recovery.isBlocked('installation', 'a')]).toEqual(['a\nnew\n', 'b\n', true]);
  expect(await recovery.act('installation', 'key', action)).toBe(answer);
  expect([read('a'), read('b'), names(), recovery.list()]).toEqual([text, 'b\n', ['a', 'b'], []]);
  expect(readdirSync(path.join(userData, 'plugin-config-recovery'))).toEqual([]);
  expect(journal.get('installation', 'key')).toMatchObject({ found: true, result: { outcome: 'partial' } });
  // "Complete" means that the key is finished, not that the change succeeded: the stored result is
  // the partial one.
  expect(await plan(['a', 'b'])).toMatchObject({ ok: true, outcome: 'complete' });
});

test('what somebody has written since the crash is never undone', async () => {
  const { recovery, read } = await crashBetween((files) => writeFileSync(path.join(files, 'a'), 'newer\n'));
  await recovery.recoverAtStart();
  // The text of a is neither the old nor the new one, so a retry would destroy somebody's work. It
  // refuses, and the entry stays until it is discarded.
  expect(await recovery.act('installation', 'key', 'retry')).toBe('still-required');
  expect(await recovery.act('installation', 'key', 'discard')).toBe('discarded');
  expect(read('a')).toBe('newer\n');
});

// The last column counts the names left in the folder. Two are the targets alone; three are the
// targets and one dot file whose text is not recognised.
test.each([
  ['gone, its text is still known', rmSync, 'a\n', 2],
  ['what a tool wrote at the last moment, it gets that', (file: string) => writeFileSync(file, 'x'), 'x', 3],
])('a retry undoes a change: when the file beside the target is %s', async (_, change, text, left) => {
  const { recovery, read, names } = await crashBetween((files) => {
    // Staged files and those left by a publication start with a dot, so this changes them and
    // spares the targets.
    for (const name of readdirSync(files)) if (name.startsWith('.')) change(path.join(files, name));
  });
  expect(await recovery.act('installation', 'key', 'retry')).toBe('settled');
  // A file beside a target that is neither of the two known ones is never deleted.
  expect([read('a'), names()]).toMatchObject([text, { length: left }]);
});

test('a change that was complete when its process died is settled at the next start', async () => {
  const { coordinator, planned, journal, userData, files } = start({ a: 'a\n' }, { alive: ['dead'] });
  const { planId } = await planned(['a']);
  // Fails only the last step: the target has been published by then, but the journal never hears
  // that the change is over.
  journal.settle = () => {
    throw new Error('The process died');
  };
  await coordinator.apply(planId, 'confirm');
  const next = start({}, { userData, files });
  // Nothing is left for the person to decide, as all the targets were reached; the next host
  // records the change as applied.
  expect(await next.recovery.recoverAtStart()).toEqual({ blockedAll: false, unresolved: 0 });
  expect([next.read('a'), next.names()]).toEqual(['a\nnew\n', ['a']]);
  expect(next.journal.get('installation', 'key')).toMatchObject({ found: true, result: { outcome: 'applied' } });
});

test('a crash during the question leaves no staged file after the next start', async () => {
  const { planned, userData, files, names } = start({ a: 'a\n' }, { alive: ['dead'] });
  await planned(['a'], 'key', 'hidden');
  expect(names()).toHaveLength(2);
  // Building the host is enough to clear the staged file; recoverAtStart() is not called here.
  start({}, { userData, files });
  expect(names()).toEqual(['a']);
});

test('in a directory of its own a target writes and removes only what it has written itself', async () => {
  const userData = temporaryFolder();
  const directory = path.join(userData, 'files');
  // The host gets this same object at each call, so assigning another list to files changes what
  // the next plan will publish.
  const publication = {
    prefixes: ['mine/'],
    files: [
      { path: 'mine/one.md', text: '1' },
      { path: 'mine/two.md', text: '2' },
    ],
  };
  const ledger = new OwnedFilesLedger(userData);
  const options = {
    userData,
    owned: { sources: { ownedDirectoryPublication: () => publication }, ledger },
    location: { handle: directory, ownedDirectory: true },
  } as const;
  const { coordinator, planned, plan } = start({}, options);
  // Each call needs a new key, since a finished one would only repeat its stored result.
  const apply = async (key: string) => statesOf(await coordinator.apply((await planned(['a'], key)).planId, 'confirm'));
  const write = (name: string, text: string) => writeFileSync(path.join(directory, 'mine', name), text);
  const written = () =>
    Object.fromEntries(
      readdirSync(path.join(directory, 'mine')).map((name) => [
        name,
        readFileSync(path.join(directory, 'mine', name), 'utf8'),
      ]),
    );
  expect(await apply('1')).toEqual(['applied']);
  expect(written()).toEqual({ 'one.md': '1', 'two.md': '2' });
  write('other.md', 'a stranger');
  write('two.md', 'changed by hand');
  publication.files = [{ path: 'mine/other.md', text: '3' }];
  // The stranger's file is in the way.
  expect(await plan(['a'], '2')).toMatchObject({ code: 'config_target_unavailable' });
  publication.files = [];
  expect(await apply('3')).toEqual(['applied']);
  // An empty list asks for the removal of both written files. Only one.md goes, because two.md no
  // longer holds the text that was written and other.md was never the target's own.
  expect(written()).toEqual({ 'other.md': 'a stranger', 'two.md': 'changed by hand' });
  publication.files = [{ path: '../escape', text: '' }];
  // A path that leads out of the directory is refused while planning, before there is anything to
  // confirm.
  expect(await plan(['a'], '4')).toMatchObject({ code: 'config_target_unavailable' });
});
