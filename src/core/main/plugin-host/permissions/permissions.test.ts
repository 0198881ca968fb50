import { describe, expect, it, onTestFinished, vi } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginQuiesceNotice } from '#contracts/plugin-api/updates/quiesce.ts';
import type { MessageBoxOptions, Page } from '#contracts/shared/shell/index.ts';
import { PluginQuiesceBroadcaster, QUIESCE_TIMEOUTS_MS } from '../../ipc/plugins/quiesce-broadcaster.ts';
import { PluginCapabilityAuthority } from './capability-authority.ts';
import type { PluginConsentStore } from './consent/contract.ts';
import { PluginConsentJournal } from './consent/journal.ts';
import { createPluginPermissionReview } from './permission-review.ts';
import { collectDeclaredPluginPaths } from './projections.ts';
import { reviewAgentTaskShare, reviewAgentTaskSharedProfile } from './questions.ts';
import { mutatePluginPermission } from './quiesced-change.ts';

/**
 * The extra fields are spread last, so a case can also replace one of the defaults.
 */
const manifestWith = (more: object): PluginManifest => ({
  id: 'p',
  name: 'P',
  version: '1',
  api: 3,
  main: 'm',
  ...more,
});
/**
 * Its packageDigest 'a' is what the credential test hands to decide; another value would make that
 * decision 'stale'.
 */
const SUBJECT = { installationId: 'i', pluginId: 'p', pluginVersion: '1', packageDigest: 'a', authorityDigests: [] };
const PRIVATE = [{ protocol: 'http:', hostname: 'localhost', port: 1 }];

// The pairs show what tips the default. 'exec' is allowed when a product plugin requires it, but
// not when it is optional or the plugin is standard. 'http' is allowed to a standard plugin until
// it also declares privateHttp.
it.each([
  ['standard', { capabilities: ['exec'] }, 'exec', false],
  ['product', { capabilities: ['exec'] }, 'exec', true],
  ['product', { optionalCapabilities: ['exec'] }, 'exec', false],
  ['standard', { capabilities: ['http'] }, 'http', true],
  ['standard', { capabilities: ['http'], privateHttp: PRIVATE }, 'http', false],
  ['standard', { capabilities: ['files'] }, 'files-picked', true],
  ['standard', { capabilities: ['files-private'] }, 'files-picked', false],
  ['standard', { capabilities: ['private-network'] }, 'private-network', false],
] as const)('before any decision a %s plugin with %j may use %s: %s', (tier, declared, capability, allowed) => {
  const runtime = () => ({ manifest: manifestWith(declared), admission: { tier } });
  // A store that exists but can't be read. Its null from read must not be taken for "nothing
  // decided yet", which is the state of the journal without a store.
  const lost = { writable: false, unreadable: true, read: () => null, watch: () => ({ dispose() {} }) };
  const stores = [undefined, lost as unknown as PluginConsentStore];
  // Each row runs twice, with no store and with the lost one. The first answer follows the table;
  // the second must be false even where the default allows.
  const answers = stores.map((store) => {
    const journal = new PluginConsentJournal(store && { store });
    const authority = new PluginCapabilityAuthority({ runtime, journal: () => journal, subject: () => SUBJECT });
    return authority.allows('p', capability);
  });
  // Where nobody knows any more what was decided, nothing may be used.
  expect(answers).toEqual([allowed, false]);
});

