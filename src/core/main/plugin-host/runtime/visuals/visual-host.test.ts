/*
 * Runs a whole `PluginVisualHost` against a fake shell and a test clock, with one package that
 * declares one visual. `setUp` builds the host and records what it sends out: events to the
 * window, staged render output, and the messages each page hears on its port. The tests then play
 * the page's side by posting on that port, and read the records. Time moves only by
 * `clock.advance` for the host's limits and deadlines, while `expect.poll` waits for work that
 * settles asynchronously. Every test has its own host, which is disposed when the test finishes.
 */
import { createHash } from 'node:crypto';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { VisualEvent } from '#contracts/shared/channels/plugins/visuals.ts';
import type { Port } from '#contracts/shared/shell/index.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import type { FakeHiddenPage, FakeView } from '#shell/fake/fake-isolated-pages.ts';
import { FakeShell } from '#shell/fake/fake-shell.ts';
import type { VisualCaller, VisualDecoder, VisualHostPorts } from './contract.ts';
import { PRESENTATION_TIMEOUT_MS, VISUAL_SESSION_LIMITS as LIMITS } from './limits.ts';
import { visualPartition } from './session-policy.ts';
import { PluginVisualHost } from './visual-host.ts';

type Message = Record<string, any>;

const ORIGIN = 'vorn-plugin-visual://sample.charts';
/**
 * 67 bytes long, so it fits both limits of 100 in the contract below.
 */
const SVG = '<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"></svg>';
const CONTRACT = JSON.stringify({
  model: { type: 'integer' },
  resources: { note: { mediaTypes: ['image/svg+xml'], maxBytes: 100 } },
  events: {
    move: { payload: { type: 'integer' }, latencyClass: 'continuous' },
    pick: { payload: { type: 'integer' }, latencyClass: 'commit', allowedActionSlots: ['clipboard'] },
  },
  render: {
    svg: { input: { type: 'integer' }, output: { mediaType: 'image/svg+xml', maxBytes: 100, deadlineMs: 1000 } },
  },
});
/**
 * Taken over the exact text that `readAsset` returns for `gauge.json`; a single added space is
 * enough to break it, which one refusal test uses.
 */
const contractDigest = `sha256:${createHash('sha256').update(CONTRACT).digest('hex')}`;
/**
 * `page.html` and `look.css` are both package data, yet only the stylesheet may be served;
 * `main.js` is there as a file that a page must not get. The cast is needed because this is just a
 * part of a manifest.
 */
const MANIFEST = {
  id: 'sample.charts',
  main: 'main.js',
  build: { packageData: ['page.html', 'look.css'] },
  contributes: {
    visuals: [{ id: 'gauge', entry: 'gauge.html', contract: 'gauge.json', contractDigest, maxInstances: 2 }],
  },
} as unknown as PluginManifest;
const caller: VisualCaller = {
  windowId: 'w',
  pluginId: 'sample.charts',
  installationId: 'i',
  generation: 1,
  assertCurrent() {},
};
const bounds = { x: 0, y: 0, width: 100, height: 100 };
const note = { note: { handle: 'h', revision: 'r' } };

/**
 * `changes` is spread last over the ports, so a test replaces just the port it is about.
 */
