/*
 * Drives a development host with real build folders and receipt files, while its ports are fakes
 * that log their steps. Tests steer the fakes through the mutable `state`, publish builds with
 * `announce` and wait for the written receipt with `answered`. The last two tests take the
 * receipt's size limit and the inventory digest on their own.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { createHash, randomUUID } from 'node:crypto';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { PluginDevSessionDescriptor } from '#contracts/plugin-api/development/session.ts';
import type { PluginQuiesceReport } from '#contracts/plugin-api/updates/quiesce.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { pluginArtifactInventoryDigest } from './artifacts.ts';
import { PluginDevelopmentHost, type PluginDevelopmentPorts } from './development-host.ts';
import { publishReceipt } from './receipt.ts';

const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex');
/**
 * Throws while there is no receipt yet; the wait in `answered` catches that and tries again.
 */
const receiptIn = (directory: string) => JSON.parse(readFileSync(path.join(directory, 'receipt.json'), 'utf8'));

function session() {
  const directory = makeFolder({});
  const fixed = {
    schemaVersion: 1,
    sessionId: randomUUID(),
    ownerPid: 1,
    pluginId: 'notes',
    root: '/',
    userData: '/',
  } as const;
  // The file always holds "build N", while the digest is made from `announced`. Another text there
  // gives a build that does not match its descriptor.
  function build(revision: number, announced = `build ${revision}`): PluginDevSessionDescriptor {
    const builtOutput = path.join(directory, `revision-${revision}`);
    mkdirSync(builtOutput);
    writeFileSync(path.join(builtOutput, 'main.js'), `build ${revision}`);
    const digest = pluginArtifactInventoryDigest([{ path: 'main.js', sha256: sha256(announced) }]);
    return { ...fixed, revision, builtOutput, digest, inspect: false, status: 'ready' };
  }
  const state = {
    descriptor: build(1),
    installed: null as string | null,
    ownerAlive: true,
    gate: Promise.resolve(),
    report: { complete: true, windows: [] } as PluginQuiesceReport,
    steps: [] as string[],
  };
  // The host's constructor puts its own wrapper in place of this `onQuiesce`. The fake link
  // therefore looks the function up at each call, or the host would never see the notices.
  const ports: PluginDevelopmentPorts = {
    packages: { configPackageDigest: () => state.installed, onQuiesce: async () => state.report },
    async link({ revision, builtOutput }, digest, check) {
      state.steps.push(`link ${revision}`);
      await state.gate;
      check(builtOutput);
      // With nothing installed the order is empty, so the host sees no drain and does not wait for
      // a runtime. From the second link on "notes" is in the order, and the report on release
      // decides the turn.
      const notice = { opId: `update-${revision}`, order: state.installed ? ['notes'] : [] };
      await ports.packages.onQuiesce?.({ ...notice, phase: 'draining' });
      // Installed before the release is reported, so a build whose runtime then fails stays
      // installed, and the host has to switch it off at the end.
      state.installed = digest;
      await ports.packages.onQuiesce?.({ ...notice, phase: 'released', committed: true });
    },
    disable: async () => void state.steps.push('disable'),
    // No timer runs here; a test calls `checkOwner` itself.
    bindOwnerCheck: () => () => undefined,
    ended: () => void state.steps.push('quit'),
    report: vi.fn(),
  };
  const selection = { directory, file: path.join(directory, 'session.json'), home: '/', initial: state.descriptor };
  const host = new PluginDevelopmentHost(
    { ...selection, read: () => state.descriptor, ownerAlive: () => state.ownerAlive },
    ports,
  );
  onTestFinished(() => host.dispose());
  // The host is told directly, so the tests do not depend on when the file watcher fires.
  const announce = (...values: Parameters<typeof build>): void => {
    state.descriptor = build(...values);
    host.changed();
  };
  const answered = (receipt: object) => vi.waitFor(() => expect(receiptIn(directory)).toMatchObject(receipt), 10_000);
  return { host, state, announce, answered };
}

