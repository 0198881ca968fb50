/*
 * Exercises the container pages against a fake shell: what an origin answers, how a container gets
 * ready, ends and is retired, who may open developer tools, and which budget profiles are refused.
 * `start` makes a fresh shell with one spawned container, whose fake page answers the delivered
 * bootstrap as a loader would. A test then acts on the page or the container and reads the effect
 * from the container's promises and the collected reasons. The retirement table switches to fake
 * timers, but only after its container is ready.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { PLUGIN_CONTAINER_SCHEME } from '#contracts/plugin-api/workers/runtime-graph.ts';
import { FakeShell } from '#shell/fake/fake-shell.ts';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import { digestOf } from '../assets/pinned-reads.ts';
import { checkPluginContainerBudgetProfile, pluginContainerBudgetProfile } from './budget-profile.ts';
import type { PluginContainerPagePorts } from './container-page.ts';
import { PluginContainerPages } from './container-pages.ts';
import { pluginContainerRequestAllowed } from './container-session.ts';
import { createPluginContentsRetirement } from './contents-retirement.ts';
import { PLUGIN_CONTENTS_CLOSE_GRACE_MS } from './limits.ts';
import { pluginContainerDevToolsAllowed } from './page-settings.ts';
import { RUNTIME_FILE, runtimesOf, spawnSpec } from './testing.ts';

const RUNTIME = 'export const runtime = 1;';
/**
 * The entry's path below is derived from these three values, so a changed source also changes the
 * path that must be asked for.
 */
const SESSION = { sessionId: crypto.randomUUID(), generation: 'b'.repeat(32), source: 'export const entry = 1;' };
const ENTRY = `/entry/${SESSION.sessionId}/${SESSION.generation}/${digestOf(SESSION.source)}.mjs`;
const WORKER = `/runtime/worker/${digestOf(RUNTIME)}.mjs`;

// Runs after a failed test too, so fake timers can't leak into the next one.
afterEach(() => vi.useRealTimers());

/**
 * `announcement` replaces fields of the loader's answer and `ports` those of the pages; without
 * either, the start succeeds.
 */
async function start(announcement: object = {}, ports: Partial<PluginContainerPagePorts> = {}) {
  const shell = new FakeShell();
  shell.registerSchemes([PLUGIN_CONTAINER_SCHEME]);
  await shell.ready();
  // Set before the spawn, so that it is there when the page is made. The answer echoes the
  // bootstrap, which makes its nonce and container ID fit unless `announcement`, spread last,
  // replaces them.
  shell.onPage((page) =>
    page.onDelivery((bootstrap, [port]) =>
      port?.post({ ...(bootstrap as object), type: 'loader-ready', ...announcement }),
    ),
  );
  const runtimeDirectory = temporaryFolder();
  // The same text goes into the file and into the records, so their digest and length fit.
  writeFileSync(join(runtimeDirectory, RUNTIME_FILE), RUNTIME);
  const runtimes = runtimesOf(RUNTIME);
  const pages = new PluginContainerPages({
    shell,
    loader: 'loader.js',
    runtimeDirectory,
    runtimes,
    linkageViolation: () => null,
    ...ports,
  });
  const spec = spawnSpec();
  const container = pages.spawn(spec);
  // A list and not a flag, so that a test can tell one report from two or none.
  const reasons: string[] = [];
  container.onGone((reason) => reasons.push(reason));
  return {
    shell,
    pages,
    spec,
    container,
    reasons,
    page: shell.pages[0]!,
    origin: `${PLUGIN_CONTAINER_SCHEME}://${spec.host}`,
  };
}

// The last row turns the first letter of the digest into `A`. The lookahead lets only hex digits
// stand between the match and `.mjs`, so no letter of `runtime` or `worker` is hit.
test.each([
  ['/', true],
  [WORKER, true],
  [ENTRY, true],
  [`/feature/${SESSION.sessionId}/${SESSION.generation}/one.mjs`, true],
  ['', false],
  ['/?query', false],
  ['/other.mjs', false],
  [`${ENTRY}?query`, false],
  [WORKER.replace(/[a-f](?=[0-9a-f]*\.mjs)/, 'A'), false],
])('the path «%s» is one of an origin: %s', (path, isAllowed) => {
  expect(pluginContainerRequestAllowed(`${PLUGIN_CONTAINER_SCHEME}://${'a'.repeat(32)}${path}`)).toBe(isAllowed);
  // An upper-case host is refused with every path, also with those that are fine on a lower-case
  // one.
  expect(pluginContainerRequestAllowed(`${PLUGIN_CONTAINER_SCHEME}://${'A'.repeat(32)}${path}`)).toBe(false);
});

