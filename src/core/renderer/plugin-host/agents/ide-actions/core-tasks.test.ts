/*
 * Runs CoreIdeActionTasks against a fake provider that holds a single task record and logs each
 * operation with its request. A test launches a task, moves the record on, and looks at what the
 * tasks object makes of it: a report, an edit, a verification or an error code. Each move bumps
 * the task's revision and wakes the pending `watch.next`, which is how a followed task comes to
 * look again. The origin that `current` answers is a variable, so a test can make a task's source
 * stale.
 */
import { beforeEach, expect, test } from 'vitest';
import type { IdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import { verificationEffectDigest } from '#contracts/shared/ai-tasks/ledger/verification-currency.ts';
import type { AgentContributionDescriptor } from '../contributions/contract.ts';
import { CoreIdeActionTasks } from './core-tasks.ts';
import type { AgentTaskHosts } from './contract.ts';
import { subjectDisplay } from './subject.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

/**
 * A task counts as current while `current` answers an origin with the same JSON text as this one,
 * so changing `revision` alone makes it stale.
 */
const ORIGIN: IdeRuntimeOrigin = {
  projectId: '/p',
  identity: 'ide-document:inline-chat',
  revision: '1',
  frameId: null,
  documents: [{ uri: '/p/a.ts', revision: '3' }],
};
const REQUEST = { origin: ORIGIN, sources: [], instruction: 'do' };
const digest = `sha256:${'a'.repeat(64)}`;

/**
 * Holds only the members that these tests need, hence the cast; `commands` ties the row to the
 * commands that it serves.
 */
const row = (localId: string, ...commands: string[]): AgentContributionDescriptor =>
  ({
    canonicalId: `builtin/${localId}`,
    pluginId: 'builtin',
    localId,
    kind: 'agent.action@1',
    title: 'Action',
    config: { commands },
    actionDefinition: {
      id: `builtin/${localId}`,
      descriptorRevision: digest,
      risk: 'mutating-preparation',
      subjects: [{ schemaId: 'vorn.ide-assistant.subject' }],
    },
  }) as unknown as AgentContributionDescriptor;

/** The provider's one task, which a test moves on with `move`. */
class Provider {
  readonly calls: [string, Loose][] = [];
  record: Loose = {
    task: { id: 't', state: 'running', generation: 1, revision: 1 },
    attempts: [{ id: 'a' }],
    verifications: [],
    effects: [],
  };
  /**
   * Kept apart from `record`, because `getAction` answers the report beside the task while `get`
   * answers the record.
   */
  report: unknown = null;
  prepared: unknown = null;
  recomputed: Loose[] = [];
  available = ['builtin/chat', 'builtin/plan'];
  /**
   * What a pending `watch.next` waits for. It is replaced at each move, so a later wait lasts
   * until the next move.
   */
  #news = Promise.withResolvers<void>();

  readonly hosts: AgentTaskHosts = {
    execution: {
      identity: () => 'p:1',
      // Two layers of `ok` are needed: the outer one is the execution's own answer, the inner one
      // is what `call` and `value` unpack.
      execute: async (_caller, operation, request: Loose) => {
        this.calls.push([operation, request]);
        if (operation === 'watch.next') await this.#news.promise;
        // These operations can answer `pending`, so a test gives their whole inner answer through
        // `recomputed`, in the order in which it is to be used.
        const pending = ['refactoringPlan', 'operation.next', 'operation.cancel'].includes(operation);
        return { ok: true, value: pending ? this.recomputed.shift() : { ok: true, value: this.#answer(operation) } };
      },
    },
    views: { available: () => [{ pluginId: 'p' }], open: async () => ({ ok: true }) },
  };

  /**
   * With `verification` given, even an empty one, a passed report is put in place whose members
   * the argument may override. It names the revision from before the move: a task that goes from 1
   * to 2 gets a report about revision 1.
   */
  move(change: Loose, verification?: Loose): void {
    const { task, effects } = this.record;
    this.record = { ...this.record, task: { ...task, revision: task.revision + 1, ...change } };
    if (verification) {
      const report = {
        schemaVersion: 2,
        id: 'v',
        taskId: 't',
        attemptId: 'a',
        taskGeneration: 1,
        taskRevision: task.revision,
        summary: { decision: this.record.task.state, outcome: 'passed', reasonCode: null },
        effectDigest: verificationEffectDigest(effects, 't', 'a'),
        observedAt: '2026-01-01T00:00:00Z',
      };
      this.record.verifications = [{ ...report, ...verification }];
    }
    // Resolving comes before replacing, as whoever waits holds the old promise.
    this.#news.resolve();
    this.#news = Promise.withResolvers();
  }

  /**
   * A string goes in as it is, so a test can send text of its own making; anything else is turned
   * into JSON first.
   */
  finish(report: unknown, state = 'review_required'): void {
    this.report = { result: { data: { reportJson: typeof report === 'string' ? report : JSON.stringify(report) } } };
    this.move({ state });
  }

  operations(): string[] {
    return this.calls.map(([operation]) => operation);
  }

  #answer(operation: string): Loose {
    if (operation === 'admitAction') return { taskId: 't' };
    if (operation === 'getAction') return { task: this.record.task, report: this.report };
    if (operation === 'get') return this.record;
    if (operation === 'watch.open') return { watchId: 'w' };
    if (operation === 'watch.next') return { cursor: 1 };
    if (operation === 'actionAvailability') return { available: this.available };
    return operation === 'preparedEdit' ? this.prepared : {};
  }
}

let provider: Provider;
let now: IdeRuntimeOrigin | null;
let tasks: CoreIdeActionTasks;

beforeEach(() => {
  provider = new Provider();
  now = ORIGIN;
  tasks = new CoreIdeActionTasks({
    hosts: () => provider.hosts,
    workspaceId: () => 'workspace:1',
    // Two rows claim `twice`, which leaves no single action for that command.
    actions: () => [row('chat', 'inline-chat'), row('plan', 'refactoring'), row('x', 'twice'), row('y', 'twice')],
    current: () => now,
    // Paths with `..` are refused, the others are simply put below the project's root.
    resolvePath: (root, path) =>
      path.includes('..') ? null : { filePath: `${root}/${path}`, uri: `file://${root}/${path}` },
  });
});

test('a command is supported once the provider says so, and by one action alone', async () => {
  // The first question only sets the asking off; the answer is false until the provider's own has
  // arrived.
  expect(tasks.supported('inline-chat')).toBe(false);
  await expect.poll(() => tasks.supported('inline-chat')).toBe(true);
  provider.available = [];
  tasks.invalidateAvailability();
  // Invalidating takes effect at once: the old answer is gone before the new, empty one has come.
  expect(tasks.supported('inline-chat')).toBe(false);
  expect(tasks.supported('twice')).toBe(false);
  expect(tasks.supported('unknown')).toBe(false);
});

test('a task answers its report without the findings, and its watch is closed', async () => {
  const { taskId, result } = await tasks.launch('inline-chat', REQUEST);
  // The very origin object of the request is kept, not a copy.
  expect(tasks.originOf(taskId)).toBe(ORIGIN);
  const reviewFindings = { schemaVersion: 1, findings: [] };
  provider.finish({ a: 1, reviewFindings });
  expect(await result).toEqual({ a: 1 });
  // The watch's closing is awaited before the result settles, so it must be the last operation by
  // now.
  expect(provider.operations().at(-1)).toBe('watch.close');
});

// In the last row the digits are valid JSON, but the length is checked before the text is parsed.
test.each<[string, (given: Provider) => void, string]>([
  ['that was cancelled', (given) => given.move({ state: 'cancelled' }), 'ide_action_cancelled'],
  ['without a report', (given) => given.move({ state: 'completed' }), 'ide_action_report_missing'],
  ['with a report too long', (given) => given.finish('1'.repeat(65_537)), 'ide_action_report_invalid'],
])('a task %s fails', async (_name, move, code) => {
  const { result } = await tasks.launch('inline-chat', REQUEST);
  move(provider);
  await expect(result).rejects.toThrow(code);
  expect(provider.operations().at(-1)).toBe('watch.close');
});

/**
 * The text before starts with a byte order mark and has CRLF line ends, so the edit has to be
 * measured on the text as an editor holds it.
 */
const file = (change: object) => ({
  path: 'a.ts',
  kind: 'replace',
  from: null,
  before: '\uFEFFa\r\nb\r\n',
  after: 'c\r\n',
  beforeDigest: digest,
  afterDigest: digest,
  ...change,
});
const prepared = (...files: object[]) => ({ schema: 'ide.prepared-edit@1', artifactDigest: digest, files });

test('a prepared change becomes an edit of the texts that an editor shows', async () => {
  const { taskId } = await tasks.launch('inline-chat', REQUEST);
  provider.prepared = prepared(
    file({}),
    file({ path: 'new.ts', kind: 'rename', from: 'old.ts', before: 'x', after: 'x' }),
  );
  expect(await tasks.preparedEdit(taskId)).toMatchObject({
    edit: {
      documentChanges: [
        { edits: [{ range: { end: { line: 2, character: 0 } }, newText: 'c\n' }] },
        { kind: 'rename', oldUri: 'file:///p/old.ts', newUri: 'file:///p/new.ts', options: { overwrite: false } },
        { textDocument: { uri: 'file:///p/new.ts' } },
      ],
    },
    computedBaselines: [
      { filePath: '/p/a.ts', content: 'a\nb\n' },
      { filePath: '/p/old.ts', content: 'x' },
      { filePath: '/p/new.ts', content: null },
    ],
  });
  // A member too many in a file makes the whole prepared edit invalid.
  provider.prepared = prepared({ ...file({}), more: 1 });
  await expect(tasks.preparedEdit(taskId)).rejects.toThrow('ide_action_snapshot_invalid');
  // The origin is checked before the provider is asked, so the invalid edit from above no longer
  // matters.
  now = { ...ORIGIN, revision: '2' };
  await expect(tasks.preparedEdit(taskId)).rejects.toThrow('ide_action_source_stale');
});

// The revisions go 1, 2, 3, 4. The second report is about revision 2 and holds while the task is
// at 3; the last, empty move brings the task to 4 and leaves that report behind.
test('only a verification of the task as it stands, and ready to apply, counts as passed', async () => {
  const { taskId } = await tasks.launch('inline-chat', REQUEST);
  expect(await tasks.verification(taskId)).toEqual({ status: 'unverified', summary: 'verification_missing' });
  // The outcome is `passed` here, but the state is not `ready_to_apply`, and both are needed.
  provider.move({ state: 'review_required' }, {});
  expect(await tasks.verification(taskId)).toMatchObject({ status: 'unverified' });
  provider.move({ state: 'ready_to_apply' }, {});
  expect(await tasks.verification(taskId)).toMatchObject({ status: 'passed' });
  provider.move({});
  expect(await tasks.verification(taskId)).toEqual({ status: 'unverified', summary: 'verification_task_stale' });
  await expect(tasks.verification('other')).rejects.toThrow('ide_action_unknown');
});

test('a plan is computed anew for other steps, and given up with its caller', async () => {
  const { taskId } = await tasks.launch('refactoring', REQUEST);
  const range = { start: { line: 0, character: 0 }, end: { line: 0, character: 1 } };
  const step = (id: string) => ({
    id,
    label: id,
    explanation: '',
    dependsOn: [],
    operation: { kind: 'rename', newName: 'b' },
    target: { path: 'a.ts', symbol: 'a', range },
  });
  const graph = { nodes: [], edges: [] };
  const plan = {
    id: 'p',
    revision: '1',
    goal: 'g',
    graphBefore: graph,
    graphAfter: graph,
    steps: ['1', '2'].map(step),
  };
  // The plan has the steps 1 and 2 only, so choosing 3 is refused.
  await expect(tasks.refactoringPlan(taskId, plan, ['3'])).rejects.toThrow('ide_refactoring_invalid');
  provider.move({ state: 'ready_to_apply' }, { verifier: 'builtin/ide-refactoring' });
  const stopped = new AbortController();
  provider.recomputed = [
    { pending: true, operationId: 'o' },
    { pending: true, operationId: 'o' },
    { ok: true },
    { pending: true },
    { ok: false },
  ];
  const computed = tasks.refactoringPlan(taskId, plan, ['2', '1'], stopped.signal);
  // Aborting right after the call shows that the caller gets the signal's own reason, not an error
  // code of the provider.
  stopped.abort(new Error('given up'));
  await expect(computed).rejects.toThrow('given up');
});

test('a subject is shown by the name of its first document', () => {
  const display = (...uris: string[]) => subjectDisplay({ documents: uris.map((uri) => ({ uri, revision: '1' })) });
  // Query and fragment go first, since the slash in `?x=/1` would otherwise be taken for the last
  // one of the path.
  expect(display('file:///p/a%20b.md?x=/1#y')).toBe('a b.md');
  // The escape `%0A` decodes to a line break, which is shown as a space; `+2` counts the documents
  // after the first.
  expect(display('/p/a%0Ab.md', 'c', 'd')).toBe('a b.md +2');
  // A lone percent sign can't be decoded, so the name stays as it is.
  expect(display('/p/100%.md')).toBe('100%.md');
  expect(display(`/p/${'x'.repeat(200)}`)).toHaveLength(160);
  expect(display()).toBe('');
});
