/** Calls that pass their method's check, for tests that need one of each method or change one at a time. */
import type { PluginBrokerMethod } from '../methods/table.ts';

/**
 * A handle and a revision have the same length here but different letters, so a test that compares
 * them sees when one has taken the other's place.
 */
export const HANDLE = 'h'.repeat(43);
/**
 * The same object stands in many samples, twice in some, as in [REF, REF] of 'resource.export'. A
 * test that changes a member has to spread it into a new object first, or the change shows in the
 * other samples too. The walk in values.ts refuses a record that is reached twice, so such a list
 * does not pass it as it stands. A structuredClone keeps that sharing, while a round trip through
 * JSON ends it.
 */
export const REF = { handle: HANDLE, revision: 'r'.repeat(43) };
/**
 * The assertion keeps the kind as the literal type 'utf8-text' instead of widening it to string.
 * The spread makes a new object, so this one is equal to REF in handle and revision but is not REF
 * itself.
 */
export const SECRET_REF = { ...REF, kind: 'utf8-text' } as const;
/**
 * The handle and revision are those of REF, with the names of what they stand for added.
 * 'native.run' takes it under a binding's "entity", where 'native.start' has a "secret" in the
 * same position.
 */
export const ENTITY = { ...REF, localDependencyId: 'docker', entityKind: 'context', displayName: 'default' };
/**
 * A location is told from an older one by a number, its generation, and not by a revision text as
 * in REF, so the two cannot stand in for each other.
 */
export const LOCATION = { handle: HANDLE, generation: 1, scheme: 'file', displayAuthority: '', displayPath: '/p' };
/**
 * Both ends have character 0 and differ by their line alone. The range is therefore in order and
 * not empty, although a comparison of the characters by themselves would call it empty.
 */
export const RANGE = { start: { line: 0, character: 0 }, end: { line: 1, character: 0 } };

/**
 * SHA-256 gives 256 bits, which are 64 hexadecimal digits, and "a" is such a digit. The text thus
 * has the form of a digest, 7 + 64 = 71 characters, without any content having been hashed.
 */
const DIGEST = `sha256:${'a'.repeat(64)}`;
/**
 * The authority and the folder are empty on purpose of the sample: both members have to be there,
 * yet their texts may be empty.
 */
const REMOTE = { scheme: 'ssh', providerSessionId: 's', displayAuthority: '', cwd: '' };
/**
 * Three samples share this object. It is the first argument of 'http.request' and
 * 'http.requestResources', but the second of 'http.streamStart', where the stream's id comes
 * before it.
 */
const REQUEST = { url: 'https://example.test', method: 'POST', headers: { 'X-Key': 'k' }, body: '', timeoutMs: 5 };
/**
 * The versions form a range with its lower end first, here 1 to 2. The object goes into the
 * options of 'process.start' beside the name of the sidecar.
 */
const HANDSHAKE = {
  protocol: 'db',
  protocolContractDigest: DIGEST,
  minVersion: 1,
  maxVersion: 2,
  handshakePath: '/up',
};
/**
 * A secret is named by key and scope, and no value comes with it. The samples use it both for
 * variables, under "envSecrets", and for a binding of 'native.start'.
 */
const SECRET = { key: 'token', scope: 'machine' };
/**
 * The new value is given as a draft's name and not as text, so no secret stands in the call.
 * "expected" states what the slot should hold before the change, here nothing.
 */
const CHANGE = { slotId: 'token', selector: { root: REF }, expected: 'absent', value: { draft: 'field' } };
/**
 * The tail of two calls, spread after two references. Their full arguments are [REF, REF, 'token',
 * { recordId: 'a' }, SECRET_REF], so the order of these three matters.
 */
const COORDINATE = ['token', { recordId: 'a' }, SECRET_REF];

/** Methods that share a sample. */
function each(args: readonly unknown[], prefix: string, verbs: string) {
  // The prefix and verb are joined as they are: 'editor.' with 'snapshot selection' gives
  // 'editor.snapshot' and 'editor.selection'. The prefix may end within a word, as
  // 'storage.txSecret' does, or be empty when the verbs are whole names. The verbs need exactly
  // one space between them, since a second one would add a key that is the bare prefix. The
  // methods hold the same array, not copies of it.
  return Object.fromEntries(verbs.split(' ').map((verb) => [prefix + verb, args]));
}

