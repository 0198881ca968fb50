import { execFileSync, spawn } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { once } from 'node:events';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { temporaryFolder } from '#core/main/filesystem/testing/temporary-folder.ts';
import { MANAGED_AGENT_RUNTIME_ORIGIN } from '#contracts/shared/product/managed-runtime.ts';
import { managedOpencodeLayout, recoverRuntimeRoot } from './retired-trees.ts';
import { createPathRewriter, routeManagedRuntime } from './routes.ts';
import { KEEPER, RUNTIME_PROFILE, standInRuntime, startRequest, startRuntimeHost } from './testing.ts';

const owner = { ownerId: 'window', pluginId: 'agents' };
const secret = (): string => 'key-of-the-model';
/**
 * A killed process can stay visible for a moment, so the check is repeated for up to ten seconds
 * instead of being made once.
 */
const gone = (pid: number) => vi.waitFor(() => expect(isProcessAlive(pid)).toBe(false), 10_000);
/**
 * Throws while the record has no child. Inside `vi.waitFor` that counts as "not yet", so the same
 * helper also serves to wait for the spawn.
 */
const pidOf = (host: ReturnType<typeof startRuntimeHost>['host']): number =>
  host.runtimes.get('window\0agents')!.child!.pid!;

async function ask(host: ReturnType<typeof startRuntimeHost>['host'], method: string, address: string) {
  const route = routeManagedRuntime(host, owner, method, MANAGED_AGENT_RUNTIME_ORIGIN + address);
  await route.prepare(new AbortController().signal);
  const answer = await fetch(route.url, { method, headers: route.headers });
  return JSON.parse(route.rewrite(await answer.text())) as Record<string, never>;
}

test('a runtime serves its plugin, and leaves nothing behind when it stops', { timeout: 60_000 }, async () => {
  const { host, root, privateListeners } = startRuntimeHost();
  const onEffect = vi.fn();
  // Neither call is awaited here, so the second one finds the first still under way and joins it.
  const both = [
    host.start(owner, startRequest(), secret, onEffect),
    host.start(owner, startRequest(), secret, onEffect),
  ];
  const busy = host.start(owner, startRequest({ configurationId: 'other' }), secret);
  await expect(busy).rejects.toMatchObject({ code: 'runtime_configuration_busy' });
  const [status, joined] = await Promise.all(both);
  // Identity, not equality: the joined call hands back the very object of the first start. Its own
  // effect callback is never used, hence the single call expected below.
  expect(joined).toBe(status);
  expect(status).toMatchObject({ running: true, generation: 1, configurationId: 'first' });
  expect(onEffect).toHaveBeenCalledOnce();
  // This start comes after the runtime serves. It is answered with a fresh but equal status, still
  // at generation 1, which shows that nothing was restarted.
  expect(await host.start(owner, startRequest(), secret, onEffect)).toEqual(status);

  const project = temporaryFolder();
  // The trailing slash is cut off and the lease id is already known at the second call, so both
  // spellings give one token.
  const token = host.bindLeaseDirectory(owner, 'lease', `${project}/`);
  expect(host.bindLeaseDirectory(owner, 'lease', project)).toBe(token);
  const turn = await ask(host, 'POST', `/session/ses_1/message?directory=${token}`);
  expect(turn).toMatchObject({ directory: token });
  expect(turn['environment']).not.toHaveProperty('SECRET_OF_MINE');
  // An agent's command may print them.
  const hidden = { OPENCODE_SERVER_PASSWORD: '[redacted]', VORN_MODEL_API_KEY: '[redacted]' };
  expect(turn['environment']).toMatchObject(hidden);
  const models = await ask(host, 'GET', '/provider');
  expect(models).toMatchObject({ models: [{ id: 'local/small', label: 'Small' }], switchable: true });
  expect(JSON.stringify(models)).not.toContain('key-of-the-model');

  const view = host.present(owner, { sessionId: 'ses_1' });
  // Another owner's attempt skips the record before anything is deleted, so the token is still
  // unspent for the next line.
  expect(host.consumeRunToken(view, { ...owner, ownerId: 'another' })).toBeNull();
  const { command, args, env } = host.consumeRunToken(view)!;
  expect(execFileSync(command, args, { env, encoding: 'utf8' })).toMatch(/^view of http:.* --session ses_1\n$/);
  expect(host.consumeRunToken(view)).toBeNull();
  // Made while the runtime serves but redeemed only after the stop, which must have cleared it.
  const late = host.present(owner, { sessionId: 'ses_1' });

  const { password } = host.runtimes.get('window\0agents')!;
  // Lists whatever the runtime left on disk while it is running. The password and the model key
  // may only travel through the environment, so neither may turn up in these texts.
  const files = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  expect(files.map(({ name }) => name).toSorted()).toEqual(['instructions.md', 'opencode.json']);
  const texts = files.map(({ parentPath, name }) => readFileSync(path.join(parentPath, name), 'utf8')).join('');
  for (const text of [password, 'key-of-the-model']) expect(texts).not.toContain(text);
  const pids = [pidOf(host), turn['pid'] as unknown as number];
  // The start raised the generation from 0 to 1 and the stop raises it once more.
  expect(await host.stop(owner)).toMatchObject({ running: false, generation: 2 });
  await Promise.all(pids.map(gone));
  expect(host.consumeRunToken(late)).toBeNull();
  expect(privateListeners.snapshot()).toMatchObject({ live: 0, closureUnknown: 0 });
  expect(() => routeManagedRuntime(host, owner, 'GET', `${MANAGED_AGENT_RUNTIME_ORIGIN}/provider`)).toThrow(
    'not running',
  );
});

