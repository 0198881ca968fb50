/*
 * Runs the IDE tools of agents end to end against small projects on disk, with the language
 * servers that startIdeTools brings up. Each test writes its files, sends calls through the same
 * api that a plugin uses, and compares the answers with places counted by hand in those files. The
 * first two tests read the project itself. The last two rename in an attempt's copy, and check
 * what the change names and that the project's own file stays as it was.
 */
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { IdeRefactoringResult } from '#contracts/shared/ai-tasks/refactoring/result.ts';
import { startIdeTools } from './testing.ts';

// These are 180 seconds for each test, since starting a language server and waiting for its first
// answers outlasts the usual limit of a unit test.
vi.setConfig({ testTimeout: 180_000 });

const TYPESCRIPT = {
  'tsconfig.json': '{"compilerOptions": {"strict": true, "lib": ["es2022"]}}',
  'lib.ts': 'export function twice(n: number): number {\n  return n * 2;\n}\n',
  'main.ts':
    "import { twice } from './lib';\nexport function four(): number {\n  parseInt('4', 10);\n  return twice(2);\n}\n",
};
/**
 * Lines and characters count from zero, as in the Language Server Protocol.
 */
const at = (line: number, character: number) => ({ line, character });

test('agents read the project through its real language server, each call by its own record in its own window', async () => {
  const ide = await startIdeTools(TYPESCRIPT);
  const { api, principal, attempt, data, record } = ide;
  const rows = await api.agentIdeCatalogue(principal, attempt);
  expect(rows).toHaveLength(13);
  expect(rows[0]).toMatchObject({ name: 'ide.symbols', wireName: 'ide_symbols', category: 'read' });

  // The three places are the declaration in lib.ts, and the import and the call in main.ts.
  const references = await data('ide.references', { path: 'lib.ts', position: at(0, 16) });
  expect(references.map((each: { path: string }) => each.path).toSorted()).toEqual(['lib.ts', 'main.ts', 'main.ts']);
  // A call of the standard library is left out, and said to be.
  const calls = await ide.invoke('ide.callHierarchy', { path: 'main.ts', position: at(1, 16), direction: 'outgoing' });
  expect(calls).toMatchObject({
    truncated: true,
    outcome: { ok: true, data: [{ to: { name: 'twice', path: 'lib.ts' } }] },
  });
  expect(await data('ide.workspaceSymbols', { query: 'four' })).toMatchObject([{ name: 'four' }]);
  expect(await data('ide.diagnostics', { path: 'main.ts' })).toEqual([]);

  // The first path fits the schema and fails because it climbs out of the project. The number
  // fails earlier, at the schema itself.
  await expect(data('ide.symbols', { path: '../outside.ts' })).rejects.toThrow('ide_path_outside_project');
  await expect(data('ide.symbols', { path: 1 })).rejects.toThrow('ide_request_invalid');

  // One recorded call is sent again and again with a single field changed. The refused variants
  // must come before the good one, because a served call uses up its record.
  const call = await record('ide.symbols', { path: 'lib.ts' });
  const invoke = (changed: object = {}) => api.agentIdeInvoke(principal, 'call', { ...call, ...changed });
  await expect(invoke({ args: { path: 'main.ts' } })).rejects.toThrow('ide_tool_receipt_missing');
  await expect(invoke({ revision: '2' })).rejects.toThrow('ide_tool_revision_mismatch');
  await expect(invoke({ projectId: 'other' })).rejects.toThrow('ide_tool_attempt_mismatch');
  // An unknown attempt fails at the check for a live attempt, which comes before the ledger is
  // read. That is why its code differs from that of the wrong project.
  await expect(invoke({ attemptId: 'other' })).rejects.toThrow('ide_tool_attempt_unavailable');
  expect(await invoke()).toMatchObject({ outcome: { ok: true } });
  await expect(invoke()).rejects.toThrow('ide_tool_receipt_used');
  await api.agentGatewayAttemptRevoke(principal, 'admission');
  // The record is already used, yet the answer names the attempt: whether it still lives is asked
  // first.
  await expect(invoke()).rejects.toThrow('ide_tool_attempt_unavailable');
});

test('an agent’s places are those of the files on disk, whatever is typed in the window', async () => {
  const ide = await startIdeTools(TYPESCRIPT);
  const typed = (name: 'lib.ts' | 'main.ts', text: string) =>
    ide.api.lspOpen({
      filePath: path.join(ide.folder, name),
      languageId: 'typescript',
      text,
      workspaceFolders: [ide.folder],
    });
  await typed('lib.ts', `export function unsaved(): void {}\n${TYPESCRIPT['lib.ts'].replace('n * 2', 'n + n')}`);
  await typed('main.ts', `// one\n// two\n${TYPESCRIPT['main.ts'].replace('twice(2)', 'twice(3)')}`);
  const references = await ide.invoke('ide.references', { path: 'lib.ts', position: at(0, 16) });
  // The call stands in a line that the disk has not.
  expect(references).toMatchObject({
    truncated: true,
    outcome: {
      data: [
        { path: 'lib.ts', range: { start: at(0, 16), end: at(0, 21) } },
        { path: 'main.ts', range: { start: at(0, 9), end: at(0, 14) } },
      ],
    },
  });
  expect(await ide.data('ide.symbols', { path: 'lib.ts' })).toMatchObject([
    { name: 'twice', range: { start: at(0, 0), end: at(2, 1) } },
  ]);
  // The position is the n in the body's line on disk. That line was changed in the window, so no
  // place there answers to it, and the call fails rather than guess.
  await expect(ide.data('ide.references', { path: 'lib.ts', position: at(1, 9) })).rejects.toThrow('unsaved changes');
});

