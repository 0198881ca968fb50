import { execFileSync } from 'node:child_process';
import { existsSync, globSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { filesBelow } from '#core/main/plugin-host/resources/testing.ts';
import { type Application, startApplication } from '../../../driver/application.ts';
import { commitAll, makeFolder } from '../../../driver/fixture.ts';
import { endProcesses, processesWith } from '../../../driver/processes.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { program } from '../../../program.ts';

const patience = { timeout: 60_000 };
const output = { stdout: 'domain-text', stderr: 'domain-text' } as const;

function packageOf(id: string, members: object): string {
  const contributes = { commands: [{ id: 'run', title: 'Run' }] };
  const manifest = { id, name: id, version: '1.0.0', api: 3, main: 'main.js', activationEvents: ['onCommand:run'] };
  return makeFolder({
    'plugin.json': JSON.stringify({ ...manifest, contributes, ...members }),
    'main.js': 'export function activate() {}',
  });
}

/** Calls the host as the window does for a plugin. A refusal is answered as its code and text. */
function caller({ page }: Application, pluginId: string) {
  return (method: keyof HostApi, ...values: unknown[]) =>
    page.evaluate(
      async ([id, name, given]) => {
        const { vorn } = globalThis as unknown as { vorn: HostApi };
        const { principal } = (await vorn.pluginsRuntimeList()).find((each) => each.id === id)!;
        const send = vorn[name] as (...values: unknown[]) => Promise<Record<string, unknown>>;
        const all = given.map((value) => (value === 'PRINCIPAL' ? principal : value));
        return send(...all).catch(
          (error: Error & { code?: string }) =>
            ({ refused: `${error.code}: ${error.message}` }) as Record<string, unknown>,
        );
      },
      [pluginId, method, values] as const,
    );
}

const operation = (id: string) => ({
  id,
  tool: id,
  argv: [{ binding: 'key' }],
  bindings: [{ id: 'key', kind: 'secret', sink: 'private-file', format: 'ssh-private-key' }],
  effect: 'read',
  cwd: 'none',
  stdin: 'none',
  stdout: { mode: 'text' },
  stderr: { mode: 'discard' },
});
const slot = { id: 'key', title: 'Key', kind: 'utf8-text', scope: 'project', cardinality: 'single', maxBytes: 8192 };
const remote = {
  id: 'remote',
  mode: 'validated-parameter',
  parameterIds: ['remote-url'],
  targetPolicyIds: ['git-remote-url'],
} as const;

/** Three shipped plugins in a project with a key, a repository and a folder to drop. */
const running = startOnce(async () => {
  const folder = makeFolder({ 'origin/a.txt': 'text', 'dropped/a.txt': 'text' });
  execFileSync(program('sshKeygen'), ['-q', '-t', 'ed25519', '-N', '', '-C', 'tide', '-f', join(folder, 'id')]);
  commitAll(join(folder, 'origin'));
  const keys = packageOf('keys', {
    capabilities: ['exec', 'secrets', 'files-workspace'],
    secretSlots: [{ ...slot, importTextFormat: 'whole-text' }],
    nativeProfiles: [sampleNativeProfile({}, { output })],
    nativeOperations: {
      tools: [
        { id: 'show', command: 'ssh-keygen', argvPrefix: ['-y', '-f'] },
        { id: 'hold', command: 'node', argvPrefix: ['-e', 'setTimeout(String, 120000)'] },
      ],
      operations: [operation('show'), operation('hold')],
    },
  });
  const network = { mode: 'declared', targets: [remote] } as const;
  const profile = sampleNativeProfile({}, { output, workingDirectory: 'bound-root', network });
  const git = packageOf('git', { capabilities: ['exec', 'files-workspace'], nativeProfiles: [profile] });
  const builtinPackages = [keys, git, packageOf('reader', { capabilities: ['files'] })];
  return Object.assign(await startApplication({ folder, builtinPackages }), { folder });
});

test('an imported key reaches ssh-keygen as a private file, which the start after a crash removes', async () => {
  const application = await running();
  const { folder } = application;
  const call = caller(application, 'keys');
  const { root } = await call('locateInRoots', folder, 'PRINCIPAL');
  const importing = async (answer: string) => {
    const resource = await call('snapshotResource', root, 'id', 'PRINCIPAL');
    const outcome = call('pluginSecretImportResource', 'PRINCIPAL', resource, 'key', { root }, 'absent');
    await application.answer(answer);
    return outcome;
  };
  const run = (id: string) =>
    call('nativeRun', id, id, {}, { bindings: { key: { secret: { key: 'key' } } } }, 'PRINCIPAL');
  const privateRoot = join(application.userData, 'plugin-private-files');
  const keyFiles = () =>
    globSync(join(privateRoot, '**')).filter(
      (file) => statSync(file, { throwIfNoEntry: false })?.isFile() && !file.includes('receipts'),
    );

  expect(await importing('Cancel')).toEqual({ refused: expect.stringContaining('secret_import_declined') });
  expect(await run('show')).toHaveProperty('refused');
  expect(await importing('Import')).not.toHaveProperty('refused');
  expect(await run('show')).toMatchObject({ stdout: readFileSync(join(folder, 'id.pub'), 'utf8') });
  expect(keyFiles()).toEqual([]);

  run('hold').catch(String);
  await expect.poll(() => processesWith(privateRoot), patience).not.toEqual([]);
  await application.kill();
  endProcesses(processesWith(privateRoot));
  expect(keyFiles().map((file) => statSync(file).mode & 0o777)).toEqual([0o600]);
  await application.start();
  await expect.poll(keyFiles, patience).toEqual([]);
}, 240_000);

test('the shipped "git" clones a local repository, and is refused an address with a password', async () => {
  const application = await running();
  const { folder } = application;
  const clone = (from: string, to: string) =>
    caller(application, 'git')('exec', 'git', ['clone', from, to], folder, null, 'PRINCIPAL');

  expect(await clone(join(folder, 'origin'), 'copy')).toMatchObject({ code: 0 });
  expect(readFileSync(join(folder, 'copy/a.txt'), 'utf8')).toBe('text');
  const { refused } = await clone('https://me:hunter2@127.0.0.1:9/a.git', 'other');
  expect(refused).toContain('userinfo_forbidden');
  expect(refused).not.toContain('hunter2');
  expect(existsSync(join(folder, 'other'))).toBe(false);
}, 240_000);

// The last one: it closes the window.
test('a dropped folder takes no write, and the spool goes with the closed window', async () => {
  const application = await running();
  const call = caller(application, 'reader');
  const root = await call('adoptDroppedRoot', join(application.folder, 'dropped'), 'PRINCIPAL');
  const { refused } = await call('writeTextInRoot', root, 'new.txt', '', undefined, 'PRINCIPAL');
  expect(refused).toContain('root_read_only');

  await call('snapshotResource', root, 'a.txt', 'PRINCIPAL');
  const spool = join(application.userData, 'plugin-spool');
  // What a killed application left there goes first.
  await expect.poll(() => filesBelow(spool), patience).toHaveLength(1);
  await application.person.close((await application.person.windows())[0] as string);
  expect(await application.ended()).toBe(0);
  expect(filesBelow(spool)).toEqual([]);
}, 240_000);
