/*
 * Exercises run proposals on temporary folders, from picking manifests to writing the run files.
 * The helper store() feeds a RunProposals from an array that it also returns, so a test can change
 * the manifests after their digest was taken. The tests of append work on text alone, while those
 * of save first take a digest from manifests(), then call prepare with it, because save accepts
 * only what prepare has kept. The last test swaps one port to make the second of two writes fail,
 * and looks at what is left of the first.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { RunManifest } from '#contracts/shared/channels/agents/ide-intelligence.ts';
import type { RunProposal } from '#contracts/shared/intelligence/run-assistance.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { isRunManifestPath, RunProposals } from './run-proposals.ts';

const { signal } = new AbortController();

/**
 * The configuration has a name of its own, unlike the proposal's, so that a test can tell which of
 * the two ends up in the file.
 */
function proposal(name: string, more: Partial<RunProposal> = {}): RunProposal {
  const configuration = { name: 'its own', type: 'node', request: 'launch' };
  return {
    destination: 'launch',
    id: name,
    name,
    explanation: 'Runs it',
    configuration,
    requiredFiles: [],
    errors: [],
    ...more,
  };
}

function store(files: readonly (readonly [string, string])[] = []) {
  const root = temporaryFolder();
  const manifests: RunManifest[] = files.map(([name, content]) => ({ filePath: path.join(root, name), content }));
  const proposals = new RunProposals({
    root,
    assertCurrent() {},
    authorizeRead: path.resolve,
    authorizeWrite: path.resolve,
    // Reads the array anew on each call, so an entry pushed later shows in the next digest.
    async *manifests() {
      yield* manifests;
    },
  });
  return { root, manifests, proposals };
}

// The name must fill the last part of the path to its end and in the same case: "Makefile.am" goes
// on after it, and "makefile" begins with a small letter.
test.each([
  ['build/build.gradle.kts', true],
  ['a/b.csproj', true],
  ['compose.yaml', true],
  ['Makefile.am', false],
  ['package.json.bak', false],
  ['makefile', false],
])('%s says how a project is run: %s', (file, expected) => expect(isRunManifestPath(file)).toBe(expected));

test('manifests are given whole or not at all', async () => {
  // The first file fills the byte budget exactly. The notes are passed over before their bytes are
  // counted; otherwise their 1000 would break it.
  const fits = store([
    ['go.mod', 'x'.repeat(262_144)],
    ['notes.txt', 'y'.repeat(1000)],
  ]);
  expect((await fits.proposals.manifests(signal)).manifests).toHaveLength(1);
  // One byte too many in the first case. The 65 files of the second are empty, so only their count
  // can be refused.
  for (const files of [
    [['go.mod', 'x'.repeat(262_145)]],
    Array.from({ length: 65 }, (_, index) => [`${index}/go.mod`, '']),
  ] as const) {
    await expect(store(files as never).proposals.manifests(signal)).rejects.toThrow('Run manifest budget exceeded');
  }
  // Joined to the root this names a file beside it, and the path is refused before its name is
  // looked at.
  await expect(store([['../go.mod', '']]).proposals.manifests(signal)).rejects.toThrow('Manifest escaped project');
});

