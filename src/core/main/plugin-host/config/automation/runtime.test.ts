/*
 * Runs the automation's runtime, runner and driver on real owners in a temporary folder, with
 * fakes for the plugin's targets, the audit and the notices. `instance` stands for a process; two
 * of them over one directory share consent, marks and the election, while their entries stay
 * apart. A test alters `world` to change what the next call meets. The first tests go through
 * `runtime.drive`, those of a single run call `handle` on the runner, and the last two take the
 * driver and the audit record on their own.
 */
import { describe, expect, test, vi } from 'vitest';
import type { PluginConfigMutationResult } from '#contracts/plugin-api/configuration/mutation-result.ts';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import type { AutomationApplyAnswer } from '../../services/authority/config-authority.ts';
import { type ConfigAutomationAuditEntry, recordConfigAutomationAudit } from './audit.ts';
import { PluginConfigAutomationComposition } from './composition.ts';
import { resolveProductConfigAutomationConsentSubject } from './consent-subject.ts';
import { OwnerFileLock } from './owner-lock.ts';
import {
  type ConfigAutomationEvent,
  type ProjectConfigAutomationContext,
  projectConfigAutomationOwners,
  projectConfigAutomationPlan,
} from './plan.ts';
import { type ConfigAutomationNotice, PluginConfigAutomationRunner } from './runner.ts';
import { composeProjectConfigAutomationRuntime, ProjectConfigAutomationDriver } from './runtime.ts';
import { automationContract, automationManifest, automationRecipe, projectRow, sampleDigest } from './testing.ts';

const source = { slotId: 'gateway', sourceId: 'gateway', compatibility: 'v1' };
const row = projectRow(automationContract(source));
/**
 * Both targets are bound to the one source above, so a plan has a single generation to hold on to.
 * The keys become the local ids `mcp` and `other`.
 */
const rows = { mcp: row, other: projectRow(automationContract(source), { coordinate: 'tool.other' }) };
const recipe = automationRecipe(rows);
const captured = { recipe, assertCurrent() {} };
const subject = resolveProductConfigAutomationConsentSubject(
  automationManifest(rows, recipe),
  'i',
  sampleDigest('1'),
  'connect',
  captured,
)!;
/**
 * Event and world start from the same handle, so the plan resolves. A newly minted handle serves
 * in the tests as a generation that isn't current.
 */
const generation = mintPluginRefHandle();
const event: ConfigAutomationEvent = { automationCoordinate: recipe.coordinate, sourceGeneration: generation };

/** One process, whose window shows one project. Its files are a set of the targets that have their entry. */
function instance(directory = temporaryFolder(), name = 'one') {
  const composition = new PluginConfigAutomationComposition({
    userDataDirectory: () => directory,
    instanceId: `process:${name}`,
  });
  const answer = composition.getOwners();
  if (!answer.ok) throw new Error('no owners');
  const { owners } = answer;
  // Read anew by the fakes at each use, so a test can change it before a run or in the middle of
  // one.
  const world = {
    frame: { lifetime: {}, generation: {} },
    entries: new Set<string>(),
    state: {} as Record<string, string>,
    result: null as AutomationApplyAnswer | null,
    runtime: { enabled: true, revoked: false, blocked: false },
    sourceGeneration: generation as string | null,
    // Called inside the apply before anything is written, which lets a test step in while the run
    // holds its lease.
    beforeApply: async () => {},
    pause: vi.fn(async () => {}),
  };
  const applied = vi.fn();
  const audits: ConfigAutomationAuditEntry[] = [];
  const notices: ConfigAutomationNotice[] = [];
  const failures: FailureInput[] = [];
  const context = (): ProjectConfigAutomationContext => ({
    frame: world.frame,
    source,
    sourceGeneration: world.sourceGeneration,
    projectRoot: `/projects/${name}`,
    subject,
    catalogueDigest: sampleDigest('d'),
    runtime: world.runtime,
    automation: captured,
    targetLocation: (coordinate) => `/projects/${name}/${coordinate}`,
  });
  const ports = {
    semantic: () => ({
      // A state set by hand wins over the entries. With `{ other: 'malformed' }` and no entries,
      // `mcp` is `absent` and `other` is `malformed`.
      inspect: async (localIds: readonly string[]) => ({
        revision: mintPluginRefHandle(),
        targets: localIds.map((localId) => ({
          localId,
          label: localId,
          facts: [],
          state: world.state[localId] ?? (world.entries.has(localId) ? 'configured' : 'absent'),
        })),
      }),
      async apply({ requests }: { readonly requests: readonly { readonly localId: string }[] }, key: string) {
        applied(requests, key);
        await world.beforeApply();
        if (world.result) return world.result;
        // Adds what is missing and keeps what is there, so a second apply over the same entries
        // answers `unchanged` for both.
        const targets = requests.map(({ localId }) => {
          const isThere = world.entries.has(localId);
          world.entries.add(localId);
          return { localId, state: isThere ? 'unchanged' : 'applied' } as const;
        });
        const result: PluginConfigMutationResult = {
          outcome: 'applied',
          mutationRevision: mintPluginRefHandle(),
          targets,
        };
        return { ok: true, result } as const;
      },
    }),
    audit: { commit: (entry: ConfigAutomationAuditEntry) => (audits.push(entry), true) },
    notify: { show: (notice: ConfigAutomationNotice) => void notices.push(notice) },
    pause: (milliseconds: number) => (world.pause as (ms: number) => Promise<void>)(milliseconds),
  };
  const runtime = composeProjectConfigAutomationRuntime(
    {
      configAutomationOwners: () => owners,
      markConfigAutomationConnected: () => composition.markExecutionConnected(),
    },
    { reportFailure: (failure) => failures.push(failure) },
    { ...ports, frame: () => world.frame, plans: () => [{ ...captured, pluginId: 'tool' }], context },
  );
  // Goes past the driver to the runner. Flights are kept per runner, so a test of coalescing has
  // to hold on to one.
  const runner = () =>
    new PluginConfigAutomationRunner(projectConfigAutomationOwners(owners, context), {
      ...ports,
      semantic: ports.semantic(),
      resolveCurrent: (asked) => projectConfigAutomationPlan(asked, context()),
    });
  return { world, owners, composition, runtime, runner, context, applied, audits, notices, failures };
}

