/*
 * Pins down how values are read out of a plugin manifest: file scopes, paths, file types,
 * settings, action slots, notebook extensions, schedules and the dependency graph. The tests call
 * the readers directly with small literals or with FULL_MANIFEST, and they share no state that
 * changes. Most expectations concern the edges: which input is dropped, which falls back to a
 * default, and which is refused with null, an issue or a throw.
 */
import { expect, test } from 'vitest';
import { pluginAgentContributionReferences } from '../agents/references.ts';
import { canonicalScheduleDeclaration } from '../schedules/tasks.ts';
import { pluginScheduleMethodClass } from '../schedules/runs.ts';
import { pluginFileScopes } from './capabilities.ts';
import { pluginCommandActionSlots, viewActionSlotsIssue } from './contributions/commands.ts';
import { selectPluginNotebookSerializers } from './contributions/notebook-selection.ts';
import {
  declaredSettings,
  pluginFreeSecretScope,
  pluginSettingScope,
  readPluginSettingValue,
} from './contributions/settings.ts';
import { pluginTerminalAdvisors } from './contributions/terminal-advisors.ts';
import { pluginManifestGraphRuleIssue } from './dependencies/graph.ts';
import { pluginHostServices } from './dependencies/host-services.ts';
import { isPluginReadPath, pluginFileTypeCandidates, pluginWritePaths, safeRelPath } from './paths.ts';
import { FULL_MANIFEST } from './testing.ts';

// Columns are the declared capabilities, the builtin flag, the permitted names and the scopes
// joined by spaces. Declaring nothing gives a builtin plugin all three scopes and another plugin
// none. A declared name counts only if it is also permitted: in the last row "files" is declared
// but not permitted and "files-picked" is permitted but not declared, so only "workspace" is left.
test.each([
  [[], true, [], 'private workspace picked'],
  [[], false, [], ''],
  [['files-private'], true, [], ''],
  [['files'], false, ['files'], 'private workspace picked'],
  [['files', 'files-workspace'], false, ['files-workspace', 'files-picked'], 'workspace'],
])(
  'declaring %j, builtin %s, permitted %j: the file scopes are "%s"',
  (capabilities, builtin, permitted: string[], scopes) => {
    expect(pluginFileScopes({ capabilities }, builtin, (name) => permitted.includes(name)).join(' ')).toBe(scopes);
  },
);

test('no path leaves the folder that it is joined to', () => {
  // Both separators, a drive prefix, a leading or trailing space and a NUL are covered, because a
  // check for "../" alone would let several of these through.
  const leaving = ['', '/a', '\\\\host\\a', 'c:a', ' /a', 'a/../..', 'a\\..\\..', '.. ', 'a\0'];
  expect(leaving.filter(isPluginReadPath)).toEqual([]);
  // Even "a/../b", which would resolve to a place inside the folder, is null: a parent step is
  // refused, not resolved.
  expect(['/a', '\\a', './C:/a', 'a/../b', '.', 1].map(safeRelPath)).toEqual(Array(6).fill(null));
  // An accepted path comes back normalised, with the leading "./" gone, backslashes turned round
  // and the double slash collapsed.
  expect(safeRelPath('./a\\b//c')).toBe('a/b/c');
  // A bare string keeps its spaces and gets the default kind and scope, while an object that gives
  // only a path yields no row.
  expect(pluginWritePaths({ writePaths: [' .a ', { path: 'b' }] })).toEqual([
    { path: ' .a ', kind: 'directory', scope: 'project' },
  ]);
});

// Candidates are lower-cased and run from the longest to the shortest, so "tar.gz" comes before
// "gz". Leading dots open no extension, and a dot in a folder name does not count, with a
// backslash ending the folder too.
test.each([
  ['Report.Tar.GZ', ['tar.gz', 'gz']],
  ['.bashrc', []],
  ['..eslintrc.json', ['json']],
  ['a..b', ['.b', 'b']],
  ['a.', ['']],
  ['x.y\\Makefile', []],
])('the file types of %s are %j', (name, types) => expect(pluginFileTypeCandidates(name)).toEqual(types));

test('a stored value that its setting does not admit reads as the default', () => {
  const [mode, rows] = declaredSettings(FULL_MANIFEST);
  // 2 is admitted; 6, the string "2" and null all read as the default 5, so a stored string is not
  // converted to a number.
  expect([2, 6, '2', null].map((value) => readPluginSettingValue(rows!, { rows: value }))).toEqual([2, 5, 5, 5]);
  expect(readPluginSettingValue(mode!, { mode: 'slow' })).toBe('fast');
});

test('a project package keeps nothing for the machine but the settings that it declared so', () => {
  const project = { contributes: { settings: [{ key: 'a', scope: 'machine' }] } };
  expect(['a', 'b'].map((key) => pluginSettingScope(project, key))).toEqual(['machine', 'project']);
  expect(pluginSettingScope({ dataScope: 'machine' }, 'b')).toBe('machine');
  // Asking for "machine" where the package keeps its data in the project gives null, not a quiet
  // fall back to "project".
  expect([pluginFreeSecretScope(project), pluginFreeSecretScope(project, 'machine')]).toEqual(['project', null]);
});