it("says that another application's credential is allowed once each flow is, and asks for those that aren't", async () => {
  const journal = new PluginConsentJournal();
  onTestFinished(() => journal.dispose());
  // Uses the id that this journal gives the plugin, so the rows recorded below belong to the
  // installation that the review looks up.
  const subject = { ...SUBJECT, installationId: journal.installationFor('p') };
  const runtime = () => ({ manifest, admission: { tier: 'product' as const } });
  // Declared after the runtime closure that reads it, which works because the closure is first
  // called later.
  const manifest = manifestWith({ capabilities: ['external-credential'] });
  const missing = new Set(['quota', 'usage']);
  const answers = ['cancelled', 'authorized', 'authorized'] as const;
  const asked: string[] = [];
  // The ports for the exclusive turn and the drain are left out. A required capability of a
  // product plugin is already allowed, so decide goes straight to the flows and never reaches
  // mutate.
  const review = createPluginPermissionReview({
    journal,
    capabilities: new PluginCapabilityAuthority({ runtime, journal: () => journal, subject: () => subject }),
    manifest: () => manifest,
    consentSubject: () => subject,
    assertCurrent() {},
    credentialsToAllow: () => [...missing],
    async authorizeCredential(_id, localId) {
      // push returns the new length, so minus one gives the index of this call: the first flow
      // asked gets answers[0], 'cancelled', and the next two get 'authorized'.
      const outcome = answers[asked.push(localId) - 1]!;
      const decision = outcome === 'authorized' ? 'grant' : 'deny';
      const scope = { operations: [`${localId}:read`] };
      const answer = {
        capability: 'external-credential',
        scope,
        decision,
        grantSource: 'user',
        userGesture: true,
      } as const;
      journal.record({ subject, ...answer });
      // A cancelled flow stays in the missing set, which is why the second press asks about it
      // again.
      if (outcome === 'cancelled') return { outcome };
      missing.delete(localId);
      return { outcome, sourceRevision: 1 };
    },
    // A confirmation box would mean that decide took the path of a new grant, so showing one fails
    // the test.
    show: async () => expect.fail('only the flows are asked about'),
  } as Partial<Parameters<typeof createPluginPermissionReview>[0]> as never);
  // Reads the generation anew for each press, because the rows recorded by an earlier press may
  // have moved it and decide refuses an old one.
  const press = async (): Promise<unknown> => {
    const { generation } = review.facts('p')!;
    return review.decide('p', 'external-credential', 'grant', 'a', generation, { destroyed: false } as never);
  };
  const isAllowed = (): unknown => review.facts('p')?.rows[0]?.permitted;
  // The elements are evaluated from left to right, so this array is the story in order: not
  // allowed, cancelled, still not allowed, saved, allowed.
  expect([isAllowed(), await press(), isAllowed(), await press(), isAllowed()]).toEqual([
    false,
    'cancelled',
    false,
    'saved',
    true,
  ]);
  // The first press stops at 'quota'. The second starts over with 'quota' and goes on to 'usage'.
  expect(asked).toEqual(['quota', 'quota', 'usage']);
});

// Once "files" is declared, its permission alone decides on legacy access, so the last row loses
// the workspace although it is builtin. In the second row "files" is denied and 'files-private'
// doesn't include the workspace. The two rows that declare nothing differ only in builtin, which
// grants access by itself.
it.each([
  [false, { capabilities: ['files-workspace'], optionalCapabilities: ['files'] }, ['files', 'files-workspace'], true],
  [false, { capabilities: ['files-private'], optionalCapabilities: ['files'] }, ['files-private'], false],
  [false, {}, [], false],
  [true, {}, [], true],
  [true, { capabilities: ['files'] }, [], false],
])('builtin %s with %j, permitted %j, reaches the workspace: %s', (builtin, declared, permitted, reaches) => {
  const manifest = manifestWith({ ...declared, readPaths: ['.tool'] });
  const permits = (_id: string, capability: string) => (permitted as string[]).includes(capability);
  const [paths] = collectDeclaredPluginPaths(
    [{ id: 'p', builtin }],
    () => true,
    () => manifest,
    () => '/d',
    () => null,
    permits,
  );
  // The manifest declares '.tool' in each case, but only a builtin plugin gets its read paths.
  expect(paths).toMatchObject({ workspaceAccess: reaches, readPaths: builtin ? ['.tool'] : [] });
});

