/*
 * Holds the argument checks of the worker method table to known answers. Each test starts from
 * SAMPLE_CALLS, which gives a method name its list of arguments, and puts an altered list before
 * isPluginWorkerBrokerCall or the row's own `args` check. The bulk is in CASES: a row names one
 * place in one sample, `changed` writes a value there in a fresh copy, and the rest of the call
 * stays valid, so the answer depends on that value alone. The samples are shared by the tests and
 * must stay unchanged.
 */
import { expect, test } from 'vitest';
import { hostileValues, withHostileMembers } from '../testing/hostile-values.ts';
import { ENTITY, HANDLE, LOCATION, RANGE, REF, SAMPLE_CALLS, SECRET_REF } from '../testing/sample-calls.ts';
import { isPluginWorkerBrokerCall, PLUGIN_WORKER_METHODS, type PluginBrokerMethod } from './table.ts';

const samples = Object.entries(SAMPLE_CALLS);
/**
 * ASCII letters, so the length is the same in characters and in UTF-8 bytes. A limit is tested
 * from both sides with it: long(256) passes as a terminal title and long(257) doesn't.
 */
const long = (length: number) => 'a'.repeat(length);
/**
 * `make` gets the index and nothing else, so a plain `String` can stand there: many(3, String)
 * gives '0', '1', '2', with no duplicates. It runs once for each entry, which lets a maker return
 * a new object every time.
 */
const many = <T>(length: number, make: (index: number) => T) => Array.from({ length }, (_, index) => make(index));
/**
 * The keys differ, so the record has exactly `length` members: keyed(2, '') is { k0: '', k1: '' }.
 * All members hold the same `value`, so give it a primitive, not an object.
 */
const keyed = (length: number, value: unknown) => Object.fromEntries(many(length, (index) => [`k${index}`, value]));

/** The method's sample with another value at a dotted path; `undefined` takes the value out. */
function changed(method: PluginBrokerMethod, path: string, value: unknown): unknown[] {
  // The copy keeps the write below out of SAMPLE_CALLS, which later cases read again.
  const args = JSON.parse(JSON.stringify(SAMPLE_CALLS[method]));
  // The first key is the argument's index: '3.pty.cols' leads to args[3].pty.cols. A member whose
  // own name has a dot can't be reached.
  const keys = path.split('.');
  // Taking the last key off leaves the way to its parent. For a path such as '1' no key is left,
  // and the reduce below returns the argument list itself.
  const last = keys.pop()!;
  // Every step but the last must exist in the sample, or this throws instead of giving a call to
  // check.
  const parent = keys.reduce((inner, key) => inner[key], args);
  // The last key may be new to the parent. Taking a value out of an array cuts the array at that
  // index, so whatever follows goes too: '1' on three arguments leaves one. A `delete` there would
  // keep the length and leave a hole, which isn't the same as a shorter call.
  if (value !== undefined) parent[last] = value;
  else if (Array.isArray(parent)) parent.length = Number(last);
  else delete parent[last];
  return args;
}

test('every sample passes, and none with arguments beyond its own', () => {
  // As on the wire, where no record stands twice.
  const passes = (method: string, args: unknown) => isPluginWorkerBrokerCall(method, JSON.parse(JSON.stringify(args)));
  // The filter keeps the samples that were refused, so a failure prints their names and arguments
  // instead of a bare false.
  expect(samples.filter(([method, args]) => !passes(method, args))).toEqual([]);
  // One null more could still make a valid call where a sample leaves an optional argument out:
  // view.treeReveal, for one, takes null in its second place. Three go beyond that.
  expect(samples.filter(([method, args]) => passes(method, [...args, null, null, null]))).toEqual([]);
});

