/*
 * Drives the gateway service through real child processes and loopback ports, from both of its
 * sides. Each test gets its own setup from `machine()`, creates one or two applications on it, and
 * has windows acquire the gateway while agents connect to its port with a project's tokens.
 * `started` collects the spawned processes, so a test can signal them or count them. Much of what
 * is checked happens in the background, on timers, so those expectations are polled instead of
 * being read once.
 */
import { spawn } from 'node:child_process';
import { statSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { freePort } from '#test/driver/free-port.ts';
import { gatewayJournalStore } from './journal.ts';
import { connectAgent, machine, OTHER, PROJECT, serve, textOf, TOOLS } from './testing.ts';

test('an agent lists, calls and cancels the tools of a window', async () => {
  const { application, port, credentials, userData } = await machine();
  const service = application('one');
  expect(await service.acquire('a')).toMatchObject({ role: 'leader', reason: 'bind-complete', serving: true });
  // The mask keeps just the permission bits: 0o600 lets the owner read and write, and gives group
  // and others nothing.
  expect(statSync(path.join(userData, 'machine-gateway.json')).mode & 0o777).toBe(0o600);
  expect(await service.publishTools('a', TOOLS, ['write'])).toBe(true);
  const { items, stop } = serve(service, 'a');
  const { full, read } = await credentials.ensure(PROJECT);

  const agent = await connectAgent(port, full);
  expect((await agent.listTools()).tools.map(({ name }) => name)).toEqual(['echo', 'write']);
  expect(textOf(await agent.callTool({ name: 'write', arguments: { a: 1 } }))).toBe('{"a":1}');
  const ending = new AbortController();
  const pending = agent.callTool({ name: 'echo', arguments: { wait: 1 } }, undefined, { signal: ending.signal });
  // The second item shows that the call has reached the window. Aborting sooner could end it
  // before there was anything to cancel.
  await vi.waitFor(() => expect(items).toHaveLength(2));
  ending.abort('enough');
  await expect(pending).rejects.toThrow('enough');
  await vi.waitFor(() => expect(items.at(-1)).toEqual({ kind: 'cancel', id: items[1]!.id }));

  const reader = await connectAgent(port, read);
  expect((await reader.listTools()).tools.map(({ name }) => name)).toEqual(['echo']);
  expect(await reader.callTool({ name: 'write', arguments: {} })).toMatchObject({ isError: true });
  // Still the two calls and the cancellation: the reader's refused `write` was not handed to the
  // window.
  expect(items).toHaveLength(3);
  stop();

  // A rotation, made by whatever application, ends the old tokens.
  await credentials.rotate();
  // The running gateway learns of the rotation with a delay, so connecting is tried until the old
  // token gets a 401.
  await vi.waitFor(() => expect(connectAgent(port, full)).rejects.toMatchObject({ code: 401 }), 20_000);
  const [set] = credentials.list();
  await vi.waitFor(() => connectAgent(port, set!.full), 20_000);
});

test('windows share one gateway, and the last one ends it', async () => {
  const { application, started } = await machine();
  const service = application('one');
  const [first, second] = await Promise.all([service.acquire('a'), service.acquire('b')]);
  // Both windows asked at the same time, yet one process was started.
  expect([first.role, started.length]).toEqual(['leader', 1]);
  expect(second).toMatchObject({ role: 'follower', reason: 'same-application-owner' });
  await service.release('a');
  // Releasing the leader leaves `b` as a holder, so the process keeps running and `b` moves up to
  // leader.
  expect(started[0]!.exitCode).toBeNull();
  expect((await service.next('b', 0, 0)).projection).toMatchObject({ role: 'leader', serving: true });
  started[0]!.kill('SIGKILL');
  const leader = { role: 'leader', owner: { generation: 2 }, serving: true };
  await vi.waitFor(async () => expect((await service.next('b', 0, 0)).projection).toMatchObject(leader), 20_000);
  await service.forgetWindow('b');
  // `forgetWindow` waits for the stop, so the exit code can be read without polling. Zero means
  // the process ended by itself and not by a signal.
  expect(started[1]!.exitCode).toBe(0);
  expect(await service.release('b')).toMatchObject({ role: 'stopped', reason: 'not-requested' });
});

test('a second application reaches the first one’s gateway, and takes over when that is killed', async () => {
  const { application, started, port, credentials, userData } = await machine();
  const store = gatewayJournalStore(userData);
  let isKilled = false;
  // Once `isKilled` is set, the first application can neither read nor change the journal, as if
  // it had died along with its process. Otherwise it could renew its claim or start a new process,
  // and the second might not get its turn.
  const whileAlive = <Value>(value: Value): Value => {
    if (isKilled) throw new Error('killed');
    return value;
  };
  const owner = application('one', {
    journal: { read: (key) => whileAlive(store).read(key), change: (...change) => whileAlive(store).change(...change) },
  });
  const follower = application('two');
  await owner.acquire('a');
  expect(await follower.acquire('b')).toMatchObject({
    role: 'follower',
    reason: 'compatible-leader',
    owner: { instanceId: 'one', generation: 1, version: '1.0.0' },
  });
  const publish = () => follower.publishTools('b', TOOLS, []);
  // Publishing answers false until the follower has found the other application's gateway and
  // serves its project.
  await vi.waitFor(async () => expect(await publish()).toBe(true), 20_000);
  const { stop } = serve(follower, 'b');
  const { full } = await credentials.ensure(OTHER);
  const call = async () =>
    textOf(await (await connectAgent(port, full)).callTool({ name: 'echo', arguments: { b: 2 } }));
  expect(await call()).toBe('{"b":2}');

  isKilled = true;
  started[0]!.kill('SIGKILL');
  // The comma expression drops the result of `next` and yields the role after asking for the
  // gateway again.
  const roleOf = async () => (await follower.next('c', 0, 0), (await follower.acquire('b')).role);
  await vi.waitFor(async () => expect(await roleOf()).toBe('leader'), { timeout: 20_000, interval: 200 });
  await vi.waitFor(async () => expect(await call()).toBe('{"b":2}'), 20_000);
  // One process for each application: the killed one and its successor.
  expect(started).toHaveLength(2);
  stop();
});

test('the gateway moves to the port that the person has set', async () => {
  const { application, port, credentials } = await machine();
  const other = await freePort();
  const setting = vi.fn((): unknown => undefined);
  const service = application('one', { setting });
  expect(await service.acquire('a')).toMatchObject({ role: 'leader', endpoint: `http://127.0.0.1:${port}/mcp` });
  const { full } = await credentials.ensure(PROJECT);
  setting.mockReturnValue(other);
  // The service notices the changed setting in the background and has to restart its process, so
  // the new port answers after a while.
  await vi.waitFor(() => connectAgent(other, full), 20_000);
  await expect(connectAgent(port, full)).rejects.toThrow();
  // One that can't be used leaves it where it is.
  setting.mockReset().mockReturnValue(1);
  // The reset also cleared the call count, so more than four calls means that the unusable value
  // itself has been read repeatedly before the old port is tried.
  await vi.waitFor(() => expect(setting.mock.calls.length).toBeGreaterThan(4));
  await connectAgent(other, full);
});

test('a gateway that answers late is found all the same', async () => {
  const { application, started } = await machine();
  // The lease of 60 000 ms outlasts the wait of 20 000 ms below, so the second application has to
  // find the first one's gateway and can't win by expiry.
  const timings = { pingIntervalMs: 60_000, renewMs: 100, leaseMs: 60_000, followerPollMs: 100, retryMs: 200 };
  await application('one', { timings }).acquire('a');
  // A suspended process keeps its port but answers nothing. The follower role then comes from the
  // journal, while `serving` stays false for want of a health answer.
  started[0]!.kill('SIGSTOP');
  const follower = application('two', { timings });
  expect(await follower.acquire('b')).toMatchObject({ role: 'follower', serving: false });
  started[0]!.kill('SIGCONT');
  const isServing = async () => (await follower.next('b', 0, 0)).projection.serving;
  await vi.waitFor(async () => expect(await isServing()).toBe(true), { timeout: 20_000, interval: 200 });
});

test('a port that another program holds is left to it', async () => {
  const { application, port } = await machine();
  const foreign = spawn(process.execPath, [
    '-e',
    `require('net').createServer().listen(${port},'127.0.0.1',()=>console.log(1))`,
  ]);
  // The child prints from its listen callback, so the port is certainly taken before the service
  // tries it.
  await new Promise((resolve) => foreign.stdout.once('data', resolve));
  const service = application('one');
  expect(await service.acquire('a')).toMatchObject({ role: 'foreign-conflict', reason: 'listener_unavailable' });
  foreign.kill();
});
