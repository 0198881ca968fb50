/*
 * Runs the coordinator and the applier against real files in temporary folders, with a journal, a
 * publisher and a clock that the tests can move. `host` wires these together and gives short
 * helpers to plan, read and write. The tests follow a change from plan to result, then the ways it
 * can end without a write, then automations and inspections. Most of them use the key 'key' again
 * and again, so an answer also shows whether the journal has freed it.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { PluginConfigAutomationBudget } from '../automation/budget.ts';
import type { ConfigTargetPorts } from '../catalog/contract.ts';
import { createResolvedConfigTargetPorts, type PublishConfigText } from '../catalog/target-ports.ts';
import { builtConfigFilePublisher } from '../publication/native/testing.ts';
import { CONFIG_CONTEXT, configTestHost, manifestOf, requestFor } from '../publication/testing.ts';
import { createTextPublication } from '../publication/text-publication.ts';
import { createConfigTextPublisher } from '../publication/text-publisher.ts';
import { PluginConfigMutationCoordinator } from './mutation-coordinator.ts';
import { type ConfigTargetApplierOptions, PluginConfigTargetApplier } from './target-applier.ts';

const { publisherIn } = builtConfigFilePublisher();
const OPERATIONS = ['replace-owned', 'upsert-owned-if-absent'];

/**
 * Each target allows both operations, and the one automation 'auto' covers all the ids given.
 */
function declaring(...ids: readonly string[]) {
  const { configTargets } = manifestOf(...ids).dependencies;
  const targets = configTargets.map((target) => ({ ...target, operations: OPERATIONS }));
  const automation = { id: 'auto', catalog: 'tool.auto', contractDigest: '', targetIds: ids, required: false };
  return { dependencies: { configTargets: targets, configAutomations: [automation] } };
}

/** Real files, in a folder where each target lies under its id. The parser adds an operation's value as a line. */
function host(options: ConfigTargetApplierOptions = {}, beforePublish: () => void = () => {}) {
  // The publisher's own data lies apart from the targets, so a listing of `files` shows exactly
  // which targets were written and that nothing else was left beside them.
  const [userData, files] = [temporaryFolder(), temporaryFolder()];
  const publisher = publisherIn(userData);
  const made = configTestHost({ userData, files, publisher });
  const publishText = createConfigTextPublisher(
    createTextPublication(made.journal, made.recoveryStore, {
      ...made.ports,
      cleanup: (stage) => made.ports.cleanup!(stage),
      probe: (...args) => publisher.probe(...args),
    }),
    () => CONFIG_CONTEXT,
  );
  // `beforePublish` runs after the applier has compared the file with its plan, and before the
  // publisher starts. A test can change the file in that gap.
  const publish: PublishConfigText = async (...change) => {
    beforePublish();
    await publishText(...change);
  };
  const contract = { id: '', params: { type: 'object', properties: {} }, bindings: [] } as never;
  const ports: ConfigTargetPorts = createResolvedConfigTargetPorts(
    (_plugin, { id }) => ({
      file: id === 'nowhere' ? '' : path.join(files, id),
      format: 'json',
      wholeFile: false,
      ownedDirectory: false,
      label: id === 'nowhere' ? '' : `The ${id} file`,
      inspectPath: ['entry'],
      maxCurrentBytes: 1024,
      maxStagedBytes: 2048,
      operations: Object.fromEntries(OPERATIONS.map((operation) => [operation, { path: ['entry'], contract }])),
    }),
    publish,
  );
  // An object, so that a test can move the clock after the applier is made. With a lifetime of
  // 100, a plan made at 1000 ends at 1100.
  const time = { now: 1000 };
  const applier = new PluginConfigTargetApplier(ports, {
    configInspector: made.parser,
    planTtlMs: 100,
    now: () => time.now,
    ...options,
  });
  const planner = {
    // Gives the same prepared request for whatever is asked, so the text 'semantic' in a file
    // proves that the planner was used.
    prepare: async () => ({ ok: true, request: { operation: 'replace-owned', value: 'semantic' } }) as const,
    materializationFor: () => null,
  };
  const coordinator = new PluginConfigMutationCoordinator(applier, made.journal, planner);
  const write = (id: string, text: string) => writeFileSync(path.join(files, id), text);
  const read = (id: string) => readFileSync(path.join(files, id), 'utf8');
  // The manifest declares only 'a'. Another `id` therefore tests an undeclared target.
  const plan = (value = 'new', key = 'key', id = 'a') =>
    coordinator.plan(CONFIG_CONTEXT, declaring('a'), id, { operation: 'replace-owned', value }, key);
  // For tests that need an open plan. Any other answer throws with its content, so the failure
  // shows the refusal.
  const planned = async (...args: Parameters<typeof plan>) => {
    const answer = await plan(...args);
    if (!answer.ok || answer.outcome !== 'planned') throw new Error(JSON.stringify(answer));
    return answer.plan.planId;
  };
  return { ...made, files, time, applier, coordinator, write, read, plan, planned };
}