test('a gesture carries only slots that the plugin has the authority for', () => {
  // "root" and "terminal-launch" are dropped, the second although "exec" is among the optional
  // capabilities. The repeated "dialog" collapses to one, and "agent-task-create" stays because
  // the "create" operation is declared.
  const actionSlots = ['root', 'dialog', 'dialog', 'terminal-launch', 'agent-task-create'];
  const contributes = { commands: [{ id: 'run', actionSlots }], agentTaskAccess: { operations: ['create'] } };
  expect(pluginCommandActionSlots({ optionalCapabilities: ['exec'], contributes }, 'run')).toEqual([
    'dialog',
    'agent-task-create',
  ]);
  expect(viewActionSlotsIssue(['dialog'], [], 'click')).toBeNull();
  expect(viewActionSlotsIssue(['dialog'], [], 'scroll')?.key).toBe('viewActionSlotEvent');
});

test('the plugin whose id sorts first gets a notebook extension, in whatever order they come', () => {
  // "book" has no leading dot, so it is neither selected nor refused; only ".book" is contested.
  const manifest = { contributes: { notebooks: [{ type: 'book', extensions: ['book', '.book'] }] } };
  for (const ids of [
    ['a', 'b'],
    ['b', 'a'],
  ]) {
    expect(selectPluginNotebookSerializers(ids.map((pluginId) => ({ pluginId, manifest })))).toEqual({
      selected: [{ pluginId: 'a', type: 'book', extension: '.book' }],
      refused: [{ pluginId: 'b', type: 'book', extension: '.book', winnerId: 'a' }],
    });
  }
});

test('projections fill in defaults', () => {
  const advisors = (row: unknown) => pluginTerminalAdvisors({ contributes: { terminalAdvisors: [row] } });
  expect(advisors({ id: 'a' })).toEqual([{ id: 'a', scope: 'workspace', priority: 0 }]);
  expect(() => advisors('a')).toThrow('terminal_advisor_invalid');
  // The row with no id is left out without an error, unlike the malformed advisor above, which
  // throws.
  expect(pluginHostServices({ dependencies: { hostServices: [{}, { id: 'a' }] } })).toStrictEqual([
    {
      id: 'a',
      catalog: '',
      contractDigest: '',
      operations: [],
      required: false,
      coordinate: 'host-service-coordinate',
      address: 'own-deployment',
      credential: 'none',
    },
  ]);
  // The reference is split at the slash and the "@", and the version comes out as a number.
  expect(pluginAgentContributionReferences(FULL_MANIFEST)).toEqual([
    {
      slot: 'tools',
      reference: 'other.plugin/search@1',
      owner: 'other.plugin',
      canonicalId: 'other.plugin/search',
      version: 1,
    },
  ]);
});

test('what a person agrees to for a schedule has one spelling, and no dialog among it', () => {
  const [task] = FULL_MANIFEST.contributes!.backgroundTasks!;
  // The operations are sorted and the repeated "b" is removed, so the order in which a plugin
  // lists them does not change the text that was agreed to.
  expect(canonicalScheduleDeclaration(task!, ['b', 'a', 'b']).join(' ')).toBe(
    'task refresh scope project interval 5:15:60 catchUp one:30 timeout 60000 operations a b dependencies',
  );
  expect(pluginScheduleMethodClass('ui.pick')).toEqual({ schedulable: false, reason: 'gesture' });
});

// "a>b:other" is an edge from a to b that expects the kind "other"; without a suffix it expects
// "own". In the role row two edges expect different kinds of the same external node x.
test.each([
  ['a>b b>c a>c', null],
  ['a>b b>c c>b', { key: 'manifestGraphCycle', vars: { id: 'B' } }],
  ['a>z', { key: 'manifestGraphDangling', vars: { id: 'A', reference: 'z' } }],
  ['a>b:other', { key: 'manifestGraphKind', vars: { expected: 'other', actual: 'own' } }],
  ['a>x b>x:other', { key: 'manifestGraphRole', vars: { expected: 'own', actual: 'other' } }],
  ['a>b a>c a>x', { key: 'manifestGraphFanOut', vars: { id: 'A', max: 2 } }],
])('the graph %s', (written, issue) => {
  // Labels are the ids in capitals, so an expected "B" shows that the issue names a node by its
  // label.
  const nodes = ['a', 'b', 'c', 'x'].map((id) => ({ id, kind: 'own', label: id.toUpperCase(), external: id === 'x' }));
  const edges = written.split(' ').map((edge) => {
    const [from = '', to = '', expects = 'own'] = edge.split(/[>:]/);
    return { graph: 'g', from, slot: 's', to, reference: to, expects };
  });
  // The result is wrapped in an object so that one partial match serves both the null row and the
  // issues.
  expect({ issue: pluginManifestGraphRuleIssue({ nodes, edges }, { nodes: 9, edges: 9, fanOut: 2 }) }).toMatchObject({
    issue,
  });
});
