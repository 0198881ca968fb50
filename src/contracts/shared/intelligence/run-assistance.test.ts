/*
 * Rows replace members of a valid proposal or explanation and say whether its check still passes.
 * Oversized rows are one past the bound: 8193 characters, 65 files, 17 commands.
 */
import { expect, test } from 'vitest';
import { isRunFailureExplanation, isRunProposal } from './run-assistance.ts';

// Unknown members such as `more` are allowed. A required file may be an empty text, a name may
// not.
test.each<[object, boolean]>([
  [{ more: 1 }, true],
  [{ requiredFiles: [''] }, true],
  [{ destination: 'other' }, false],
  [{ name: '' }, false],
  [{ name: 'n'.repeat(8193) }, false],
  [{ configuration: [] }, false],
  [{ requiredFiles: Array(65).fill('a') }, false],
  [{ errors: null }, false],
])('a run proposal with %j: %s', (change, fits) => {
  const proposal = {
    destination: 'launch',
    id: 'a',
    name: 'Start',
    explanation: 'why',
    configuration: { type: 'node' },
    requiredFiles: [],
    errors: [],
  };
  expect(isRunProposal({ ...proposal, ...change })).toBe(fits);
});

const command = { id: 'a', command: 'npm i', cwd: '/p', shell: 'sh', explanation: 'why', changesEnvironment: true };

// The unchanged base passes with an empty explanation and empty lists. Sources go through
// `isFactSource`, which wants `https:`, and a NUL character spoils a command's text.
test.each<[object, boolean]>([
  [{}, true],
  [{ commands: [command], sources: [{ kind: 'task', taskId: 't' }] }, true],
  [{ commands: [{ ...command, cwd: '' }] }, false],
  [{ commands: [{ ...command, shell: 's\0h' }] }, false],
  [{ commands: [{ ...command, changesEnvironment: 'no' }] }, false],
  [{ commands: Array(17).fill(command) }, false],
  [{ sources: [{ kind: 'rule', url: 'http://example.com' }] }, false],
  [{ cause: 'weather' }, false],
])('an explanation of a failed run with %j: %s', (change, fits) => {
  expect(isRunFailureExplanation({ cause: 'unknown', explanation: '', sources: [], commands: [], ...change })).toBe(
    fits,
  );
});