test('an automation writes only with the person’s consent, says so once, and stays away once it is off', async () => {
  const { world, owners, composition, runtime, applied, audits, notices, failures } = instance();
  await runtime.drive();
  expect([applied.mock.calls, owners.pending.snapshot('i', 'connect')]).toEqual([[], { state: 'clear' }]);

  owners.consent.writeDecision(subject, 'on');
  // Consent alone isn't enough: the handle is new and doesn't match the generation of the world.
  await runtime.drive(mintPluginRefHandle());
  expect(applied).not.toHaveBeenCalled();
  await runtime.drive(generation);
  expect([...world.entries]).toEqual(['mcp', 'other']);
  const binding = { sourceId: 'gateway', generation };
  expect(applied.mock.calls[0]![0]).toMatchObject([
    { localId: 'mcp', operationId: 'upsert-owned-if-absent', params: {}, bindings: { gateway: binding } },
    { localId: 'other' },
  ]);
  expect(notices).toEqual([{ key: 'i/connect/applied', automationId: 'connect', outcome: 'applied' }]);
  expect(audits).toMatchObject([{ installationId: 'i', sourceGeneration: generation, outcome: 'applied' }]);
  expect(owners.consent.inspect(subject, world.runtime)).toMatchObject({ state: 'on', lastOutcome: 'applied' });

  // Both entries are `configured` now, so the run ends at the inspection with `existing`, and the
  // count of applies stays 1.
  await runtime.drive();
  expect([applied.mock.calls.length, notices.at(-1)]).toEqual([1, expect.objectContaining({ reason: 'existing' })]);

  owners.consent.writeDecision(subject, 'off');
  // Emptied so that there would be something to write; otherwise the existing entries, not the
  // consent, would keep the apply away.
  world.entries.clear();
  await runtime.drive();
  expect([applied.mock.calls.length, world.entries.size, failures]).toEqual([1, 0, []]);
  expect(composition.status().execution).toBe('connected');
});