test('whoever ends a start ends its process too', { timeout: 60_000 }, async () => {
  const ends = [
    (host: ReturnType<typeof startRuntimeHost>['host']) => host.stop(owner),
    (host: ReturnType<typeof startRuntimeHost>['host']) => host.forgetWindow('window'),
    (host: ReturnType<typeof startRuntimeHost>['host']) => host.dispose(),
  ];
  // With this configuration the start is still pending when each end is called, so what is tested
  // is cancelling a start and not stopping a runtime that serves.
  const silent = startRequest({ config: { username: 'silent' } });
  await Promise.all(
    ends.map(async (end) => {
      const { host, privateListeners } = startRuntimeHost();
      const start = host.start(owner, silent, secret);
      // The expectation is attached before the start is ended. Attached later, the rejection could
      // arrive with no handler and fail the run.
      const refused = expect(start).rejects.toMatchObject({ code: 'agent_server_cancelled' });
      // The host records the child as soon as it is launched, before it is ready, so its pid can
      // be read during the start.
      await vi.waitFor(() => expect(pidOf(host)).toBeGreaterThan(0), 10_000);
      const pid = pidOf(host);
      await end(host);
      await refused;
      await gone(pid);
      expect(privateListeners.snapshot()).toMatchObject({ live: 0, starting: 0 });
    }),
  );
});

test('a killed host leaves no runtime, and no command of its agents', { timeout: 60_000 }, async () => {
  const commands = 'setInterval(() => {}, 1000)';
  // Builds three processes that are hard to end: one that ignores SIGTERM, a detached child of it,
  // and a `sleep` whose shell has already exited, so that it no longer hangs below its parent.
  // Their pids are printed as one JSON list.
  const program = `
    const { spawn } = require('node:child_process');
    const child = spawn(process.execPath, ['-e', '${commands}'], { detached: true, stdio: 'ignore' });
    const shell = spawn('sh', ['-c', 'sleep 1000 > /dev/null & echo $!'], { detached: true });
    process.on('SIGTERM', () => {});
    shell.stdout.on('data', (pid) => console.log(JSON.stringify([process.pid, child.pid, Number(pid)])));
    ${commands};`;
  // The keeper's stdin is a pipe whose other end this host holds. The system closes it when the
  // host dies, even by SIGKILL, where the host can run no cleanup of its own.
  const host = `
    const [node, keeper, program] = process.argv.slice(1);
    require('node:child_process').spawn(node, [keeper, node, '-e', program], {
      stdio: ['pipe', 'inherit', 'inherit'], detached: true });`;
  const running = spawn(process.execPath, ['-e', host, ...KEEPER, program], { stdio: ['ignore', 'pipe', 'inherit'] });
  const [line] = (await once(running.stdout, 'data')) as [Buffer];
  const pids = JSON.parse(line.toString()) as number[];
  // Without this check, processes that never started would pass as gone.
  expect(pids.map(isProcessAlive)).toEqual([true, true, true]);
  running.kill('SIGKILL');
  await Promise.all(pids.map(gone));
});