async function setUp(changes: Partial<VisualHostPorts> = {}) {
  const [shell, clock] = [new FakeShell(), createTestClock()];
  shell.registerSchemes(['vorn-plugin-visual']);
  await shell.ready();
  const window = shell.createWindow({ bounds, minimum: bounds, background: '#000', title: '', page: {} });
  await window.page.load('file:///index.html');
  const events: VisualEvent[] = [];
  const staged: string[] = [];
  const pages: { page: FakeView | FakeHiddenPage; heard: Message[]; port?: Port }[] = [];
  // Has to wrap a page at its creation, before the host hands over the port, or the first messages
  // would be missed. Pages are listed in the order of their creation.
  function follow<Page extends FakeView | FakeHiddenPage>(page: Page): Page {
    const entry: (typeof pages)[number] = { page, heard: [] };
    page.onDelivery((_value, [port]) => {
      port!.onMessage((message) => entry.heard.push(message as Message));
      port!.start();
      entry.port = port!;
    });
    pages.push(entry);
    return page;
  }
  const host = new PluginVisualHost({
    shell: {
      session: (name) => shell.session(name),
      channel: () => shell.channel(),
      createPage: (options) => follow(shell.createPage(options)),
    },
    clock,
    bridgeScript: 'bridge.js',
    createView: (_windowId, options) => follow(window.createView(options)),
    manifest: () => MANIFEST,
    // Finds a file for every path. A 404 in a test therefore comes from the rules on paths and
    // kinds, not from a missing file.
    readAsset: async (_id, path) => Buffer.from(path === 'gauge.json' ? CONTRACT : path),
    readResource: async () => Buffer.from(SVG),
    workbenchPid: async () => 1,
    deliver: (_windowId, event) => void events.push(event),
    decoder: null,
    stage: {
      beginGenerated: () => 'ticket',
      // The fifth argument holds the bytes of a chunk; they are kept as text so that a test can
      // compare them with the expected output.
      appendGenerated: (...values) => void staged.push(Buffer.from(values[4]).toString()),
      sealGenerated: () => note.note,
      abortGenerated: vi.fn(),
    },
    ...changes,
  });
  onTestFinished(() => host.dispose());
  const ask = (props: object = {}) =>
    host.open(caller, {
      viewId: 'v',
      bounds,
      props: { visualId: 'gauge', model: 1, modelRevision: 1, accessibleLabel: 'Gauge', ...props },
    });
  async function open(props?: object) {
    const answer = await ask(props);
    if (!answer.ok) throw new Error(answer.code);
    // The page just opened is the last in the list, which holds only while openings are awaited
    // one after another.
    const [{ sessionId }, entry] = [answer, pages.at(-1)!];
    host.bounds(caller, sessionId, bounds, true);
    // Waits for three messages, the presentation among them; `settle` would find no frame to
    // answer without it.
    await expect.poll(() => entry.heard.length).toBe(3);
    let sequence = 0;
    // `more` is spread last and can replace the sequence or the whole payload. The counter
    // advances even then, so the next ordinary event still has a fresh number.
    const emit = (eventId: string, payload: unknown, more: object = {}): void =>
      entry.port!.post({
        type: 'event',
        sequence: ++sequence,
        payload: { eventId, baseModelRevision: 1, payload },
        ...more,
      });
    /** Waits until the host has heard all that was sent before. */
    async function settle(): Promise<void> {
      // Answers the newest presentation. The wait ends at any event with a status, so once one is
      // recorded a later call no longer waits.
      const { frameId, revision } = entry.heard.findLast(({ type }) => type === 'presentation')!;
      entry.port!.post({ type: 'presented', sessionId, revision, frameId });
      await expect.poll(() => events.some(({ status }) => status)).toBe(true);
    }
    return { ...entry, sessionId, emit, settle };
  }
  const payloads = () => events.filter(({ status }) => !status).map(({ payload }) => (payload as Message)['payload']);
  return { host, clock, events, pages, staged, ask, open, payloads };
}

test('a partition is named by the digest of its parts', () => {
  // A fixed value, so that a change in how the parts are joined, hashed or shortened is noticed.
  expect(visualPartition('p', 'v', 1)).toBe('vorn-visual-546f2272558fade884bc224505e15065');
});

test.each<[string, Partial<VisualHostPorts>, object]>([
  ['visual_absent', { manifest: () => null }, {}],
  ['visual_undeclared', {}, { visualId: 'other' }],
  ['visual_contract_digest', { readAsset: async () => Buffer.from(`${CONTRACT} `) }, {}],
  ['visual_model_mismatch', {}, { model: 'high' }],
  ['visual_resource_too_large', { readResource: async () => 'too-large' }, { resources: note }],
  ['visual_resource_media_mismatch', { readResource: async () => Buffer.from('text') }, { resources: note }],
  ['visual_session_start_failed', { createView: () => null }, {}],
  ['visual_not_isolated', { workbenchPid: async () => null }, { resources: note }],
])('an opening that is refused with %s leaves nothing', async (code, changes, props) => {
  const { ask, host, pages } = await setUp(changes);
  expect(await ask(props)).toMatchObject({ ok: false, code });
  // A page is kept by the filter if it ever got a port, or else if it still lives. The empty list
  // thus proves that no port was handed out and that each page made on the way was destroyed.
  expect([host.slots.size(), pages.filter(({ page, port }) => port ?? !page.destroyed)]).toEqual([0, []]);
});