test('an insertion keeps comments, line ends and whatever else the person wrote', () => {
  const { proposals } = store();
  // The comment and the trailing commas would make JSON.parse fail, and the line ends are all
  // "\r\n".
  const text = '{\r\n  // mine\r\n  "version": "0.2.0",\r\n  "configurations": [{ "name": "A" },],\r\n}\r\n';
  const edited = proposals.append(text, 'launch', [proposal('B'), proposal('C', { destination: 'compound' })]);
  expect(edited).toContain('// mine');
  expect(edited).toContain('{ "name": "A" }');
  // Entries are formatted by JSON.stringify, which breaks lines with a bare "\n"; one left over
  // here would mean mixed line ends.
  expect(edited.replaceAll('\r\n', '')).not.toContain('\n');
  expect(edited).toMatch(/"name": "B"/);
  expect(edited).not.toContain('its own');
  // The text has no compounds yet, so the second proposal must bring the whole list with it.
  expect(edited).toMatch(/"compounds": \[/);
  expect(JSON.parse(proposals.append(null, 'tasks', [proposal('T', { destination: 'tasks' })]))).toMatchObject({
    version: '2.0.0',
    tasks: [{ label: 'T' }],
  });
});

// The rows fail at successive checks of append: the parse, the kind of the root, the version, the
// name and the count. The 128 entries of the last are empty, so no name among them can clash.
test.each([
  ['{', 'malformed'],
  ['[]', 'malformed'],
  ['{"version":"9"}', 'version is unsupported'],
  ['{"version":"0.2.0","configurations":[{"name":"B"}]}', 'name is preserved'],
  [`{"version":"0.2.0","configurations":${JSON.stringify(Array.from({ length: 128 }, () => ({})))}}`, 'exceed budget'],
])('a run file %s takes no proposal', (text, reason) => {
  expect(() => store().proposals.append(text, 'launch', [proposal('B')])).toThrow(reason);
});

test('proposals are saved into the project’s own file, if they were made for its present manifests', async () => {
  const { root, manifests, proposals } = store([['package.json', '{}']]);
  const { digest } = await proposals.manifests(signal);
  const list = [proposal('A'), proposal('T', { destination: 'tasks' }), proposal('C', { errors: ['no'] })];
  // Two proposals with one id make a set of 1 against a list of 2.
  expect(await proposals.prepare(digest, [proposal('A'), proposal('A')], signal)).toEqual({
    ok: false,
    reason: 'invalid',
  });
  expect(await proposals.prepare(digest, list, signal)).toMatchObject({ ok: true });
  // With a launch file here, the launch proposal goes into it, while the tasks file is created in
  // a folder that doesn't exist yet.
  mkdirSync(path.join(root, '.vorn'));
  writeFileSync(path.join(root, '.vorn/launch.json'), '{ "version": "0.2.0" }');
  // This one was prepared, but it carries an error, which is enough to refuse the save.
  await expect(proposals.save(['C'], signal)).rejects.toThrow('not available');
  await proposals.save(['A', 'T'], signal);
  expect(JSON.parse(readFileSync(path.join(root, '.vorn/launch.json'), 'utf8')).configurations).toHaveLength(1);
  expect(JSON.parse(readFileSync(path.join(root, '.vscode/tasks.json'), 'utf8')).tasks).toHaveLength(1);
  // A saved proposal is taken out of the prepared ones, so it can't be written twice.
  await expect(proposals.save(['A'], signal)).rejects.toThrow('not available');

  // One more manifest, even an empty one, gives another digest than the one the proposals came
  // with.
  manifests.push({ filePath: path.join(root, 'go.mod'), content: '' });
  expect(await proposals.prepare(digest, list, signal)).toEqual({ ok: false, reason: 'stale' });
  proposals.dispose();
  await expect(proposals.manifests(signal)).rejects.toThrow('Run proposals disposed');
});

// Null stands for no launch file, which must be gone again afterwards; the other case must get its
// old text back.
test.each([null, '{ "version": "0.2.0" }\n'])(
  'without the second file the first stays as it was: %s',
  async (before) => {
    const { root, proposals: open } = store();
    const proposals = new RunProposals({
      ...open.ports,
      // Only the path of the tasks file itself is refused. The launch file is written before that,
      // since its proposal comes first in the ids.
      authorizeWrite(file) {
        if (file.endsWith('tasks.json')) throw new Error('No room');
        return path.resolve(file);
      },
    });
    const launch = path.join(root, '.vscode/launch.json');
    mkdirSync(path.dirname(launch));
    if (before !== null) writeFileSync(launch, before);
    const { digest } = await proposals.manifests(signal);
    await proposals.prepare(digest, [proposal('A'), proposal('T', { destination: 'tasks' })], signal);
    await expect(proposals.save(['A', 'T'], signal)).rejects.toThrow('No room');
    expect(existsSync(launch) ? readFileSync(launch, 'utf8') : null).toBe(before);
    // The failed save has used nothing up, so the launch proposal can still be saved alone.
    await proposals.save(['A'], signal);
  },
);