test('two processes serve their own projects side by side, and each waits for the other’s turn', async () => {
  const directory = temporaryFolder();
  const [one, other] = [instance(directory, 'one'), instance(directory, 'other')];
  one.owners.consent.writeDecision(subject, 'on');
  // The first is in the middle of its run while the second tries all its attempts.
  const entered = Promise.withResolvers<void>();
  const finished = Promise.withResolvers<void>();
  // Tells that the apply has begun and then holds it open, with the lease still taken.
  one.world.beforeApply = () => (entered.resolve(), finished.promise);
  const first = one.runtime.drive();
  await entered.promise;
  // The runner's pauses of 100 ms return at once, so its 20 attempts run out while the first is
  // still busy. A pause of a second or more lets the first finish and waits for it, so that the
  // next try finds the election free.
  other.world.pause.mockImplementation((async (milliseconds: number) => {
    if (milliseconds < 1000) return;
    finished.resolve();
    await first;
  }) as never);
  await other.runtime.drive();
  expect([one.world.entries.size, other.world.entries.size]).toEqual([2, 2]);
  expect([one.notices.length, other.notices.length]).toEqual([1, 1]);
  const epochs = [one, other].flatMap(({ audits }) => audits.map(({ fencingEpoch }) => fencingEpoch));
  expect(new Set(epochs).size).toBe(2);
  expect(one.owners.pending.snapshot('i', 'connect')).toEqual({ state: 'clear' });
});

test('another process that is just writing its own mark costs no project its entry', async () => {
  const directory = temporaryFolder();
  const { world, owners, runtime } = instance(directory);
  owners.consent.writeDecision(subject, 'on');
  // Must be the very file that the pending marks are locked with, or the run would meet no
  // obstacle.
  const name = '.plugin-config-automation-pending.lock';
  const lock = new OwnerFileLock({ directory, name, nonceRefusal: '' });
  expect(lock.takeLock(Date.now())).toBe(true);
  // The first attempt to mark is refused, the pause frees the lock, and the second succeeds.
  world.pause.mockImplementation(async () => lock.releaseLock());
  await runtime.drive();
  expect([...world.entries]).toEqual(['mcp', 'other']);
});