test("a page gets its package's own files and its own slots, and nothing else", async () => {
  const { open, host } = await setUp();
  const [first, second] = [await open({ resources: note }), await open({ resources: note })];
  // The page hears an address in the form it can load; its path is put back on the plugin's origin
  // so that the request can be made directly.
  const slot = `${ORIGIN}${new URL(first.heard[0]!['resources'].note).pathname}`;
  const statusOf = async (url: string, { page } = first) => (await page.request(url))?.status;
  // Two servable files come first. Then follow a file of the wrong kind, an executable one listed
  // as data, an encoded climb out of a folder, a query, a malformed escape and an empty path.
  const paths = ['gauge.html', 'look.css', 'main.js', 'page.html', 'a%2F..%2Fgauge.html', 'gauge.html?x', '%E0', ''];
  expect(await Promise.all(paths.map((path) => statusOf(`${ORIGIN}/${path}`)))).toEqual([
    200, 200, 404, 404, 404, 404, 404, 404,
  ]);
  // Same package and same visual, but the second page has another partition, so the first one's
  // slot is 404 there.
  expect([await statusOf(slot), await statusOf(slot, second)]).toEqual([200, 404]);
  // Undefined rather than 404: the request gets no response at all, since the session's filter
  // admits the package's own origin only.
  expect(await statusOf('vorn-plugin-visual://other.plugin/gauge.html')).toBeUndefined();
  host.close(caller, first.sessionId);
  expect(host.slots.size()).toBe(1);
});

test.each([
  ['its window lets go', (host: PluginVisualHost) => host.release('w')],
  ['its package is revoked', (host: PluginVisualHost) => host.revoke('sample.charts')],
  ['its process dies', (_host: PluginVisualHost, page: FakeView | FakeHiddenPage) => page.lose()],
])('an instance is free again when %s, and to nobody else before', async (_, end) => {
  const { open, ask, host } = await setUp();
  // Two openings fill the contract's `maxInstances` of 2, so any place freed by mistake would show
  // in the next `ask`.
  const [first] = [await open(), await open()];
  // None of these calls may free a place: one comes from another window, one names another
  // package, and one revokes generation 2 while the sessions belong to generation 1.
  host.close({ ...caller, windowId: 'other' }, first.sessionId);
  host.release('w', 'other.plugin');
  host.revoke('sample.charts', 2);
  const stranger = { ...caller, pluginId: 'other.plugin' };
  expect(host.model(stranger, first.sessionId, { model: 2, modelRevision: 2 })).toEqual({
    ok: false,
    code: 'visual_session_unknown',
  });
  expect(await ask()).toMatchObject({ code: 'visual_session_instance_limit' });
  end(host, first.page);
  expect([first.page.destroyed, (await ask()).ok]).toEqual([true, true]);
});

test('only a fresh marker unlocks slots, and what is forged, stale or repeated is dropped', async () => {
  const { open, events } = await setUp();
  const { emit, settle, sessionId } = await open();
  const marker = { nonce: 'n', sessionId, viewKey: sessionId, modelRevision: 1, kind: 'pointer', spent: false };
  // The first use of the marker gives the action slot. The same nonce again, and a marker of
  // another session, still deliver their events but with no slots.
  emit('pick', 1, { marker });
  emit('pick', 2, { marker });
  emit('pick', 3, { marker: { ...marker, nonce: 'm', sessionId: 'other' } });
  // This and the next three are dropped entirely: a sequence already used, a payload of the wrong
  // type, a base revision of 0 where the model is at 1, and a field that an event may not have.
  emit('pick', 4, { sequence: 2 });
  emit('pick', 'five');
  emit('pick', 6, { payload: { eventId: 'pick', baseModelRevision: 0, payload: 6 } });
  emit('pick', 7, { payload: { eventId: 'pick', baseModelRevision: 1, payload: 7, sessionId } });
  await settle();
  expect(events.map(({ status, actionSlots }) => status ?? actionSlots)).toEqual([
    ['clipboard'],
    [],
    [],
    'prepared',
    'presented',
  ]);
});

test('a fast drag ends at its last position, and commits keep their order', async () => {
  const { open, clock, payloads } = await setUp();
  const { emit, settle } = await open();
  // Counts up from `from`: `upTo(3, 100)` gives 100, 101, 102. Commits start at 100 to be told
  // apart from positions 0 to 62.
  const upTo = (count: number, from = 0): number[] => Array.from({ length: count }, (_, index) => from + index);
  const commits = upTo(LIMITS.commitEventsPerSecond + 2, 100);
  for (const position of upTo(63)) emit('move', position);
  for (const commit of commits) emit('pick', commit);
  await settle();
  // Positions 0 to 59 get through at once and the last two commits wait. Of the waiting positions
  // 60, 61 and 62 only the newest is kept, as the check after the clock's step shows.
  expect(payloads()).toEqual([...upTo(60), ...commits.slice(0, -2)]);
  await clock.advance(1100);
  expect(payloads().slice(-3)).toEqual([62, ...commits.slice(-2)]);
});