test('a start that is refused leaves the running process alone', { timeout: 60_000 }, async () => {
  // The ports below read this object at each call, so changing a field changes what the next start
  // meets.
  const state = { generation: 1, native: true, installed: true };
  const { host } = startRuntimeHost({
    identity: () => Promise.resolve(state.installed ? runtime : null),
    registry: () => ({
      generation: String(state.generation),
      servers: { shared: { type: 'remote', url: 'https://tools.example/{env:VORN_MCP_0123456789ABCDEF_TOKEN}' } },
      environmentNames: ['VORN_MCP_0123456789ABCDEF_TOKEN'],
      assertCurrent() {},
      materializeEnvironment: () => ({ VORN_MCP_0123456789ABCDEF_TOKEN: 'token' }),
    }),
    nativeProfile: () => (state.native ? (RUNTIME_PROFILE.profile.listener as never) : undefined),
  });
  // Declared after the closure that uses it, which works because `identity` is first called during
  // a start.
  const runtime = standInRuntime();
  // The registry is consulted only for owners of scope `attempt`, so the request needs one.
  const attempt = { instanceId: 'one', scope: 'attempt', attempt: { taskId: 't', attemptId: 'a', generation: 1 } };
  const request = startRequest({ owner: attempt });
  const { generation } = await host.start(owner, request, secret);
  // Besides the error code, the unchanged generation is what proves that the old process was
  // neither stopped nor replaced on the way to the refusal.
  const refuse = async (change: object, code: string, given: () => unknown = secret): Promise<void> => {
    const start = host.start(owner, startRequest({ owner: attempt, ...change }), given);
    await expect(start).rejects.toMatchObject({ code });
    expect(host.status(owner)).toMatchObject({ running: true, generation });
  };
  // A new configuration id is needed here: with the old one the start would be answered from the
  // running process before any secret was resolved.
  await refuse({ configurationId: 'new' }, 'secret_missing', () => null);
  await refuse({ configurationId: '' }, 'runtime_request_invalid');
  await refuse(
    { config: { mcp: { shared: { type: 'remote', url: 'https://a.example' } } } },
    'mcp_registry_attempt_conflict',
  );
  // Nothing in the request changes this time. The profile is asked before the host looks whether
  // the same runtime is already running, so even a repeated start is refused.
  state.native = false;
  await refuse({}, 'native_profile_refused');
  Object.assign(state, { native: true, installed: false });
  await refuse({ configurationId: 'new' }, 'runtime_missing');

  Object.assign(state, { installed: true, generation: 2 });
  // The registry's generation is now `2`, so the same request no longer matches the running
  // process. Stopping it adds one and spawning adds one, which takes 1 to 3.
  expect((await host.start(owner, request, secret)).generation).toBe(generation + 2);
});

test('a project that configures the runtime is not worked in', () => {
  const { host } = startRuntimeHost();
  for (const name of ['.opencode', 'opencode.json', 'opencode.jsonc']) {
    const project = temporaryFolder();
    // The folder is still empty, so it is bound. The second call names the same lease and yet must
    // throw, because the folder is checked before known leases are looked up.
    const token = host.bindLeaseDirectory(owner, name, project);
    mkdirSync(path.join(project, name));
    expect(() => host.bindLeaseDirectory(owner, name, project)).toThrow(name);
    expect(token).toMatch(/^lease-directory:[0-9a-f]{48}$/);
  }
  expect(() => host.bindLeaseDirectory(owner, 'a', 'relative')).toThrow('absolute');
  expect(() => host.present(owner, { sessionId: 'x' })).toThrow('a session id is required');
  expect(() => host.present(owner, { sessionId: 'ses_1' })).toThrow('not running');
});

