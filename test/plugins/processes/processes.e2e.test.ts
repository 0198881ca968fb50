/*
 * Runs the built application end to end with a plugin whose HTTP sidecar needs a library that a
 * local HTTPS service publishes. The test reaches the host through globalThis.vorn in the page: it
 * leases the library, starts the sidecar, passes the lease as a root and reads the library file at
 * the path the sidecar received. Five kills then lead to a refused start, switching the plugin off
 * and on lifts the refusal, and closing the window must end the processes that still run. The
 * certificate has to be in the environment at launch, and the catalogue has to be in place before
 * the first load.
 */
import { readFileSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { pluginPackageCatalogDigest } from '#core/main/language-services/packages/catalog/generations.ts';
import { tarFixture, targetOf } from '#core/main/language-services/packages/testing.ts';
import { put } from '#core/main/plugin-host/packages/removal/testing.ts';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { switchPlugin } from '#test/driver/plugins.ts';
import { startSecureService } from '#test/driver/secure-service.ts';
import { HANDSHAKE, PROCESSES_FILES, PROCESSES_MANIFEST } from './package.ts';
import { PATIENT } from './waiting.ts';

/** Publishes the library "driver" over HTTPS. */
async function publishLibrary() {
  const bytes = await tarFixture([{ name: 'node_modules/driver/index.js', content: 'the driver' }]);
  const { origin, certificate } = await startSecureService((_request, response) => response.end(bytes));
  const url = `${origin}/driver.tgz`;
  // The target and the digest are computed from the bytes that the service sends, so the content
  // of the archive can change without another edit here.
  const packages = { driver: { version: '1', targets: { any: targetOf(bytes, { url }) } } };
  const catalogDigest = pluginPackageCatalogDigest(packages);
  return {
    catalog: { schemaVersion: 1, note: '', catalogGeneration: 1, catalogDigest, catalogHistory: [], packages },
    certificate,
  };
}

function shippedPackage(): string {
  // The binding slot goes to whichever sidecar comes first in the manifest, and the test starts it
  // by the name "http", so that one has to stay first.
  const [http, ...others] = PROCESSES_MANIFEST.sidecars;
  const slot = { kind: 'package-root', id: 'library', package: 'driver', subpath: 'node_modules/driver' };
  // Later keys win: the shared manifest may replace the fields above it, and the sidecars below
  // replace the shared list with the one that has the slot.
  const manifest = {
    id: 'tools',
    name: 'tools',
    version: '1.0.0',
    api: 3,
    main: 'main.js',
    activationEvents: ['onCommand:run'],
    contributes: { commands: [{ id: 'run', title: 'Run' }] },
    ...PROCESSES_MANIFEST,
    sidecars: [{ ...http, operations: [{ id: 'load', mode: 'call', bindingSlots: [slot] }] }, ...others],
  };
  return makeFolder({
    ...PROCESSES_FILES,
    'plugin.json': JSON.stringify(manifest),
    'main.js': 'export function activate() {}',
  });
}

test('a sidecar gets the root of a leased library, rests while it keeps dying, and leaves nothing behind', async () => {
  const { catalog, certificate } = await publishLibrary();
  const folder = makeFolder({ 'notes.txt': '' });
  await using application = await startApplication({
    folder,
    builtinPackages: [shippedPackage()],
    environment: { NODE_EXTRA_CA_CERTS: certificate },
  });
  // The copy of the build gets a catalogue of its own in place of the link to the project's.
  const scripts = join(application.dist, '../scripts');
  // Without this unlink the new catalogue would be written through the link into the project's own
  // scripts folder.
  unlinkSync(scripts);
  put(join(scripts, 'plugins/packages.catalog.json'), catalog);
  const { page } = application;
  // The array stays in the page and the handle points to it. Each jsonValue() copies what it holds
  // at that moment, so polling sees exits that were pushed later.
  const exits = await page.evaluateHandle(() => {
    const codes: number[] = [];
    (globalThis as unknown as { vorn: HostApi }).vorn.onServiceExit(({ code }) => codes.push(code));
    return codes;
  });
  // Looks up the principal on each call, so it also works after the plugin was switched off and
  // on. The answer is JSON twice over: the outer body holds the pid and the request as the sidecar
  // saw it, and the inner body has the folder path where the payload went out empty.
  const load = () =>
    page.evaluate(async (sidecarHandshake) => {
      const { vorn } = globalThis as unknown as { vorn: HostApi };
      const principal = (await vorn.pluginsRuntimeList()).find(({ id }) => id === 'tools')!.principal!;
      const lease = await vorn.pkgEnsure('driver', principal);
      const started = await vorn.serviceStart('', [], { sidecar: 'http', sidecarHandshake }, principal);
      // A refused start arrives as a value without an id. Throwing it as JSON carries its reason
      // out of the page, where the test looks for "quarantined".
      if (!('id' in started)) throw new Error(JSON.stringify(started));
      const request = { method: 'POST', body: '{"operation":"load","payload":{}}', timeoutMs: 30_000 } as const;
      const roots = { library: { lease } };
      const answer = await vorn.serviceSidecarBoundCall(started.id, '/echo', request, 'r', roots, principal);
      const { pid, body } = JSON.parse(answer.body);
      return { pid: pid as number, root: JSON.parse(body).payload.library as string };
    }, HANDSHAKE);

  for (let crash = 1; crash <= 5; crash += 1) {
    const { pid, root } = await load();
    expect(readFileSync(join(root, 'index.js'), 'utf8')).toBe('the driver');
    process.kill(pid, 'SIGKILL');
    // Waits until the page has heard of this exit before the next start, so the crashes are
    // counted one at a time.
    await vi.waitFor(async () => expect(await exits.jsonValue()).toHaveLength(crash), PATIENT);
  }
  await expect(load()).rejects.toThrow('quarantined');
  for (const isOn of [false, true]) await switchPlugin(application, 'tools', isOn);
  // Retried because load throws as long as the plugin has no principal after the switch.
  const { pid } = await vi.waitFor(load, PATIENT);

  const seen = await page.evaluateHandle(
    async ([sidecarHandshake, project]) => {
      const { vorn } = globalThis as unknown as { vorn: HostApi };
      const principal = (await vorn.pluginsRuntimeList()).find(({ id }) => id === 'tools')!.principal!;
      const exits: number[] = [];
      vorn.onServiceExit(({ code }) => exits.push(code));
      // Starts a new sidecar for each call, so the three pids below belong to separate launches.
      const pidBehind = async (path: string): Promise<number> => {
        const { id } = (await vorn.serviceStart('', [], { sidecar: 'http', sidecarHandshake }, principal)) as {
          id: string;
        };
        const { body } = await vorn.serviceSidecarCall(id, path, { method: 'GET', timeoutMs: 30_000 }, 'r', principal);
        return JSON.parse(body).pid;
      };
      const cwd = { root: (await vorn.locateInRoots(project, principal))!.root, relativePath: '' };
      // In a fresh repository notes.txt is untracked, which is why the status must name it.
      await vorn.exec('git', ['init', '-q'], project, null, principal);
      const { stdout: status } = await vorn.nativeRun('git', 'status', {}, { cwd }, principal);
      return {
        status,
        exits,
        pids: [await pidBehind('/echo'), await pidBehind('/echo'), await pidBehind('/stubborn')],
      };
    },
    [HANDSHAKE, folder] as const,
  );
  const { status, pids } = await seen.jsonValue();
  expect(status).toContain('notes.txt');
  process.kill(pids[0]!, 'SIGKILL');
  // A killed sidecar reports -1. The list must hold exactly one entry, so an unexpected end of the
  // other two would fail here as well.
  await vi.waitFor(async () => expect((await seen.jsonValue()).exits).toEqual([-1]), PATIENT);
  // One pid from load and the two that were not killed make the three processes that must outlive
  // the crash but not the application.
  const left = [pid, ...pids.slice(1)];
  expect(left.map(isProcessAlive)).toEqual([true, true, true]);
  await application.person.close((await application.person.windows())[0] as string);
  expect(await application.ended()).toBe(0);
  await vi.waitFor(() => expect(left.filter(isProcessAlive)).toEqual([]), PATIENT);
}, 240_000);
