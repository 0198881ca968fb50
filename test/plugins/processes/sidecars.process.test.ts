/*
 * Exercises the life of native processes that a plugin starts: launch, calls, secrets, cancelling,
 * crashes, failed starts and clean-up. Most tests begin with withSidecar, which starts a host and
 * one HTTP sidecar and returns helpers bound to that plugin's bearer. Calls go through the host
 * API, while output, exits and events gather in records that the tests poll with vi.waitFor,
 * because they arrive after the call that caused them. That first sidecar keeps running beside
 * whatever a test starts later, so counts of launch folders include it.
 */
import { appendFileSync, chmodSync } from 'node:fs';
import { expect, it, vi } from 'vitest';
import type { ServiceStartOptions } from '#contracts/plugin-api/workers/argument-primitives/process-calls.ts';
import { apiOf } from '#core/main/bootstrap/testing.ts';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { bearerOf, SECRET, startProcessHost } from './host.ts';
import { HANDSHAKE } from './package.ts';
import { PATIENT } from './waiting.ts';

vi.setConfig({ testTimeout: 60_000 });

const GET = { method: 'GET', timeoutMs: 30_000 } as const;
const ASK = { sidecar: 'framed', stdin: '{"operation":"ask","correlationId":"c1"}\n' };
const post = (operation: string, payload: object) => ({
  ...GET,
  method: 'POST' as const,
  body: JSON.stringify({ operation, payload }),
});
/**
 * The sidecar reports secrets in reverse. The host replaces the plain text with "[redacted]", so
 * the reversed text is how a test sees that the right value arrived.
 */
const backwards = (text: string): string => text.split('').toReversed().join('');

/**
 * The options apply to the first sidecar and to each later startHttp, so a restart has the same
 * secrets.
 */
async function withSidecar(options: ServiceStartOptions = {}) {
  const host = await startProcessHost();
  const { api, bearer } = host;
  // Takes the id without looking at the result: a start that is refused with a value gives
  // undefined here. Tests that expect such a refusal call api.serviceStart themselves.
  const start = async (launch: ServiceStartOptions, args: string[] = [], command = '') =>
    ((await api.serviceStart(command, args, launch, bearer)) as { id: string }).id;
  const startHttp = () => start({ sidecar: 'http', sidecarHandshake: HANDSHAKE, ...options });
  const id = await startHttp();
  const get = async (path: string, service = id) =>
    JSON.parse((await api.serviceSidecarCall(service, path, GET, 'r', bearer)).body);
  return { ...host, id, start, startHttp, get };
}

it('starts a sidecar in a private place and calls it; its address, token and secrets stay in the host', async () => {
  const { api, bearer, other, id, get, printed, openWindow } = await withSidecar({
    envSecrets: { KEY: { key: 'token' } },
  });
  const ready = { ok: true, protocol: 'sample', protocolVersion: 2, capabilities: { fast: true } };
  expect(await api.serviceSidecarReady(id, bearer)).toEqual(ready);
  const headers = { Authorization: 'Bearer mine', Host: 'elsewhere', 'x-own': 'kept' };
  const seen = JSON.parse((await api.serviceSidecarCall(id, '/echo', { ...GET, headers }, 'r', bearer)).body);
  // "Bearer mine" would come back unchanged if it had reached the sidecar. The redacted value
  // shows that the host put its own token in its place, while an unrelated header passes.
  expect(seen.headers).toMatchObject({ authorization: 'Bearer [redacted]', host: '[redacted]', 'x-own': 'kept' });
  expect(seen).toMatchObject({ key: backwards(SECRET), cwd: expect.stringMatching(/vorn-native-service-.*cwd$/) });
  expect(seen.names).not.toContain('PATH');
  // A redirect is handed back as a failed answer with an empty body and is not followed.
  expect(await api.serviceSidecarCall(id, '/moved', GET, 'r', bearer)).toEqual({ ok: false, status: 302, body: '' });
  await get('/leak');
  await vi.waitFor(() => expect(printed[id]).toBe('starting\n<[redacted]>\n'), PATIENT);

  // The second window has the same plugin but a bearer of its own, and a service belongs to the
  // window that started it as well as to the plugin.
  const elsewhere = apiOf(openWindow());
  await elsewhere.pluginsSetEnabled('tools', true);
  const stranger = await bearerOf(elsewhere, 'tools');
  await expect(elsewhere.serviceSidecarCall(id, '/echo', GET, 'r', stranger)).rejects.toThrow('sidecar_unavailable');
  await expect(api.serviceSidecarCall(id, '/echo', GET, 'r', other)).rejects.toThrow('sidecar_unavailable');
  // A stop by someone who does not own the service resolves without effect. The check of the pid
  // at the end proves that the sidecar still runs.
  await Promise.all([api.serviceStop(id, other), elsewhere.serviceStop(id, stranger)]);
  for (const path of ['//other', '/a/../b', '@other/']) await expect(get(path)).rejects.toThrow('sidecar_unavailable');
  expect(isProcessAlive(seen.pid)).toBe(true);
});

