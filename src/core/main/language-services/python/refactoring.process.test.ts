/*
 * Runs extractions with a real Python interpreter and compares the document text that results.
 * `refactoring` builds a service on a fresh temporary folder, and its `extract` turns a marked
 * text into a request and applies the edit of each action that comes back. The last test calls
 * `offset` directly and needs no process.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspRange } from '#contracts/shared/lsp/protocol.ts';
import { PositionReader } from '#core/shared/text/text-edits.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { program } from '../../../../../test/program.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { createProcessExecution } from '../../platform/process/process-execution.ts';
import { offset, PythonRefactoring } from './refactoring.ts';

interface Action {
  edit: { changes: Record<string, { range: LspRange; newText: string }[]> };
}

/**
 * Only a missing argument takes the default interpreter; an explicit null stands for a project
 * where none is selected.
 */
function refactoring(python: string | null = program('rope') && program('systemPython')) {
  const root = temporaryFolder();
  const service = new PythonRefactoring({
    authorize: () => root,
    resolvePython: async () => (python === null ? null : { executablePath: python }),
    environment: { ...process.env, PYTHONPATH: root },
    executeProcess: createProcessExecution().executeProcess,
  });
  /** The selection stands between « and ». Answers the text after each action. */
  async function extract(marked: string, kind = 'refactor.extract.variable', triggerKind = 1): Promise<string[]> {
    const text = marked.replaceAll(/[«»]/g, '');
    // Positions refer to the text without marks, so the end loses one for the opening mark. In `x
    // = «1»` the marks are at 4 and 6, which gives the selection 4 to 5.
    const positions = new PositionReader(text);
    const actions = (await service.request({
      method: 'textDocument/codeAction',
      document: { filePath: join(root, 'a.py'), languageId: 'python', text, workspaceFolders: [root] },
      range: { start: positions.at(marked.indexOf('«')), end: positions.at(marked.indexOf('»') - 1) },
      extra: { context: { only: [kind], triggerKind } },
    })) as Action[];
    return actions.map(({ edit }) => {
      const { range, newText } = Object.values(edit.changes)[0]![0]!;
      return text.slice(0, offset(text, range.start)) + newText + text.slice(offset(text, range.end));
    });
  }
  return { root, service, extract };
}

// The cases put a character of two UTF-16 units before the selection, use carriage returns, occupy
// the names that would come first, and declare another encoding than the text is sent in.
test.each([
  ['x = f("😀", «1 + 2»)\n', 'new_variable = 1 + 2\nx = f("😀", new_variable)\n'],
  ['a = 1\r\nx = «a + 2»\r\n', 'a = 1\r\nnew_variable = a + 2\r\nx = new_variable\r\n'],
  [
    'import new_variable.a, b as new_variable_1\nx = «1 + 2»\n',
    'import new_variable.a, b as new_variable_1\nnew_variable_2 = 1 + 2\nx = new_variable_2\n',
  ],
  [
    '#!python\n# coding: latin-1\nx = f("éé", «1 + 2»)\n',
    '#!python\n# coding: latin-1\nnew_variable = 1 + 2\nx = f("éé", new_variable)\n',
  ],
])('a variable is extracted from %j', async (before, after) => {
  expect(await refactoring().extract(before)).toEqual([after]);
});

test('statements make a function only, and nothing of the project is run', async () => {
  const { root, extract } = refactoring();
  // Were the project on the import path, this module would take the place of the standard `json`
  // and leave a ".ran" file behind.
  writeFiles(root, { 'json.py': 'open(__file__ + ".ran", "w")' });
  // The kind "refactor" asks for both extractions. Statements can't become a variable, so one
  // action is left.
  const offered = await extract('def f(a):\n    «b = a + 1\n    print(b)»\n', 'refactor');
  expect(offered).toEqual([expect.stringContaining('def new_function(a):')]);
  expect(existsSync(join(root, 'json.py.ran'))).toBe(false);
});

test('a failure says why, the light bulb starts nothing, and a disposal cancels', async () => {
  const { root, extract, service } = refactoring();
  await expect(extract('x = «1» +\n')).rejects.toThrow(': SyntaxError');
  await expect(refactoring(null).extract('x = «1»\n')).rejects.toThrow(t('lspErrors.extractionNoPython'));
  // Trigger kind 2 is answered before an interpreter is looked for, so even null gives an empty
  // list and no error.
  expect(await refactoring(null).extract('x = «1»\n', 'refactor', 2)).toEqual([]);
  // A virtual environment made without pip has an interpreter but no rope.
  execFileSync(program('systemPython'), ['-m', 'venv', '--without-pip', join(root, 'bare')]);
  await expect(refactoring(join(root, 'bare/bin/python')).extract('x = «1»\n')).rejects.toThrow(/[“«]rope/);
  // The expectation is attached before the disposal, so the rejection already has a handler when
  // it comes.
  const late = expect(extract('x = «1»\n')).rejects.toMatchObject({ code: -32800 });
  await service.dispose();
  await late;
});

test('a position lies in its line, whose carriage return is no part of it', () => {
  const at = (line: number, character: number) => () => offset('ab\r\nc', { line, character });
  expect([at(0, 2)(), at(1, 1)()]).toEqual([2, 5]);
  expect(at(0, 3)).toThrow('outside the line');
  expect(at(2, 0)).toThrow('outside the document');
  expect(at(0, -1)).toThrow('Invalid extraction selection');
});