// Nothing is expected of the answers, since true and false are both fine here; a throw is what
// fails the test.
test('no check throws or hangs, whatever stands in any place of a call', () => {
  const hostile = hostileValues();
  for (const [method, args] of samples) {
    // The row's check is called directly, so no code around it can swallow a throw.
    const check = PLUGIN_WORKER_METHODS[method]!.args;
    for (const [place, argument] of args.entries()) {
      // `with` returns a new list with one place replaced; the other arguments stay valid, so a
      // check that reads from left to right still gets as far as the hostile one.
      for (const value of withHostileMembers(argument, hostile)) check(args.with(place, value));
    }
  }
}, 60_000);

/**
 * The only element is 'a'. That is why decided('a') stands among the good values and decided('b'),
 * a decision on an element that isn't listed, among the bad ones.
 */
const ANSWER = { reviewId: 'r', revision: 1, elements: [{ id: 'a', kind: 'added' }], edits: [] };
const decided = (id: string) => ({ kind: 'decide', decision: { ...ANSWER, decisions: [{ id, decision: 'accept' }] } });
/**
 * Only the ids vary: ['a'] must pass, while a repeated id and an empty list must not.
 */
const selected = (ids: string[]) => ({
  kind: 'selection',
  selection: { objectType: 'node', ids, description: '', revision: 1 },
});
/**
 * Each call copies SECRET_REF, so two items never share a record. The pair item(0), item(0) is
 * therefore refused for its repeated index, and item(0), item(1) has nothing against it.
 */
const item = (index: number) => ({ index, binding: { secret: { ...SECRET_REF } } });