it('binds a typed secret where the manifest says, and cancels a call', async () => {
  const { api, bearer, id, printed } = await withSidecar();
  const secrets = { password: { text: SECRET } };
  const bound = (request: ReturnType<typeof post>) =>
    api.serviceSidecarSecretCall(id, '/leak', request, 'r', { secrets }, bearer);
  const { body } = await bound(post('open', { name: 'a' }));
  expect(JSON.parse(body).auth).toBe(backwards(SECRET));
  expect(body).not.toContain(SECRET);
  await vi.waitFor(() => expect(printed[id]).toContain('<[redacted]>'), PATIENT);
  // Only some operations take the secret: "list" has no binding for it, and "open" is refused when
  // the payload already has the "auth" field that the secret would fill.
  await expect(bound(post('list', {}))).rejects.toThrow('sidecar_secret_binding_undeclared');
  await expect(bound(post('open', { auth: 'own' }))).rejects.toThrow('already contains');
  await expect(bound(post('vorn.host.permit-commit', {}))).rejects.toThrow('sidecar_private_control');
  // Opening "a" above took the only place for the secret, so "b" is refused until "a" is closed
  // and then goes through.
  await expect(bound(post('open', { name: 'b' }))).rejects.toThrow('sidecar_sink_capacity');
  await api.serviceSidecarCall(id, '/echo', post('close', { name: 'a' }), 'r', bearer);
  await bound(post('open', { name: 'b' }));

  // The expectation is attached before the cancel, so the rejection has a handler when it comes.
  // The id "slow" ties the cancel to this call.
  const cancelled = expect(api.serviceSidecarCall(id, '/never', GET, 'slow', bearer)).rejects.toThrow(
    'sidecar_request_cancelled',
  );
  // The printed word shows that the request has reached the sidecar, so the cancel meets a call in
  // progress and not one still on its way.
  await vi.waitFor(() => expect(printed[id]).toContain('waiting'), PATIENT);
  await api.serviceSidecarCancel(id, 'slow', bearer);
  await cancelled;
});

type Started = Awaited<ReturnType<typeof withSidecar>>;
// Each row is one way to end things on purpose. All four must give the same result, so a new way
// needs only a new row.
it.each<[string, (host: Started) => unknown]>([
  ['a stop', ({ api, id, bearer }) => api.serviceStop(id, bearer)],
  ['the plugin is switched off', ({ api }) => api.pluginsSetEnabled('tools', false)],
  ['a reload', ({ page }) => page.reload()],
  ['a quit', ({ quit }) => quit()],
])('leaves no process and no folder after %s, also not a grandchild that ignores the request', async (_name, end) => {
  const host = await withSidecar();
  // The second pid is that of a child which the sidecar started. It shares the sidecar's launch
  // folder, hence two processes but one folder.
  const pids: number[] = [(await host.get('/echo')).pid, (await host.get('/stubborn')).pid];
  expect([pids.map(isProcessAlive), host.launchRoots().length]).toEqual([[true, true], 1]);
  await end(host);
  await vi.waitFor(() => expect([pids.filter(isProcessAlive), host.launchRoots()]).toEqual([[], []]), PATIENT);
  // An intended end is not reported as an exit, unlike a kill, which gives -1.
  expect(host.exits).toEqual([]);
});

it('tells of a sidecar that is killed, and quarantines one that keeps dying', async () => {
  const { id, startHttp, get, exits, events } = await withSidecar();
  for (let crash = 1; crash <= 5; crash += 1) {
    // The first round uses the sidecar that withSidecar started, so five crashes take four further
    // starts and the refused one is the sixth launch.
    const service = crash === 1 ? id : await startHttp();
    process.kill((await get('/echo', service)).pid, 'SIGKILL');
    await vi.waitFor(() => expect(exits[crash - 1]).toEqual({ id: service, code: -1 }), PATIENT);
  }
  await expect(get('/echo')).rejects.toThrow('sidecar_unavailable');
  await expect(startHttp()).rejects.toThrow('quarantined');
  expect(events().map(({ code }) => code)).toContain('plugin_sidecar_quarantined');
});