describe('a run', () => {
  // For `unchanged` the outcome still says `applied`, so the runner has to look at the targets.
  // For `failed` one target is unchanged and the other is not written, which makes it `partial`.
  const applyResult = (state: 'failed' | 'unchanged'): AutomationApplyAnswer => ({
    ok: true,
    result: {
      outcome: state === 'failed' ? 'partial' : 'applied',
      mutationRevision: mintPluginRefHandle(),
      targets: [
        { localId: 'mcp', state: 'unchanged' },
        state === 'failed' ? { localId: 'other', state, errorCode: 'io' } : { localId: 'other', state },
      ],
    },
  });
  type World = ReturnType<typeof instance>['world'];

  // The last column is the outcome on the audit, undefined where the run is ignored and nothing is
  // recorded. A file that can't be read ends the run before the apply; the prepared results stand
  // for what the apply itself may answer.
  test.each<[string, Partial<World>, object, string | undefined]>([
    ['meets a broken file', { state: { other: 'malformed' } }, { state: 'blocked', reason: 'malformed' }, 'failed'],
    ['meets no file', { state: { mcp: 'unavailable' } }, { state: 'blocked', reason: 'unavailable' }, 'failed'],
    ['finds a foreign entry', { result: applyResult('unchanged') }, { outcome: 'unchanged' }, 'unchanged'],
    ['fails half-way', { result: applyResult('failed') }, { state: 'blocked', reason: 'partial' }, 'partial'],
    ['is overtaken', { result: { ok: false, code: 'stale' } }, { state: 'blocked', reason: 'stale' }, 'failed'],
    [
      'has no running plugin',
      { runtime: { enabled: true, revoked: false, blocked: true } },
      { consent: 'blocked' },
      undefined,
    ],
  ])('that %s ends so', async (_name, change, result, outcome) => {
    const { world, owners, runner, audits } = instance();
    owners.consent.writeDecision(subject, 'on');
    Object.assign(world, change);
    expect(await runner().handle(event)).toMatchObject(result);
    expect(audits.map((entry) => entry.outcome)).toEqual(outcome ? [outcome] : []);
    expect(owners.pending.snapshot('i', 'connect')).toEqual({ state: 'clear' });
  });

  test('commits nothing once its project was left', async () => {
    const { world, owners, runner, audits, notices } = instance();
    owners.consent.writeDecision(subject, 'on');
    // The generation goes away while the apply is under way. The entries are still written, but
    // the commit is refused, so there is neither audit entry nor notice.
    world.beforeApply = async () => void (world.sourceGeneration = null);
    expect(await runner().handle(event)).toEqual({ state: 'standby' });
    expect([audits, notices]).toEqual([[], []]);
  });

  test('spends its budget, and then changes nothing more', async () => {
    const { world, owners, runner, applied } = instance();
    owners.consent.writeDecision(subject, 'on');
    const running = runner();
    let result: unknown;
    for (let run = 0; run < 25; run += 1) {
      // With its entries in place a run would end as `existing` and take nothing from the budget.
      world.entries.clear();
      result = await running.handle(event);
    }
    expect([applied.mock.calls.length, result]).toEqual([24, { state: 'blocked', reason: 'budget' }]);
  });

  test('leaves the mark of an event that came meanwhile', async () => {
    const { world, owners, runner } = instance();
    owners.consent.writeDecision(subject, 'on');
    const running = runner();
    const meanwhile: unknown[] = [];
    // The second call marks revision 2, finds the flight and returns without waiting for it;
    // awaiting the flight here would lock both up. The first run's token is of revision 1, so its
    // acknowledgement leaves the newer mark.
    world.beforeApply = async () => void meanwhile.push(await running.handle(event));
    expect(await running.handle(event)).toEqual({ state: 'completed', outcome: 'applied' });
    expect(meanwhile).toEqual([{ state: 'coalesced' }]);
    expect(owners.pending.snapshot('i', 'connect')).toMatchObject({ token: { revision: 2 } });
  });

  test('begins only for an event and a plan that are what they should be', async () => {
    const { owners, runner, context } = instance();
    const plan = projectConfigAutomationPlan(event, context())!;
    const [first, second] = plan.requests;
    // Puts other requests into an otherwise valid plan, so that just the runner's own check can
    // turn it down.
    const handle = (value: unknown, requests = plan.requests) => {
      const running = new PluginConfigAutomationRunner(
        owners as never,
        {
          resolveCurrent: () => ({ ...plan, requests }),
        } as never,
      );
      return running.handle(value);
    };
    const unavailable = { state: 'unavailable' };
    expect(await runner().handle({ ...event, more: 1 })).toEqual(unavailable);
    expect(await runner().handle({ ...event, automationCoordinate: 'tool connect' })).toEqual(unavailable);
    expect(await runner().handle({ ...event, sourceGeneration: mintPluginRefHandle() })).toEqual(unavailable);
    const stale = { gateway: { sourceId: 'gateway', generation: mintPluginRefHandle() } };
    // Each changes one thing in the second request: a local id used twice, another operation,
    // extra params, a generation that isn't the event's, and a binding too many.
    for (const wrong of [
      { ...second!, localId: 'mcp' },
      { ...second!, operationId: 'replace-owned' },
      { ...second!, params: { force: true } },
      { ...second!, bindings: stale },
      { ...second!, bindings: { ...second!.bindings, more: second!.bindings['gateway']! } },
    ]) {
      expect(await handle(event, [first!, wrong])).toEqual(unavailable);
    }
    expect(await handle(event, [first!])).toEqual(unavailable);
    // The check comes before the mark, so a refused event leaves none.
    expect(owners.pending.snapshot('i', 'connect')).toEqual({ state: 'clear' });
  });
});

test('of the events during a run only the latest is run', async () => {
  const handled: string[] = [];
  const release = Promise.withResolvers<void>();
  const driver = new ProjectConfigAutomationDriver({
    async handle(value) {
      handled.push((value as ConfigAutomationEvent).automationCoordinate);
      await release.promise;
      return { state: 'unavailable' };
    },
  });
  // `a` starts at once and is held by `release`. `b` waits, `c` takes its place, and `b` is never
  // handled, though its promise settles too.
  const runs = ['a', 'b', 'c'].map((automationCoordinate) => driver.handle({ ...event, automationCoordinate }));
  release.resolve();
  await Promise.all(runs);
  await driver.handle({ ...event, automationCoordinate: 'd' });
  expect(handled).toEqual(['a', 'c', 'd']);
});

test('every outcome is on record', () => {
  const record = vi.fn(() => ({ ok: true }) as const);
  const entry = { installationId: 'i', automationId: 'connect', sourceGeneration: generation, fencingEpoch: 1 };
  expect(recordConfigAutomationAudit({ ...entry, outcome: 'failed', reason: 'stale' }, { record })).toBe(true);
  // The outcome goes into the code and the message, and the reason follows in brackets: `failed`
  // and `stale` give `failed (stale)`, at level `error`.
  expect(record).toHaveBeenCalledWith(
    expect.objectContaining({
      level: 'error',
      code: 'config_automation_failed',
      message: 'Config automation connect: failed (stale)',
    }),
  );
});