test('one target is planned, shown and written, and the same key gives the first result again', async () => {
  const { coordinator, applier, journal, files, write, read, plan, planned } = host();
  write('a', 'old\n');
  const first = await plan();
  expect(first).toMatchObject({
    plan: { mutationKey: 'key', diff: { operation: 'replace-owned', owner: 'tool', change: 'add', secret: false } },
  });
  // The same request under the same key gets the first plan back. Another value under that key is
  // a conflict and doesn't replace the plan.
  expect([await plan(), await plan('other')]).toEqual([first, { ok: false, code: 'config_mutation_key_conflict' }]);
  // Nothing has been decided yet, so this is the id of the first plan.
  const planId = await planned();
  const result = await coordinator.apply(planId, 'confirm');
  expect(result).toMatchObject({ outcome: 'applied', targets: [{ localId: 'a', state: 'applied' }] });
  expect([read('a'), readdirSync(files)]).toEqual(['old\nnew\n', ['a']]);
  expect(await plan()).toEqual({ ok: true, outcome: 'complete', result });
  expect(coordinator.getMutation('installation', 'key')).toEqual({ found: true, result });
  // The first confirm used the plan up. The key still replays the result, but the plan id is no
  // longer known.
  expect(await coordinator.apply(planId, 'confirm')).toEqual({ ok: false, code: 'config_target_plan_unknown' });
  expect(applier.diagnostics().at(-1)).toMatchObject({ code: 'config_target_plan_unknown', detail: 'plan-absent' });
  // The entry is there already.
  expect(await plan('new', 'again')).toMatchObject({
    outcome: 'complete',
    result: { targets: [{ state: 'unchanged' }] },
  });
  // The unchanged request is settled like the written one, so no reservation is left open.
  expect(journal.all().every(({ state }) => state === 'settled')).toBe(true);
});

test('what is declined, late or overtaken writes nothing and frees its key', async () => {
  const { coordinator, journal, time, write, read, plan, planned } = host();
  write('a', 'old\n');
  // Each step here asks for another value under the same key. If the step before hadn't freed the
  // key, `planned` would throw with a conflict.
  expect(await coordinator.apply(await planned(), 'dismiss')).toMatchObject({ outcome: 'dismissed' });
  expect(await coordinator.apply(await planned('new b'), 'anything')).toMatchObject({ outcome: 'cancelled' });
  expect(coordinator.discard(await planned('new c'))).toBe(true);
  // The plan was made from 'old\n' and the file then holds 'theirs\n', so confirming must not
  // write.
  const stale = await planned('new d');
  write('a', 'theirs\n');
  expect(await coordinator.apply(stale, 'confirm')).toEqual({ ok: false, code: 'config_target_stale' });
  const late = await planned('new e');
  // From 1000 to 1100, exactly the end of the plan's life. A plan is already expired at that
  // moment.
  time.now += 100;
  expect(await coordinator.apply(late, 'confirm')).toEqual({ ok: false, code: 'config_target_plan_expired' });
  expect(await plan('f', 'key', 'other')).toEqual({ ok: false, code: 'config_target_undeclared' });
  // An empty journal shows that every reservation above was abandoned.
  expect([read('a'), journal.all()]).toEqual(['theirs\n', []]);
});

test('a failed publication waits for recovery, and a file changed at the last moment keeps its text', async () => {
  // An object whose `act` can be exchanged later, because `write` exists only once the host is
  // made.
  const last = { act: () => {} };
  const { coordinator, write, read, plan, planned } = host({}, () => last.act());
  write('a', 'old\n');
  // Happens after the applier has found 'old\n' unchanged and the intent is marked. The
  // publication then fails, and the answer is a result that needs recovery, not the plain stale
  // refusal of the test above.
  last.act = () => write('a', 'theirs\n');
  const result = await coordinator.apply(await planned(), 'confirm');
  const targets = [{ localId: 'a', state: 'recovery-required', errorCode: 'recovery_required' }];
  expect(result).toMatchObject({ outcome: 'partial', targets });
  // The key isn't freed this time: planning again under it replays the partial result.
  expect([read('a'), await plan()]).toEqual(['theirs\n', { ok: true, outcome: 'complete', result }]);
});

test('a request as plugins make it goes the same way', async () => {
  const { coordinator, read } = host();
  const request = requestFor('a');
  const plan = await coordinator.planOperation(CONFIG_CONTEXT, declaring('a'), request, 'key');
  if (!plan.ok || plan.outcome !== 'planned') throw new Error('not planned');
  await coordinator.apply(plan.plan.planId, 'confirm');
  // The file didn't exist before, so its only line is the value from the planner.
  expect(read('a')).toBe('semantic\n');
});