it('gives everything back when a start fails', async () => {
  const { api, bearer, id, start, exits, launchRoots, pluginHost } = await withSidecar();
  // Stops the first sidecar so that the final check for no launch folders speaks of the failed
  // starts alone.
  await api.serviceStop(id, bearer);
  const missing = { sidecar: 'http', envSecrets: { KEY: { key: 'none' } } };
  expect(await api.serviceStart('', [], missing, bearer)).toEqual({ ok: false, code: 'secret_missing', env: 'KEY' });
  // Has the form of a valid digest but another value, so the start is refused for the mismatch and
  // not for its format.
  const otherContract = { ...HANDSHAKE, protocolContractDigest: `sha256:${'2'.repeat(64)}` };
  expect(await api.serviceStart('', [], { sidecar: 'http', sidecarHandshake: otherContract }, bearer)).toMatchObject({
    boundary: { code: 'native_profile_launch_mismatch' },
  });
  // This start succeeds and the refusal shows only on the ready call: the sidecar speaks protocol
  // version 2, and the host is told to accept at most 1.
  const older = await start({ sidecar: 'http', sidecarHandshake: { ...HANDSHAKE, maxVersion: 1 } });
  expect(await api.serviceSidecarReady(older, bearer)).toMatchObject({ code: 'handshake_mismatch' });
  // A command that cannot be spawned still gets an id, and the failure follows as an exit with a
  // boundary code.
  const absent = await start({}, [], 'vorn-no-such-tool');
  await vi.waitFor(
    () => expect(exits.at(-1)).toMatchObject({ id: absent, boundary: { code: 'service_spawn_failed' } }),
    PATIENT,
  );

  const { manager } = await pluginHost();
  // Binds the real method before the spy replaces it; looked up later, the name would lead back to
  // the mock.
  const prepare = manager.prepareSidecarLaunch.bind(manager);
  vi.spyOn(manager, 'prepareSidecarLaunch').mockImplementation(async (...names) => {
    // Lets the real preparation finish, then adds one space to the script, so its digest no longer
    // fits when the launch goes on. The mode is opened for the write and made read-only again
    // afterwards.
    const lease = await prepare(...names);
    chmodSync(lease.scriptPath, 0o600);
    appendFileSync(lease.scriptPath, ' ');
    chmodSync(lease.scriptPath, 0o400);
    return lease;
  });
  await expect(start({ sidecar: 'http' })).rejects.toMatchObject({ code: 'sidecar_digest_changed' });
  await vi.waitFor(() => expect(launchRoots()).toEqual([]), PATIENT);
});

it('loses none of the output of short processes', async () => {
  const { start, printed, api } = await withSidecar();
  const atExit: string[] = [];
  // Records what had been printed at the moment of the exit. Output that came after its exit would
  // leave a length below 200,000, even if it arrived in the end.
  api.onServiceExit(({ id }) => atExit.push(printed[id] ?? ''));
  for (let count = 0; count < 20; count += 1) await start({ stdin: 'x'.repeat(200_000) }, [], 'cat');
  await vi.waitFor(() => expect(atExit.map(({ length }) => length)).toEqual(Array(20).fill(200_000)), PATIENT);
});

it('relays between a framed sidecar and its child, and answers the call only when the child is gone', async () => {
  const { api, start, printed, exits } = await withSidecar();
  const wasRunning: boolean[] = [];
  // Looks at the child at the moment the answer arrives. The expected [false] means that there was
  // one answer and that the child had already ended by then.
  api.onServiceOutput(
    ({ chunk }) => chunk.includes('"ok"') && wasRunning.push(isProcessAlive(JSON.parse(chunk).value.pid)),
  );
  const id = await start(ASK);
  await vi.waitFor(() => expect(exits).toEqual([{ id, code: 0 }]), PATIENT);
  expect(JSON.parse(printed[id]!)).toMatchObject({ ok: true, correlationId: 'c1', value: { token: '[redacted]' } });
  expect(wasRunning).toEqual([false]);
  // In this mode the call stays open and fills the one place for a live child, so the next start
  // is refused.
  await start(ASK, ['idle']);
  await expect(start(ASK)).rejects.toThrow('native_child_capacity: native-child server has 1 live call(s)');
});

it.each([
  ['forge', 'the sidecar addressed a native-child channel it does not hold'],
  ['garble', 'a frame is one line of JSON'],
])('ends a framed sidecar that breaks its protocol: %s', async (mode, reason) => {
  const { start, exits, events, printed, launchRoots } = await withSidecar();
  const id = await start(ASK, [mode]);
  // The one folder left belongs to the HTTP sidecar from withSidecar; that of the framed sidecar
  // must be gone.
  await vi.waitFor(() => expect([exits, launchRoots().length]).toEqual([[{ id, code: -1 }], 1]), PATIENT);
  expect(events().map(({ message }) => message)).toContain(reason);
  // Nothing that the sidecar sent before it broke the protocol may reach the plugin as output.
  expect(printed[id]).toBeUndefined();
});