test('a model is checked, steps forward only, and outdates the events that wait', async () => {
  const { open, host, clock, payloads } = await setUp();
  const { emit, settle, sessionId, heard } = await open();
  // The `<=` sends one commit more than a second allows, so exactly one is left waiting when the
  // model changes.
  for (let index = 0; index <= LIMITS.commitEventsPerSecond; index += 1) emit('pick', index);
  await settle();
  const commit = (model: unknown, modelRevision: number) => host.model(caller, sessionId, { model, modelRevision });
  // Repeating revision 1 with the same model is accepted, with another model it is stale. The
  // refused `'x'` does not use up revision 2, which the last call then takes.
  expect([commit(1, 1), commit(2, 1), commit('x', 2), commit(2, 2)].map((answer) => answer.ok || answer.code)).toEqual([
    true,
    'visual_model_revision_stale',
    'visual_model_mismatch',
    true,
  ]);
  await clock.advance(1100);
  // The second has passed, but the waiting event was based on revision 1 and is dropped, so the
  // count stays at the limit.
  expect(payloads()).toHaveLength(LIMITS.commitEventsPerSecond);
  await expect.poll(() => heard.filter(({ type }) => type === 'model').map(({ model }) => model)).toEqual([1, 2]);
});

test.each(['visual_event_rate_exceeded', 'visual_presentation_timeout'])('a page ends with %s', async (code) => {
  const { open, events, clock } = await setUp();
  const { emit, page } = await open();
  // The page never answers its presentation in this case; in the other it sends 200 commits
  // without a pause.
  if (code === 'visual_presentation_timeout') await clock.advance(PRESENTATION_TIMEOUT_MS);
  else for (let index = 0; index < 200; index += 1) emit('pick', index);
  await expect.poll(() => events.at(-1)).toMatchObject({ status: 'failed', payload: { code } });
  expect(page.destroyed).toBe(true);
});

/**
 * The form in which the decoder returns the picture, 62 bytes long. It differs from `SVG`, so a
 * test can tell that the decoder's output is staged and not the page's own.
 */
const CLEAN = SVG.replace('></svg>', '/>');
/**
 * Answers the picture in two parts, the first 10 bytes and then the rest. The stated `outputBytes`
 * can differ from the real total: 62 is accepted, 63 is refused.
 */
const inParts =
  (outputBytes: number): VisualDecoder =>
  async ({ operation }) => ({
    ok: true,
    facts: { parts: 2, outputBytes, token: 't' },
    bytes: Buffer.from(operation === 'blob.part' ? CLEAN.slice(10) : CLEAN.slice(0, 10)),
  });

test.each<[string, VisualDecoder | null, string | null]>([
  [CLEAN, inParts(CLEAN.length), SVG],
  ['visual_render_too_large', inParts(CLEAN.length + 1), SVG],
  ['visual_render_too_large', inParts(CLEAN.length), SVG.padEnd(101)],
  ['visual_render_media_mismatch', inParts(CLEAN.length), '%PDF-1.4'],
  ['visual_render_unverified', null, SVG],
  ['visual_render_too_many_pixels', async () => ({ ok: false, code: 'decode_pixels_exceeded' }), SVG],
  ['visual_render_deadline_exceeded', null, null],
])('a render ends as %s, and its page with it', async (expected, decoder, output) => {
  const { host, pages, staged, clock } = await setUp({ decoder });
  const rendered = host.render(caller, { visualId: 'gauge', operationId: 'svg', input: 1 });
  await expect.poll(() => pages[0]?.heard.length).toBe(1);
  const { port, heard, page } = pages[0]!;
  const { jobId } = heard[0]!;
  // Passes the contract's `deadlineMs` of 1000 before anything is sent, so the chunk below comes
  // too late.
  if (output === null) await clock.advance(1000);
  port!.post({ type: 'render-chunk', jobId, sequence: 0, bytes: new TextEncoder().encode(output ?? '') });
  port!.post({ type: 'render-end', jobId, chunks: 1 });
  const answer = await rendered;
  // A success contributes the staged text and a failure its code. Had a failed render staged
  // anything as well, the joined text would not match.
  expect([answer.ok ? '' : answer.code, ...staged].join('')).toBe(expected);
  await expect.poll(() => page.destroyed).toBe(true);
});

test('a revocation ends a render', async () => {
  const { host, pages } = await setUp();
  const rendered = host.render(caller, { visualId: 'gauge', operationId: 'svg', input: 1 });
  // The job must have reached the page first, so that the revocation meets a render under way and
  // not one still starting.
  await expect.poll(() => pages[0]?.heard.length).toBe(1);
  host.revoke('sample.charts');
  expect(await rendered).toMatchObject({
    code: 'visual_render_aborted',
    detail: 'the package was revoked while it rendered',
  });
});