describe('an automation without a person', () => {
  const run = ({ applier }: ReturnType<typeof host>, ...rows: readonly object[]) =>
    applier.runAutomation('i', 'tool', declaring('a', 'b', 'c'), 'auto', rows as never);
  const row = (targetId: string) => ({ targetId, value: 'new' });

  test('stops at the first target that fails', async () => {
    const made = host();
    // One byte over the 1024 that the target allows, so reading 'b' fails.
    made.write('b', 'x'.repeat(1025));
    expect(await run(made, row('a'), row('b'), row('c'))).toEqual({
      ok: true,
      automationId: 'auto',
      outcome: 'partial',
      targets: [
        { localId: 'a', state: 'applied' },
        { localId: 'b', state: 'failed', errorCode: 'config_target_unavailable' },
        { localId: 'c', state: 'not-attempted' },
      ],
    });
    // 'a' keeps what was written before the failure, and 'c' was never created.
    expect(readdirSync(made.files)).toEqual(['a', 'b']);
    // The entry is there from the first run. A run that changes nothing still counts as applied.
    expect(await run(made, row('a'))).toMatchObject({ outcome: 'applied', targets: [{ state: 'unchanged' }] });
  });

  test('is held to its targets, its operation and its budget', async () => {
    // One run in the bucket and two targets in a run. The clock stands still, so nothing is
    // refilled.
    const policy = { bucketCapacity: 1, refillMinutes: 10, targetsPerRun: 2 };
    const made = host({ automationBudget: new PluginConfigAutomationBudget(undefined, policy) });
    const refused = { ok: false, code: 'config_target_automation_budget' };
    // No rows at all and three rows are both outside the range of one to two.
    expect([await run(made), await run(made, row('a'), row('b'), row('c'))]).toEqual([refused, refused]);
    expect(await run(made, { ...row('a'), operation: 'replace-owned' })).toMatchObject({
      code: 'config_target_automation_operation',
    });
    expect(await run(made, row('d'))).toMatchObject({ code: 'config_target_undeclared' });
    // None of the refusals above has taken from the bucket, so the run for 'a' still gets its one
    // place. The run for 'b' then finds it empty.
    expect([await run(made, row('a')), await run(made, row('b'))]).toMatchObject([{ ok: true }, refused]);
    expect(readdirSync(made.files)).toEqual(['a']);
  });
});

test('an inspection tells of each target, and has another revision as soon as one changes', async () => {
  const { applier, write } = host({ inspectionFacts: () => [{ id: 'source-ready', kind: 'boolean', value: true }] });
  const ids = ['a', 'b', 'c', 'nowhere'];
  const inspect = () => applier.inspect('tool', declaring(...ids), ids);
  write('a', 'text');
  write('b', '{broken');
  write('c', 'x'.repeat(1025));
  const first = await inspect();
  // A SHA-256 hash has 32 bytes, which make 43 characters in base64url. The last two targets gave
  // no text to hash.
  expect(first.targets.map(({ label, state, identityRevision }) => [label, state, identityRevision?.length])).toEqual([
    ['The a file', 'different', 43],
    ['The b file', 'malformed', 43],
    ['The c file', 'too-large', undefined],
    ['Config target', 'unavailable', undefined],
  ]);
  expect(first.targets[0]!.facts).toMatchObject([{ id: 'required', value: false }, { id: 'source-ready' }]);
  expect(await inspect()).toEqual(first);
  // One space more is enough, since the hash is of the raw text.
  write('a', 'text ');
  expect((await inspect()).revision).not.toBe(first.revision);
  // An undeclared id rejects the call and isn't reported as a state.
  await expect(applier.inspect('tool', declaring('a'), ['b'])).rejects.toMatchObject({
    code: 'config_target_undeclared',
    message: 'Config target b is undeclared',
  });
});

test('several inspections of many targets fit into the short queue of the parser processes', async () => {
  let waiting = 0;
  const unused = () => Promise.reject(new Error('unused'));
  const { applier, write } = host({
    configInspector: {
      planCst: unused,
      planProduct: unused,
      async inspect() {
        waiting += 1;
        // Three inspections of 16 targets make 48 calls, which would pass this bound at once if
        // they all started together. Staying within 18 means that each inspection has at most six
        // running.
        const isRefused = waiting > 18;
        // Holds the call open for a turn of the event loop, so that calls made side by side are
        // counted together.
        await new Promise(setImmediate);
        waiting -= 1;
        return isRefused ? 'unavailable' : 'configured';
      },
    },
  });
  const ids = Array.from({ length: 16 }, (_, index) => `t${index}`);
  for (const id of ids) write(id, '{}');
  const inspections = [1, 2, 3].map(() => applier.inspect('tool', declaring(...ids), ids));
  const states = (await Promise.all(inspections)).flatMap(({ targets }) => targets.map(({ state }) => state));
  expect(new Set(states)).toEqual(new Set(['configured']));
});