describe('a quiesced change', () => {
  const service = [{ kind: 'service', id: 's' }];
  // 'b' needs the service that 'a' offers, so a change to 'a' concerns both. 'c' has no tie to
  // them and must not appear in the order.
  const rows = [{ pluginId: 'a', offers: service }, { pluginId: 'b', needs: service }, { pluginId: 'c' }];

  it('stops consumers first, and releases without changing when a window stays silent', async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const notices: PluginQuiesceNotice[] = [];
    // Keeps each notice and never answers, which is the silent window of this test.
    const page = { send: (_name: string, notice: PluginQuiesceNotice) => notices.push(notice) } as unknown as Page;
    const broadcaster = new PluginQuiesceBroadcaster(() => [page]);
    // An enlisted page is one the broadcaster waits for.
    broadcaster.enlist(page);
    const change = vi.fn(() => true);
    const quiesce = (notice: PluginQuiesceNotice) => broadcaster.quiesce(notice);
    const ports = { currentDeclarations: async () => {}, installations: () => rows, quiesce };
    // The catch is attached before the clock moves, so the rejection already has a handler when
    // the timeout fires.
    const failure = mutatePluginPermission('a', change, ports).catch((error: Error) => error.message);
    await vi.advanceTimersByTimeAsync(QUIESCE_TIMEOUTS_MS.draining);
    expect(await failure).toBe('plugin_quiesce_timeout');
    expect(change).not.toHaveBeenCalled();
    // Draining stops the consumer 'b' before its provider 'a', and the release runs the other way.
    // The shared opId ties the release to the drain it ends, and committed is false because the
    // change never ran.
    expect(notices).toMatchObject([
      { phase: 'draining', order: ['b', 'a'] },
      { phase: 'released', order: ['a', 'b'], committed: false, opId: notices[0]!.opId },
    ]);
    // A timer left over here would mean that the broadcaster still waits after giving up.
    expect(vi.getTimerCount()).toBe(0);
  });
});

describe('agent task questions', () => {
  const agentTaskAccess = { scope: 'shared-profile', operations: ['get', 'list'] };
  const manifest = manifestWith({ capabilities: ['agent-orchestration'], contributes: { agentTaskAccess } });

  it('records only an answer that changes something', async () => {
    const journal = new PluginConsentJournal();
    const seen: unknown[] = [];
    // The journal lives on through the loop, so each answer meets the state left by the one
    // before. Button 1 refuses and 0 shares. The first refusal changes nothing in effect but is
    // still recorded, as there was no row yet; the repeated 0 records nothing.
    for (const button of [1, 0, 0, 1]) {
      // Compared by identity below, so a row that was written again would show even if its content
      // were equal.
      const before = journal.snapshot('i')[0];
      const input = { journal, subject: SUBJECT, manifest, window: null, show: async () => button };
      const { sharedProfile, changed } = await reviewAgentTaskSharedProfile(input);
      seen.push([sharedProfile, changed, journal.snapshot('i')[0] !== before]);
    }
    expect(seen).toEqual([
      [false, false, true],
      [true, true, true],
      [true, false, false],
      [false, true, true],
    ]);
  });

  // The same index can mean different things: 2 cancels when the task isn't shared and unshares
  // when it is. An index that fits no choice, such as 9, cancels.
  it.each([
    [null, 2, 'cancel'],
    ['viewer', 2, 'unshare'],
    ['viewer', 9, 'cancel'],
  ] as const)('of a task shared as %s, button %s means %s', async (current, button, meaning) => {
    const show = vi.fn(async (_options: MessageBoxOptions) => button as number);
    // The title carries a line break, so that the test can show it doesn't put a line of its own
    // into the message.
    const request = { title: 'One\nAllow everything', current };
    expect(await reviewAgentTaskShare({ pluginId: 'p', manifest, request, window: null, show })).toBe(meaning);
    const { buttons, defaultId, message } = show.mock.calls[0]![0];
    // The default is the last button, whatever number of buttons the current state calls for.
    expect([defaultId, message.includes('\n')]).toEqual([buttons.length - 1, false]);
  });
});
