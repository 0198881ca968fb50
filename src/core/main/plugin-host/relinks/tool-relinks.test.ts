/*
 * Exercises the pinning of picked programs against real files in a fresh folder, with the probe
 * replaced by a mock so that no program is started. The cases follow a pin from picking through
 * changes on disk to unlinking, then cover the refusals, the limit for one installation and stores
 * that can't be read. Several steps depend on the file state left by the step before, so their
 * order matters.
 */
import {
  appendFileSync,
  chmodSync,
  existsSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { TOOL_RELINKS_PER_INSTALLATION } from './limits.ts';
import { PluginToolRelinks } from './tool-relinks.ts';

const toolOf = (id: string) => ({ id, command: 'git', relink: { binding: id, versionArgs: ['--version'] } });
/**
 * One id more than the limit: with a limit of 64 these are `tool0` to `tool64`.
 */
const ids = Array.from({ length: TOOL_RELINKS_PER_INSTALLATION + 1 }, (_, position) => `tool${position}`);
/**
 * `plain` declares no relink, which gives the undeclared case its tool.
 */
const tools = [...['git', ...ids].map(toolOf), { id: 'plain', command: 'ls' }];

function setUp() {
  const folder = makeFolder({ git: 'program', text: 'text' });
  const [file, program] = [path.join(folder, 'relinks.json'), path.join(folder, 'git')];
  // Only `git` gets execute bits; `text` stays without them for the refusal of a file that isn't
  // executable.
  chmodSync(program, 0o755);
  const probe = vi.fn(async () => 'git version 2.47.1');
  const manifest = { nativeOperations: { tools, operations: [] } } as unknown as PluginManifest;
  const relinks = new PluginToolRelinks({ file, probe, manifestFor: () => manifest });
  // By default the check before the run permits everything; one test passes a function that
  // throws.
  const relink = (picked = program, tool = 'git', mayRun = (): void => undefined) =>
    relinks.relink('vcs', 'one', tool, picked, mayRun);
  return { folder, file, program, probe, relinks, relink, command: () => relinks.command('vcs', 'one', toolOf('git')) };
}

test('a picked link pins its target, for that installation, until its bytes change, it moves or it is unlinked', async () => {
  const { folder, file, program, relinks, relink, command } = setUp();
  symlinkSync(program, path.join(folder, 'link'));
  await relink(path.join(folder, 'link'));
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(relinks.status('vcs', 'one', 'git')).toEqual({ bound: true, version: '2.47.1' });
  expect(relinks.status('vcs', 'two', 'git')).toEqual({ bound: false, version: null });
  // Changes the modification time but not the bytes, so the stamp differs and the digest has to
  // vouch for the file.
  utimesSync(program, 1, 1);
  expect(await command()).toBe(program);
  // Adds a byte, so stamp and digest both differ.
  appendFileSync(program, '!');
  await expect(command()).rejects.toMatchObject({ code: 'tool_binding_changed', message: 'the pinned file changed' });
  // The old path still leads to the program, but through a link. It now resolves to another real
  // path, which counts as moved.
  renameSync(program, `${program}.moved`);
  symlinkSync(`${program}.moved`, program);
  await expect(command()).rejects.toThrow('the pinned file is gone or moved');
  // The elements are evaluated from left to right: the first call removes the pin, the second
  // finds none, and the command falls back to null.
  expect([relinks.unlink('vcs', 'one', 'git'), relinks.unlink('vcs', 'one', 'git'), await command()]).toEqual([
    true,
    false,
    null,
  ]);
});

test('what is no program, names no version, changes meanwhile or may not run is not pinned', async () => {
  const { folder, file, program, probe, relink } = setUp();
  const refused = (attempt: Promise<unknown>, code: string) => expect(attempt).rejects.toMatchObject({ code });
  await refused(relink(program, 'plain'), 'tool_relink_undeclared');
  await refused(relink(path.join(folder, 'absent')), 'tool_not_installed');
  await refused(relink(folder), 'tool_unreadable');
  await refused(relink(path.join(folder, 'text')), 'tool_not_executable');
  const denied = (): never => {
    throw new Error('denied');
  };
  await expect(relink(program, 'git', denied)).rejects.toThrow('denied');
  // Every refusal so far, the denied run included, must come before the program would be started.
  expect(probe).not.toHaveBeenCalled();
  probe.mockRejectedValueOnce(new Error('did not start'));
  await refused(relink(), 'tool_version_unrecognised');
  // The file grows while the probe runs, and the probe still names a version, so only the second
  // look at the file can refuse it.
  probe.mockImplementationOnce(async () => (appendFileSync(program, '!'), '1.0'));
  await refused(relink(), 'tool_binding_changed');
  // None of the failed attempts may leave a store behind.
  expect(existsSync(file)).toBe(false);
});

test('at the limit a pin is replaced, but none is added', async () => {
  const { program, relink } = setUp();
  // `tool1` to `tool64` fill all 64 places, and the second `tool1` replaces its own pin. The `git`
  // pin that follows would be number 65.
  for (const id of [...ids.slice(1), 'tool1']) await relink(program, id);
  await expect(relink()).rejects.toMatchObject({ code: 'tool_relink_limit' });
}, 60_000);

test.each([
  '{',
  '{"format":"plugin-tool-relinks@2","installations":{}}',
  '{"format":"plugin-tool-relinks@1","installations":[]}',
])('%s is never written over', async (stored) => {
  const { file, relink, command } = setUp();
  writeFileSync(file, stored);
  // The stored texts stand for broken JSON, another format version and a wrong shape. Each must
  // stop pinning as well as launching, and leave the file untouched.
  await expect(relink()).rejects.toThrow('stored tool bindings are unreadable');
  await expect(command()).rejects.toMatchObject({ code: 'tool_unreadable' });
  expect(readFileSync(file, 'utf8')).toBe(stored);
});