test('only the tree of an owner is retired, whatever its ids are', async () => {
  const { host, root } = startRuntimeHost();
  const neighbour = path.join(root, '../precious');
  mkdirSync(neighbour, { recursive: true });
  // Used as plain path parts, these ids would climb out of the root and reach the neighbour. The
  // layout must turn them into three hexadecimal folder names instead.
  const attempt = { taskId: '../..', attemptId: '../../precious', generation: 1 };
  const target = { instanceId: 'one', scope: 'attempt', attempt } as const;
  const { scopeRoot, instanceRoot } = managedOpencodeLayout(root, 'default', target);
  expect(path.relative(root, instanceRoot)).toMatch(/^[0-9a-f]{24}\/[0-9a-f]{24}\/[0-9a-f]{24}$/);
  const onEffect = vi.fn();
  await host.retire(owner, { owner: target, profileId: 'default' }, onEffect);
  // There was no tree yet, so there was no effect to report.
  expect(onEffect).not.toHaveBeenCalled();
  mkdirSync(instanceRoot, { recursive: true });
  writeFileSync(path.join(instanceRoot, 'state'), '');
  await host.retire(owner, { owner: target, profileId: 'default' }, onEffect);
  expect([existsSync(scopeRoot), onEffect.mock.calls.length]).toEqual([false, 1]);
  // `retire` answers once the tree is moved aside. Only after the pending removals is the parent
  // folder empty.
  await Promise.all(host.pendingRemovals);
  expect(readdirSync(path.dirname(scopeRoot))).toEqual([]);
  expect(existsSync(neighbour)).toBe(true);
  await expect(host.retire(owner, { owner: {}, profileId: 'default' })).rejects.toThrow('retire refused');

  // A crash left one that was marked, and one that was moved aside.
  const parent = path.dirname(scopeRoot);
  // The leading dot decides: `.stale-moved` is removed, whereas `stale-kept` is an ordinary name
  // without a mark inside and has to survive.
  for (const name of ['marked', '.stale-moved', 'stale-kept']) mkdirSync(path.join(parent, name));
  writeFileSync(path.join(parent, 'marked/.stale'), '');
  await recoverRuntimeRoot(root);
  expect(readdirSync(parent)).toEqual(['stale-kept']);
});

test.each([
  ['GET', '/config'],
  ['GET', '/file/content?path=/etc/passwd'],
  ['PUT', '/auth/local'],
  ['POST', '/session/ses_1/shell'],
  ['GET', '/session/../config'],
  ['GET', '/session?directory=/etc'],
  ['GET', '/session?workspace=a'],
  ['GET', '/session?limit=1&limit=2'],
])('%s %s never reaches a runtime', async (method, address) => {
  const { host } = startRuntimeHost();
  const record = host.runtimeOf(owner);
  // Makes the record look like that of a running runtime. Otherwise the route would be refused as
  // not running, and the address would never be judged.
  Object.assign(record, { child: { pid: undefined, stdin: null }, baseUrl: 'http://127.0.0.1:1' });
  const route = () => routeManagedRuntime(host, owner, method, MANAGED_AGENT_RUNTIME_ORIGIN + address);
  expect(route).toThrow(expect.objectContaining({ code: 'runtime_route_refused' }));
  // Takes the fake child out again, so that nothing that later goes through the host's records
  // treats it as a process.
  Object.assign(record, { child: null, baseUrl: '' });
});

test('answers name a directory by its token, inside paths too', () => {
  const rewrite = createPathRewriter(
    new Map([
      ['/work/a', 'A'],
      ['/work/a/b', 'B'],
      ['C:\\x', 'C'],
    ]),
  );
  // The longest bound directory wins, so `/work/a/b/d` becomes `B/d` and not `A/b/d`. `/work/ab`
  // and `/work/a.ts` only share letters with `/work/a` and stay as they are. Backslashes are
  // doubled here, as they are inside JSON text.
  expect(rewrite('"/work/a","/work/a/c.ts","/work/a/b/d","/work/ab","/work/a.ts" "C:\\\\x\\\\y"')).toBe(
    '"A","A/c.ts","B/d","/work/ab","/work/a.ts" "C\\\\y"',
  );
});
