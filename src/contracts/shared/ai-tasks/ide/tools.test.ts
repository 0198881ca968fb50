/*
 * Checks the argument schemas that agents are given and the form of a tool's answer. Schemas are
 * tried through the matcher with one fitting and one unfitting set of arguments, and answers by
 * changing one valid answer.
 */
import { expect, test } from 'vitest';
import { validateAgentActionGraph } from '../graph.ts';
import { matchesPluginToolSchema } from '../tool-schema.ts';
import { IDE_TOOL_CATALOGUE, IDE_TOOL_LIMITS, ideToolInputSchema, isIdeToolResult } from './tools.ts';

const position = { line: 0, character: 0 };
const path = 'a.ts';

// Columns are the tool, arguments that fit and arguments that do not. Lines of a position count
// from 0 but those of a breakpoint from 1. The name outside the catalogue gets the default schema,
// which requires both path and position.
test.each<[string, object, object]>([
  ['ide.symbols', { path, limit: 1 }, { path, position }],
  ['ide.diagnostics', { path }, { path, limit: IDE_TOOL_LIMITS.items + 1 }],
  ['ide.workspaceSymbols', { query: '' }, { path }],
  ['ide.references', { path, position, includeDeclaration: true }, { path }],
  ['ide.callHierarchy', { path, position, direction: 'incoming' }, { path, position, direction: 'subtypes' }],
  ['ide.typeHierarchy', { path, position, direction: 'subtypes' }, { path, position, direction: 'incoming' }],
  ['ide.applyRefactoring', { plan: {} }, { plan: {}, selectedSteps: Array(65).fill('a') }],
  ['ide.runTests', { planId: 'project-tests' }, { planId: 'build' }],
  ['ide.runTask', { planId: 'build' }, {}],
  ['ide.profile.run', { planId: 'active-profile' }, { planId: 'project-tests' }],
  ['ide.debug.start', { planId: 'active-debug' }, { planId: 'active-profile' }],
  ['ide.debug.evaluate', { sessionId: 's', expression: 'a' }, { sessionId: 's', expression: 'a', frameId: -1 }],
  ['ide.debug.setBreakpoint', { sessionId: 's', path, line: 1 }, { sessionId: 's', path, line: 0 }],
  ['ide.other', { path, position }, { path }],
])('%s takes its own arguments alone', (tool, right, wrong) => {
  const schema = ideToolInputSchema(tool);
  expect([right, wrong].map((args) => matchesPluginToolSchema(args, schema))).toEqual([true, false]);
  expect(validateAgentActionGraph(schema, 4096)).toBe(true);
});

test('the schemas cover the catalogue', () => {
  // A tool without its own case would get the default schema with no error, so a new entry needs
  // its own look at the switch as well as a new count here.
  expect(Object.keys(IDE_TOOL_CATALOGUE)).toHaveLength(13);
  expect(ideToolInputSchema('ide.symbols').properties['path']).toEqual({
    type: 'string',
    'x-vorn-workspace-path': true,
  });
});

const failure = (message: string) => ({ outcome: { ok: false, code: 'ide_failed', message } });

// The letter я takes two bytes in UTF-8, so 8,192 of them fill the 16,384 bytes exactly. One more
// "a" exceeds that with just 8,193 characters, which only the byte count notices. The name
// "toString" is inherited by every plain object, so the lookup must ask for own members.
test.each<[string, object, boolean]>([
  ['data', {}, true],
  ['no data', { outcome: { ok: true } }, false],
  ['data and a code', { outcome: { ok: true, data: 1, code: 'a' } }, false],
  ['a written flag', { outcome: { ok: 'true', data: 1 } }, false],
  ['the longest message', failure('я'.repeat(IDE_TOOL_LIMITS.textBytes / 2)), true],
  ['a message that is a byte too long', failure(`a${'я'.repeat(IDE_TOOL_LIMITS.textBytes / 2)}`), false],
  ['a failure with data', { outcome: { ok: false, code: 'a', message: '', data: 1 } }, false],
  ["another tool's category", { category: 'execute' }, false],
  ['an unknown tool', { tool: 'toString' }, false],
  ['a member too many', { more: 1 }, false],
])('an answer with %s', (_name, change, fits) => {
  // Null counts as data, since only undefined is refused.
  const answer = {
    schema: 'ide.tool-result@1',
    tool: 'ide.symbols',
    category: 'read',
    projectId: 'p',
    taskId: 't',
    attemptId: 'a',
    revision: 'git:1',
    truncated: false,
    outcome: { ok: true, data: null },
  };
  expect(isIdeToolResult({ ...answer, ...change })).toBe(fits);
});