describe('a container', () => {
  test('gets only what is published for it now', async () => {
    const { container, page, origin } = await start();
    expect(await container.ready).toBe(page.pid);
    const runtime = await page.request(origin + WORKER);
    expect([String(runtime?.body), runtime?.headers['cache-control']]).toEqual([
      RUNTIME,
      expect.stringContaining('immutable'),
    ]);
    // A wrong method on a published address gets a 404, while an address that isn't published gets
    // `null`, no response at all.
    expect((await page.request(origin + WORKER, 'POST'))?.status).toBe(404);
    // A well-formed entry before its publication, the right path on another host, and another
    // scheme.
    for (const url of [
      origin + ENTRY,
      `${PLUGIN_CONTAINER_SCHEME}://${'a'.repeat(32)}${WORKER}`,
      'https://example.com/',
    ])
      expect(await page.request(url)).toBeNull();

    const withdraw = container.publishSession(SESSION);
    const entry = await page.request(origin + ENTRY);
    // Unlike the runtime, an entry can be withdrawn, and a stored copy would outlive that.
    expect([String(entry?.body), entry?.headers['cache-control']]).toEqual([SESSION.source, 'no-store']);
    withdraw();
    expect(await page.request(origin + ENTRY)).toBeNull();

    // Not awaited, so that the kill overtakes it: a request under way still gets an answer, a bare
    // 404, and one made afterwards gets `null`.
    const inFlight = page.request(origin + WORKER);
    container.kill();
    expect(await inFlight).toEqual({ status: 404, headers: {} });
    expect(await page.request(`${origin}/`)).toBeNull();
  });

  test('that dies tells why once, and is retired', async () => {
    const { container, page, reasons, pages, spec } = await start();
    await container.ready;
    page.lose('oom');
    await container.stopped;
    // After the end `ping` answers `undefined`, but `post` throws, so a caller must expect both.
    expect([reasons, page.destroyed, container.ping()]).toEqual([['oom'], true, undefined]);
    expect(() => container.post({})).toThrow('gone');
    expect(await pages.inspectPluginContainerContainmentForSmoke(spec.containerId)).toBeNull();
    expect(pages.stallPluginContainerForSmoke(spec.containerId)).toBe(false);
  });

  // Each row spoils one field of an otherwise right answer. In the last one the type is wrong: the
  // string "true" is not the boolean.
  test.each([{ nonce: 'c'.repeat(32) }, { containerId: crypto.randomUUID() }, { sandboxed: 'true' }])(
    'whose loader announces %o never gets ready',
    async (announcement) => {
      const { container, reasons } = await start(announcement);
      await expect(container.ready).rejects.toThrow('did not announce');
      await container.stopped;
      expect(reasons).toHaveLength(1);
    },
  );

  test('that is killed while it starts is not reported as gone', async () => {
    const { container, reasons } = await start();
    container.kill();
    await expect(container.ready).rejects.toThrow();
    await container.stopped;
    // The host asked for this end itself, so `onGone` stays silent; only the rejected `ready`
    // tells whoever waits for the start.
    expect(reasons).toEqual([]);
  });

  test('under development opens its tools once, and closes them with itself', async () => {
    // The default spec is that of a dedicated plugin, so what is lacking here is the `development`
    // port.
    expect((await start()).container.inspect).toBeUndefined();
    const tools = { allows: () => false, open: vi.fn(), dispose: vi.fn() };
    const { container } = await start(
      {},
      { development: { inspectionAllowed: () => true, createInspection: () => tools } },
    );
    await container.ready;
    container.inspect?.();
    container.inspect?.();
    container.kill();
    expect([tools.open.mock.calls.length, tools.dispose.mock.calls.length]).toEqual([1, 1]);
  });
});