/** A method, a place in its sample, values that pass there, and values that don't. */
const CASES: readonly (readonly [PluginBrokerMethod, string, good: unknown[], bad: unknown[]])[] = [
  ['ui.showMenu', '0.0', [{ id: 'b', label: ' ' }], [{ id: 'a', label: 'Again' }, 'line']],
  ['ui.showMenu', '0.1', [], ['sep']],
  [
    'ui.updateTitleBarItem',
    '1',
    [{}, { text: '' }],
    [{ id: 'a' }, { actionSlots: [] }, { align: 'top' }, { icon: '?' }],
  ],
  ['ui.openCodeViewer', '0.content', [], [undefined]],
  ['ui.addStatusBarItem', '1.title', [undefined], ['']],
  ['ui.setGitStatusIn', '2', [{ sequence: 1, cancel: true }], [{ sequence: 1, cancel: false }]],
  ['ui.setGitStatusIn', '2.sequence', [], [0]],
  ['tabs.reconcileDocuments', '2.activeRelativePath', ['a'], [undefined]],
  ['tabs.reconcileDocuments', '2.openRelativePaths', [many(256, String)], [many(257, String)]],
  ['editor.watchPaste', '0', [null], [{ types: [] }, { types: ['Image/png'] }, { types: ['image'] }]],
  ['editor.registerGutter', '0.keys.0', [], ['Alt_b']],
  ['editor.setGutterMarkers', '2.0.from', [], [0, 2]],
  ['editor.setDecorations', '2.0.data', [keyed(8, '')], [keyed(9, ''), { 'a b': '' }]],
  ['editor.watchCompletions', '1', [{ mode: 'inline' }], [{}, { mode: 'inline', manualKey: 'a' }]],
  ['editor.hoverResult', '1.from', [0], [2, 0.5]],
  ['editor.initializeOwnBuffer', '2', [{ source: REF }], [{}, { text: '', source: REF }, { text: long(2 ** 20 + 1) }]],
  ['editor.initializeOwnBuffer', '1', [], [1]],
  [
    'editor.applyEdits',
    '2',
    [many(10_000, () => structuredClone({ range: RANGE, text: '' }))],
    [many(10_001, () => 0)],
  ],
  ['editor.readOwnBuffer', '1.start', [{ line: 9, character: 0 }], [{ line: 0 }]],
  ['fs.statDir', '1', [undefined, many(64, String)], [many(65, String), [''], [long(33)]]],
  ['fs.readText', '0', [], ['', 'a\0b']],
  ['fs.createDir', '1', [{}], [undefined, { secret: 'yes' }]],
  ['fs.readTextIn', '2', [{}], [{ secret: true }, { facts: { home: '/home' } }, { facts: { 'a}}': REF } }]],
  ['workspace.sqliteIn', '2.readOnly', [], [undefined]],
  ['workspace.sqliteIn', '2.statements.0', [], [{ sql: '' }, { text: '', values: [{}] }]],
  ['workspace.sqliteIn', '2.destination', [], ['/etc/x']],
  [
    'workspace.notebookIn',
    '1.server.url',
    ['https://h'],
    ['ftp://h', 'http://u@h', 'http://h/?token=1', 'http://h#a', 'h'],
  ],
  ['workspace.notebookIn', '1.offset', [10_000_000], [10_000_001]],
  [
    'textStream.create',
    '0',
    [{ mode: 'log' }],
    [
      { mode: 'log', capBytes: 4096 },
      { mode: 'data', capBytes: 1 },
    ],
  ],
  ['textStream.waitReady', '2', [30_000], [30_001]],
  ['textStream.waitReady', '1', [], [[0, 0]]],
  ['http.request', '0.timeoutMs', [120_000], [0, 120_001]],
  ['http.request', '0.method', [], ['GET /', 'M-SEARCH']],
  ['http.request', '0.headers', [keyed(64, '')], [keyed(65, ''), { [long(129)]: '' }, { 'a:': '' }]],
  ['secrets.testDraft', '1.url', [], ['https://h/{{vorn-secret-draft}}']],
  ['secrets.testDraft', '1.body', [], ['none']],
  ['sidecar.transfer.start', '1', [], [1]],
  ['sidecar.transfer.create', '3.bindings.other', [], [{ source: REF }]],
  ['exec.run', '3', [null], [undefined]],
  ['exec.run', '3.stdin', [], ['']],
  ['exec.run', '3.env', [], [{ '1A': '' }, { 'A-B': '' }, { '': '' }]],
  ['exec.run', '3.pty.cols', [], [0, 401]],
  ['exec.run', '1.0', [''], ['a\0b']],
  ['process.start', '0', [], ['node']],
  ['process.start', '2', [], [null, {}]],
  ['process.start', '2.sidecarHandshake.handshakePath', [], ['/../x', '//host', 'up']],
  [
    'process.start',
    '2.envSecrets.TOKEN',
    [{ key: 'k' }],
    [
      { key: 'k', scope: 'user' },
      { key: 'k', value: '' },
    ],
  ],
  ['process.sidecarCall', '2.timeoutMs', [], [undefined, 60_001]],
  ['process.sidecarCall', '2.headers', [keyed(16, '')], [keyed(17, ''), { a_b: '' }]],
  ['process.sidecarCall', '3', [], [undefined]],
  ['process.sidecarCall', '4', [{ outputView: 'v' }], [{}]],
  ['process.sidecarCall', '4.transfers', [], [{ file: { source: REF } }]],
  ['process.sidecarCall', '4.networkEndpoints', [{ at: { handle: REF } }], [{ driver: { handle: REF } }, {}]],
  [
    'process.sidecarCall',
    '4.packageRoots',
    [],
    [{}, many(9, () => 0).reduce((all, _, at) => ({ ...all, [`k${at}`]: { lease: { ...REF } } }), {})],
  ],
  [
    'process.sidecarCall',
    '4.secrets.token',
    [{ resource: REF }, { items: [item(0), item(1)] }],
    [{ captured: REF }, { text: 'x' }, { items: [item(0), item(0)] }, { items: [] }],
  ],
  ['native.run', '2', [keyed(32, 1)], [keyed(33, 1)]],
  ['native.run', '3.location', [], [LOCATION]],
  ['native.run', '3.bindings.at', [{ resource: REF }], [{}, { entity: ENTITY, secret: { key: 'k' } }]],
  ['native.start', '3.cwd', [], ['/p']],
  ['native.start', '3.timeoutMs', [], [1]],
  ['git.run', '1', [null], [undefined, { env: {} }]],
  ['git.remoteUrl', '0', [null], ['--push']],
  ['terminal.open', '0.profileId', [], [undefined]],
  ['terminal.run', '1.remote.displayAuthority', [], [undefined]],
  ['terminal.launch', '2.envSecrets', [], [{}]],
  ['terminal.launch', '2.title', [long(256)], [long(257)]],
  ['terminal.launchSpec', '0.cwd', [], ['/p']],
  ['terminal.launchSpec', '0.bindings', [{ at: { entity: ENTITY } }], [{ at: { resource: REF } }]],
  ['terminal.launchPrepared', '0.historyMode', [undefined], ['session']],
  ['services.call', '1', [1000], [0, 1001]],
  ['services.call', '3.0', [], [[]]],
  [
    'services.call',
    '4',
    [undefined, { callId: 'c', cancellable: true }],
    [{ cancellable: true }, { callId: 'c', cancellable: false }, { binding: 'b' }, { signalArgument: 0 }],
  ],
  ['services.call', '4.cancellable', [], [true]],
  ['services.provide', '3', [[]], [['other']]],
  ['hostservice.call', '3', [undefined, { idempotencyKey: HANDLE }], [{ idempotencyKey: 'k' }, { retry: true }]],
  ['storage.txSecretApply', '1.value', [{ clear: true }], [{ clear: false }, { text: 'typed' }]],
  ['storage.txSecretApply', '1.expected', [SECRET_REF], [undefined, REF]],
  ['documents.pdf.render', '3.rotation', [], [45]],
  ['documents.pdf.render', '3.width', [8192], [0, 8193]],
  [
    'view.rasterize',
    '2',
    [],
    [
      { width: 8192, height: 8192 },
      { width: 1.5, height: 1 },
    ],
  ],
  [
    'view.fileEditor',
    '1',
    [{ kind: 'fallback', reviewId: '' }, decided('a'), selected(['a'])],
    [{ kind: 'watch' }, { kind: 'snapshot', all: true }, decided('b'), selected(['a', 'a']), selected([])],
  ],
  ['view.fileEditor', '1.edits', [[]], [many(2, () => structuredClone({ range: RANGE, text: 'я'.repeat(300_000) }))]],
  ['agents.tasks.openAssociated', '0.id', [], [' a', 'a\tb', long(257)]],
  ['agents.gateway.publishTools', '0.0.inputSchema', [], [undefined, []]],
  ['agents.automations.fail', '1', [], ['automation_1', 'automation_A']],
];

// One test for each row, titled with its method and path. An empty `good` or `bad` list means that
// only the other side is tried there. `undefined` in a list stands for a missing value, not for
// null: 'exec.run' at '3' accepts null and refuses the call without that argument.
test.each(CASES)('%s at %s', (method, path, good, bad) => {
  // The value goes in as it is, with no JSON round trip, so an object used twice inside it would
  // reach the check as one shared record. Rows that repeat a record clone it for this reason.
  const passes = (value: unknown) => isPluginWorkerBrokerCall(method, changed(method, path, value));
  // Both lists are compared at once, so a failure shows by position which value got the wrong
  // answer. For 'services.call' at '1' the expected result is [[true], [false, false]].
  expect([good.map(passes), bad.map(passes)]).toEqual([good.map(() => true), bad.map(() => false)]);
});

test('no stream is waited on twice in one call', () => {
  // The second ref is an equal copy, not the same object, so the refusal has to come from
  // comparing what the refs hold. There are two numbers for two refs, which rules out unequal
  // lengths as the cause.
  expect(isPluginWorkerBrokerCall('textStream.waitReady', [[REF, { ...REF }], [0, 0], 0])).toBe(false);
});