test('a rename across files is computed in the copy, and leaves the project alone', async () => {
  const ide = await startIdeTools(TYPESCRIPT);
  const range = { start: at(0, 16), end: at(0, 21) };
  const target = { path: 'lib.ts', symbol: 'twice', range };
  // The graphs are handed in empty. Those of the answer have one node each, labelled twice before
  // the rename and double after it.
  const plan = {
    id: 'plan',
    revision: '1',
    goal: 'A better name',
    graphBefore: { nodes: [], edges: [] },
    graphAfter: { nodes: [], edges: [] },
    steps: [
      {
        id: 'rename',
        label: 'Rename',
        explanation: 'It doubles',
        dependsOn: [],
        operation: { kind: 'rename', newName: 'double' },
        target,
      },
    ],
  };
  const result = (await ide.data('ide.applyRefactoring', { plan })) as IdeRefactoringResult;
  // A change without a textDocument creates, moves or deletes a file. It becomes an empty string
  // here and would fail the comparison of names below.
  const edited = result.edit.documentChanges!.map((change) =>
    'textDocument' in change ? change.textDocument.uri : '',
  );
  expect(edited.map((uri) => path.basename(uri)).toSorted()).toEqual(['lib.ts', 'main.ts']);
  // The edit was computed in the copy, but its addresses must point into the project, where it
  // would be applied.
  expect(edited.every((uri) => uri.includes(ide.folder))).toBe(true);
  expect(result.plan.graphBefore.nodes).toMatchObject([{ label: 'twice', path: 'lib.ts' }]);
  expect(result.plan.graphAfter.nodes).toMatchObject([{ label: 'double', path: 'lib.ts' }]);
  expect(result.verification).toMatchObject({ diagnostics: { status: 'passed' }, tests: { status: 'unavailable' } });
  expect(readFileSync(path.join(ide.folder, 'main.ts'), 'utf8')).toBe(TYPESCRIPT['main.ts']);

  // The host finds the same change when it checks the review, and takes no other for it.
  const { review } = await ide.scan();
  // The verifier computes the change again from the plan and the selected steps, and compares it
  // with the digest of the review.
  const check = (artifactDigest: string | null, selectedSteps = ['rename']) =>
    ide.verify({ verifier: 'builtin/ide-refactoring', plan, selectedSteps, artifactDigest } as never);
  const { changeSetDigest } = review!;
  // The change is the same, but no tests were there to run, so the outcome is unavailable and not
  // passed.
  expect(await check(changeSetDigest)).toMatchObject({
    outcome: 'unavailable',
    reasonCode: 'ide_refactoring_checks_incomplete',
    refactoring: { edit: result.edit },
  });
  // Without a selected step the plan yields another change than the reviewed one, which is a
  // mismatch.
  expect(await check(changeSetDigest, [])).toMatchObject({
    outcome: 'failed',
    reasonCode: 'ide_refactoring_artifact_mismatch',
  });
  expect(existsSync(path.join(ide.folder, '.git', 'index.lock'))).toBe(false);
});

test('a refactoring knows what has become of the copy since the one before', async () => {
  const method = (name: string): string => `    def ${name}(self):\n        pass\n`;
  const ide = await startIdeTools({ 'a.py': `class A:\n${method('one')}${method('two')}` });
  const changedBy = async (symbol: string, line: number): Promise<unknown> => {
    const target = { path: 'a.py', symbol, range: { start: at(line, 8), end: at(line, 11) } };
    const graph = { nodes: [], edges: [] };
    const step = { id: 'rename', label: 'Rename', explanation: 'So', dependsOn: [], target };
    const steps = [{ ...step, operation: { kind: 'rename', newName: `${symbol}_now` } }];
    const plan = { id: 'plan', revision: '1', goal: 'A name', graphBefore: graph, graphAfter: graph, steps };
    const { edit } = (await ide.data('ide.applyRefactoring', { plan })) as IdeRefactoringResult;
    return edit.documentChanges!.map((change) => 'textDocument' in change && path.basename(change.textDocument.uri));
  };
  // Nothing says yet what made is, so the use of one in user.py cannot be tied to the class, and
  // the rename stays in a.py.
  await ide.write('user.py', 'from made import it\n\nit.one()\n');
  expect(await changedBy('one', 1)).toEqual(['a.py']);
  // This one says what the other file uses, and is none that names the method.
  await ide.write('made.py', 'from a import A\n\nit = A()\n');
  await ide.write('user.py', 'from made import it\n\nit.two()\n');
  // With made.py in place, it is known to be an A, and the use in user.py is renamed as well. A
  // server that had kept its earlier view of the files would miss it.
  expect(await changedBy('two', 3)).toEqual(['a.py', 'user.py']);
});