// Every row after the first changes one condition of the allowed case. Only the last is refused by
// the callback; the others are refused before it is asked.
test.each([
  [false, {}, true],
  [true, {}, false],
  [false, { product: true }, false],
  [false, { logicalProduct: true }, false],
  [false, { containment: 'standard' }, false],
  [false, { pluginId: 'other' }, false],
])('developer tools with packaged %s and %o: %s', (packaged, changes, isAllowed) => {
  expect(pluginContainerDevToolsAllowed(packaged, spawnSpec(changes), (id) => id === 'sample')).toBe(isAllowed);
});

// A page that closes needs no grace time. One that must be crashed uses up the first, 3,000 ms,
// and one that survives the crash also the second, so it fails after 6,000 ms.
test.each([
  ['close', 0, 'stopped'],
  ['crash', 1, 'stopped'],
  ['nothing', 2, 'plugin_container_destroy_failed'],
] as const)(
  'the retirement of a page that ends by %s settles after %i grace times',
  async (endsBy, graces, expected) => {
    const { container, page } = await start();
    await container.ready;
    // Only now, so that the start runs on real timers, and only these two functions, so that
    // everything else keeps its pace.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    page.endsBy = endsBy;
    let outcome = 'waits';
    container.stopped.then(
      () => (outcome = 'stopped'),
      (error: Error) => (outcome = error.message),
    );
    container.kill();
    for (let grace = 0; grace < graces; grace++) {
      // Stops one millisecond short, at 2,999 and then at 5,999 ms, to show that the retirement
      // doesn't settle early.
      await vi.advanceTimersByTimeAsync(PLUGIN_CONTENTS_CLOSE_GRACE_MS - 1);
      expect(outcome).toBe('waits');
      await vi.advanceTimersByTimeAsync(1);
    }
    // Lets promise callbacks that are still due run, which matters most for the row without a
    // grace time, where the loop does nothing. The timer count then shows that no timer is left
    // behind.
    await vi.advanceTimersByTimeAsync(0);
    expect([outcome, vi.getTimerCount()]).toEqual([expected, 0]);
  },
);

test('a page that refuses to close is crashed at once, and only once; one that is destroyed needs nothing', async () => {
  // `expect.unreachable` throws, which is the refusal. `on` never calls its listener, so no event
  // confirms the crash either and `stopped` must reject.
  const page = { destroyed: false, on: () => () => {}, close: () => expect.unreachable(), crash: vi.fn() };
  const retirement = createPluginContentsRetirement(page);
  // The second call answers the same promise and doesn't start another attempt.
  expect(retirement.close()).toBe(retirement.close());
  await expect(retirement.stopped).rejects.toThrow('plugin_container_destroy_failed');
  // The copy shares the `crash` mock, so the single call counted below is that of the first page.
  await createPluginContentsRetirement({ ...page, destroyed: true }).close();
  expect(page.crash).toHaveBeenCalledOnce();
});

describe('a budget profile', () => {
  const profile = pluginContainerBudgetProfile('linux');
  const { product } = profile.domains;

  test('may lack a cold start', () => expect(pluginContainerBudgetProfile('darwin').coldStartMs).toBeNull());

  // The changes are laid over the profile one level deep: `domains` is replaced as a whole, which
  // is why `package` is missing in the row that gives only `product`. The first row has two faults
  // and shows that `warmUpMs` is checked first. In the last, soft equals hard, which is already
  // too high.
  test.each([
    [{ warmUpMs: 0, ratified: 1 }, '.warmUpMs is invalid'],
    [{ responsiveness: undefined }, '.responsiveness.pingIntervalMs is invalid'],
    [{ coldStartMs: undefined }, '.coldStartMs is invalid'],
    [{ ratified: 'yes' }, '.ratified is invalid'],
    [{ testMachineClass: undefined }, ': a ratified profile names its test machine'],
    [{ ratified: false }, ': an unratified profile says why'],
    [{ domains: { product } }, '.package.cpuSoftPercent is invalid'],
    [
      { domains: { product: { ...product, cpuSoftPercent: product.cpuHardPercent } } },
      '.product: a soft threshold must be below its hard one',
    ],
  ])('with %o is refused', (changes, text) => {
    expect(() => checkPluginContainerBudgetProfile('linux', { ...profile, ...changes })).toThrow(
      `plugin container budget linux${text}`,
    );
  });
});