/**
 * The arguments stand in the order of the call, and an empty list means a call without any. The
 * type is partial, so a method may lack a sample and a lookup can give undefined. The compiler
 * checks the names written out here, but not those made by "each", whose keys are plain strings: a
 * misspelt verb there adds an unknown name in silence. Later entries win, so a name given twice
 * through a spread hides the earlier sample. Readonly holds for the compiler alone, so tests have
 * to copy before they change anything.
 */
export const SAMPLE_CALLS: Readonly<Partial<Record<PluginBrokerMethod, readonly unknown[]>>> = {
  'editor.activeDocument': [],
  ...each([REF], 'editor.', 'snapshot selection'),
  'editor.replaceSelection': [REF, 'text'],
  'problems.publish': ['/p/a.txt', [{ range: RANGE, message: 'wrong' }]],
  'ui.setCloseGuard': ['Uploading'],
  'tabs.list': [],
  ...each([REF], 'tabs.', 'activate close listDocuments'),
  'terminal.setAssistant': ['help', { methods: ['explainFailure'] }],
  'terminal.assistantResult': ['terminal-assistant:1', { value: null }],
  'ui.notify': ['Done', { error: false }],
  'clipboard.writeText': ['text'],
  'settings.get': ['greeting'],
  'settings.set': ['greeting', 'hello'],
  'resource.retain': ['ResourceRef', REF],
  ...each([REF], 'resource.', 'stat readText close openStream readStream closeStream openLines closeLines'),
  ...each([REF], 'resource.', 'release snapshotPicked'),
  'resource.snapshot': [REF, 'logs/today.log'],
  'resource.writeInto': [REF, REF, 'copy.log', 'create'],
  'resource.readLines': [REF, 0, 100],
  'resource.export': [REF, REF],
  'workspace.roots': [],
  'storage.getProductRoot': ['.config/tool'],
  'ui.pickFile': [],
  'ui.pickSaveTarget': ['report.csv'],
  ...each(['sum'], 'compute.', 'start stop'),
  'ui.pick': ['Which?', [{ value: 'a', label: 'A' }]],
  ...each(['Sure?'], 'ui.', 'prompt confirm'),
  'ui.showMenu': [['sep', { id: 'a', label: { en: 'A', ru: 'А' }, disabled: true }], { x: 1, y: 2 }],
  'ui.openCodeViewer': [{ title: 'Plan', content: '', fileName: 'plan.md' }],
  'ui.addTitleBarItem': [{ id: 'a', text: '', align: 'left', actionSlots: ['dialog'] }],
  'ui.updateTitleBarItem': ['a', { busy: true }],
  'ui.addStatusBarItem': ['a', { text: '', title: 'T', command: 'p.go', id: 'line' }],
  'ui.updateStatusBarItem': ['a', 'Done'],
  ...each(['a'], 'ui.', 'removeTitleBarItem removeStatusBarItem'),
  'ui.setGitStatusIn': [REF, { modified: ['a'] }, { sequence: 1, offset: 0, final: true }],
  'tabs.reconcileDocuments': [REF, 'r1', { openRelativePaths: ['a'], activeRelativePath: null }],

  ...each([true], 'editor.', 'watchCaret watchHover'),
  'editor.hoverResult': ['q', { from: 1, to: 1, text: 't' }],
  'editor.watchCompletions': [true, { mode: 'inline', acceptWordKey: 'Mod-ArrowRight' }],
  'editor.completeResult': ['q', { from: 0, options: [{ label: '' }], partial: true }],
  'editor.watchPaste': [{ types: ['image/*'] }],
  'editor.replaceRangeAt': ['/a', 0, 1, 'x'],
  'editor.registerGutter': [{ id: 'g', class: 'a b', spacer: { text: '00' }, keys: ['Alt+b'] }],
  'editor.setGutterMarkers': ['g', '/a', [{ from: 1, to: 1, class: 'a' }]],
  'editor.registerDecorations': [{ id: 'd', clickable: true }],
  'editor.setDecorations': ['d', '/a', [{ from: 0, to: 0, kind: 'label', text: 't', data: { key: 'v' } }], 3],
  ...each(['g'], 'editor.', 'unregisterGutter unregisterDecorations'),
  'editor.initializeOwnBuffer': [REF, 0, { text: '', language: 'sql' }],
  'editor.readOwnBuffer': [REF, RANGE],
  'editor.applyEdits': [REF, 1, [{ range: RANGE, text: '' }]],
  'problems.all': [],
  'problems.for': ['/a'],

  ...each(['/a'], 'fs.', 'readText readTextIfExists stat readDir createFile trash deleteFile readBinary'),
  ...each(['/a', 'AA=='], 'fs.', 'writeText writeBinary readDirPage'),
  'fs.statDir': ['/a', ['.md']],
  'fs.readFiles': [['/a']],
  'fs.createDir': ['/a', { secret: true }],
  ...each([REF, 'a'], 'fs.', 'readDirIn readDirPageIn statIn deleteIn trashIn'),
  'fs.readTextIn': [REF, 'a', { facts: { home: REF } }],
  'fs.writeTextIn': [REF, 'a', '', { secret: true }],
  'fs.createDirIn': [REF, 'a', {}],
  'fs.readFilesIn': [REF, ['a']],
  'storage.getDataRoot': [],
  'workspace.locate': ['/a'],
  'workspace.sqliteIn': [
    REF,
    'a.db',
    { connId: 'c', operation: 'transaction', readOnly: false, statements: [{ text: '', values: [1], expectRows: 0 }] },
  ],
  'workspace.notebookIn': [REF, { id: 'n', operation: 'start', server: { url: 'http://h:1/a', secret: SECRET_REF } }],

  'textStream.create': [{ mode: 'data', capBytes: 4096 }],
  'textStream.append': [REF, 'text'],
  'textStream.read': [REF, 0],
  'textStream.wait': [REF, 0, 100, 'log'],
  'textStream.waitReady': [[REF], [0], 0],
  ...each([REF], 'textStream.', 'end fail snapshot close'),
  'resource.readRange': [REF, 0, 4],

  'http.request': [REQUEST, 'q'],
  'http.requestResources': [REQUEST, [{ ref: REF, mime: 'image/png' }]],
  'http.streamStart': ['s', REQUEST],
  ...each(['q'], '', 'http.cancel http.streamCancel exec.cancel git.cancel scope.detach.open'),
  'tunnels.start': [{ localToolId: 'ssh', operationId: 'forward', params: { sourceId: 's1', compress: true } }],
  ...each([REF, 0], '', 'tunnels.watch sidecar.transfer.watch sidecar.transfer.start'),
  ...each([REF], 'tunnels.', 'snapshot stop close'),
  ...each([REF], 'sidecar.transfer.', 'snapshot cancel close'),
  'sidecar.transfer.create': ['db', 'upload', {}, { bindings: { file: { source: REF } } }],

  'exec.run': ['ls', ['-l'], null, { env: { A_1: '' }, location: LOCATION, pty: { input: '', cols: 400 } }, 'q'],
  'native.run': [
    'docker',
    'ps',
    { all: true },
    { cwd: { root: REF, relativePath: '' }, bindings: { at: { entity: ENTITY } } },
  ],
  'native.start': ['ssh', 'connect', {}, { lease: REF, bindings: { key: { secret: SECRET } } }],
  'process.start': [
    '',
    [],
    { sidecar: 'db', sidecarHandshake: HANDSHAKE, envSecrets: { TOKEN: SECRET }, envUnset: ['A'] },
  ],
  ...each([REF], 'process.', 'stop sidecarReady'),
  'process.sidecarCall': [
    HANDLE,
    '/call',
    { method: 'POST', timeoutMs: 60_000, body: '{}', headers: { 'X-A': '' } },
    'q',
    { secrets: { token: { draft: 'field' } }, packageRoots: { driver: { lease: REF } } },
  ],
  'process.sidecarCancel': [HANDLE, 'q'],
  'git.run': [['status'], { cwd: '/p', stdin: '' }, 'q'],
  'git.remoteUrl': ['origin', '/p'],

  'terminal.open': [{ profileId: 'bash', profileGeneration: `tpg1-${'0'.repeat(32)}`, historyMode: 'off' }],
  'terminal.run': ['make all', { remote: REMOTE, envSecrets: { TOKEN: SECRET } }],
  'terminal.launch': ['top', [], { title: 'Top', env: {}, backgroundOnClose: true }],
  'terminal.launchSpec': [
    { tool: 'ssh', operation: 'connect', lease: REF, task: { handle: HANDLE, aclRevision: HANDLE } },
  ],
  'terminal.launchPrepared': [{ prepared: `managed-agent-view:${'a'.repeat(36)}`, historyMode: 'off' }],
  ...each([REF], 'terminal.', 'reveal stop release'),

  'services.call': ['spell', 1, 'check', [{}], { callId: 'c', signalArgument: 0, binding: '', selectionRevision: 0 }],
  'services.provide': ['acme.spell', 1, ['check', 'state'], ['state']],
  'hostservice.call': ['sessions', 'list', null, {}],
  'secrets.draftHostService': [HANDLE, 'sessions', 'list', null, { idempotencyKey: HANDLE }],
  'secrets.testDraft': ['field', { url: 'https://h', body: '{{vorn-secret-draft}}' }, { id: 'me', pointers: ['/a'] }],
  'scope.detach.close': [],
  'storage.txAbort': [REF],
  'storage.txSecretApply': [REF, CHANGE],
  'storage.txSecretDelete': [REF, SECRET_REF],
  ...each([REF, REF, ...COORDINATE], 'storage.txSecret', 'StoreCaptured ImportResource'),

  'documents.pdf.open': ['/a.pdf', null],
  ...each(['d', 1], 'documents.pdf.', 'page outline'),
  ...each(['d', 1, 0], 'documents.pdf.', 'text links'),
  ...each(['d'], 'documents.pdf.', 'meta print close'),
  'documents.pdf.render': ['d', 'v', 1, { page: 1, scale: 1.5, rotation: 90, ratio: 2, width: 10, height: 10 }],
  'view.rasterize': ['v', 1, { width: 10, height: 10, to: 'data' }],
  'view.loadImage': ['v', 1, '/a.png', { maxBytes: 1, maxPixels: 1, samplePixels: 1, clipboardPixels: 1 }],
  'view.fileEditor': ['v', { kind: 'apply', revision: 1, edits: [{ range: RANGE, text: '' }] }],
  ...each(['tree:1', null], '', 'view.treeChildren view.treeReveal view.treeInvalidate'),
  ...each(['nbdes:1', null, 'failed'], 'notebook.', 'deserialize serialize'),

  'agents.invoke': ['acme/review', 'run', null, 'q'],
  'agents.admit': ['reviewer', REF],
  'agents.attempt': [REF],
  'agents.invokeDependency': ['lease', 'acme/review', 'run'],
  'agents.tasks.execute': ['watch.next', {}],
  'agents.tasks.openAssociated': [{ schemaVersion: 1, kind: 'issue', id: 'A 1', taskId: 'task-1' }],
  'agents.ledger.read': [DIGEST],
  'agents.ledger.publishPatch': [DIGEST, []],
  'agents.ledger.watch': [true],
  ...each(['w'], 'agents.ledger.', 'readNext publishAbort'),
  ...each(['w', '{}'], 'agents.ledger.', 'publishAppend publishCommit'),
  'agents.gateway.publishTools': [[{ name: 'read', description: '', inputSchema: {} }], ['write']],
  ...each([], 'agents.', 'gateway.next mcpRegistry.inspect skillsRegistry.inspect'),
  ...each(['project', null, {}], 'agents.', 'mcpRegistry.save skillsRegistry.save'),
  ...each(['project', DIGEST, 'a'], 'agents.', 'mcpRegistry.remove mcpRegistry.oauth skillsRegistry.remove'),
  'agents.mcpRegistry.credential': ['machine', DIGEST, 'a', 'token', { handle: 'field', generation: 0 }],
  'agents.skillsRegistry.read': ['machine', 'a'],
  'agents.automations.fail': [`automation-invocation-${'a'.repeat(36)}`, 'automation_cancelled'],
};