// The gate holds the first link while revisions 2 and 3 arrive, and both only mark the host as
// dirty. When it opens, the check finds that revision 1 is out of date, and the next turn reads
// the descriptor afresh. So revision 2 is never linked.
test('revisions that come during a turn give one more turn, for the newest', async () => {
  const { host, state, announce, answered } = session();
  const gate = Promise.withResolvers<void>();
  state.gate = gate.promise;
  host.start();
  announce(2);
  announce(3);
  gate.resolve();
  await answered({ revision: 3, status: 'applied' });
  expect(state.steps).toEqual(['link 1', 'link 3']);
});

// Revision 3 leaves no link step because its digest fails before the link. Revision 2 was
// installed although its runtime failed, so the end disables it. The last receipt names revision
// 1, the last that was applied.
test('another build than announced, and one that fails in a window, are refused; the owner’s end cleans up', async () => {
  const { host, state, announce, answered } = session();
  host.start();
  await answered({ revision: 1, status: 'applied' });
  state.report = { complete: true, windows: [{ notes: 'failed' }] };
  announce(2);
  await answered({ revision: 2, status: 'refused', message: 'plugin_dev_runtime_release_refused' });
  announce(3, 'something else');
  await answered({ revision: 3, status: 'refused', message: 'plugin_dev_artifact_digest_refused' });
  // The drain at the end now reports incomplete. The package is disabled all the same, and the
  // last receipt is a refusal.
  state.report = { complete: false, windows: [] };
  state.ownerAlive = false;
  host.checkOwner();
  await answered({ revision: 1, status: 'refused', message: 'plugin_dev_cleanup_incomplete' });
  // Polled, because the quit follows the receipt that was just awaited.
  await expect.poll(() => state.steps).toEqual(['link 1', 'link 2', 'disable', 'quit']);
});

test('a session that closes does not wait for a link that waits for a person', async () => {
  const { host, state, answered } = session();
  // This link never settles. The turn can end only because closing rejects the promise that the
  // host races against it.
  state.gate = new Promise(() => undefined);
  host.start();
  state.descriptor = { ...state.descriptor, status: 'closed' };
  host.changed();
  await answered({ revision: 1, status: 'closed' });
});

// The letters differ in size as JSON in UTF-8: one byte, two bytes, and six for the escaped
// control character. So 5000 of them take 5000, 10000 or 30000 bytes, and a limit in bytes keeps
// fewer of the larger ones.
test.each([
  ['a', 4096],
  ['я', 4000],
  ['\u0001', 1300],
])('a long message of %j is cut until the receipt fits', async (letter, atLeast) => {
  const directory = makeFolder({});
  await publishReceipt(
    directory,
    { sessionId: randomUUID(), revision: 1, status: 'refused', message: letter.repeat(5000) },
    () => undefined,
  );
  expect(receiptIn(directory).message.length).toBeGreaterThanOrEqual(atLeast);
});

test('the inventory digest is that of the sorted lines, and refuses what no package holds', () => {
  const [a, b] = [
    { path: 'B.js', sha256: sha256('a') },
    { path: 'a.js', sha256: sha256('b') },
  ];
  // The rows go in reversed, and "B.js" is still expected first, as capitals sort before small
  // letters by code unit.
  expect(pluginArtifactInventoryDigest([b, a])).toBe(`sha256:${sha256(`${a.sha256}  B.js\n${b.sha256}  a.js\n`)}`);
  // In turn: a backslash, the inventory's own name, a path out of the folder, and a path that the
  // other row already has.
  for (const bad of ['a\\b', 'package-inventory.json', '../x', a.path]) {
    expect(() => pluginArtifactInventoryDigest([a, { ...b, path: bad }])).toThrow('plugin_artifact_inventory_invalid');
  }
});
