/*
 * Tests the guards for control requests, file editor requests and published problems, each with
 * accepted and refused input. The refused ones mostly differ from an accepted one in a single
 * member, which shows the rule at work. Control requests are built from a shared identity plus the
 * members of one phase.
 */
import { expect, test } from 'vitest';
import { mintPluginRefHandle } from '../contracts/refs.ts';
import { isPluginFileEditorRequest } from '../workers/argument-primitives/file-editor.ts';
import { isPublishProblemsArgs } from '../workers/argument-primitives/problems.ts';
import { isPluginServiceControlRequest } from './control-requests.ts';

const uuid = '3b241101-e2bb-4255-8caf-4136c566a962';
const identity = { ticket: uuid, pluginId: 'sample.notes', sessionId: uuid, generation: 'a'.repeat(32) };
const ticket = mintPluginRefHandle();
/**
 * Complete without a tunnel, which is optional. The rows below add one or spoil the deadline.
 */
const scope = { phase: 'scope-open', invocationId: 'a', deadlineAt: 1 };

test.each([
  [{ phase: 'activate', service: 's', providerIds: ['a'], deadlineAt: 1 }, true],
  [{ phase: 'activate', service: 's', providerIds: ['a', 'a'], deadlineAt: 1 }, false],
  [{ phase: 'hold' }, true],
  [{ ...scope, tunnel: { ticket, invocationId: 'a' } }, true],
  [{ ...scope, tunnel: { ticket, invocationId: 'b' } }, false],
  [{ ...scope, tunnel: { ticket: 'any', invocationId: 'a' } }, false],
  [{ ...scope, deadlineAt: 0 }, false],
  [{ phase: 'document-close' }, true],
  [{ phase: 'document-close', mode: 'read' }, false],
])('the control request %j passes: %s', (request, passes) => {
  expect(isPluginServiceControlRequest({ ...identity, ...request })).toBe(passes);
});

test('a file editor request has the members of its phase alone', () => {
  // The second has a member that "release" doesn't take, and the third lacks what "prepare" needs.
  const phases = [{ phase: 'release' }, { phase: 'release', fingerprint: 'f' }, { phase: 'prepare' }];
  const requests = phases.map((phase) => ({ ticket: 't', generation: 'g', path: '/a', ...phase }));
  expect(requests.map((request) => isPluginFileEditorRequest(request))).toEqual([true, false, false]);
});

test('published problems are few and well formed', () => {
  const start = { line: 0, character: 0 };
  const problem = { range: { start, end: start }, message: 'wrong' };
  // Each entry is a whole argument list. The last is refused for its third argument, although its
  // list of problems may be empty.
  const calls = [
    ['/a', [problem]],
    ['/a', [{ ...problem, severity: 5 }]],
    ['/a', Array(101).fill(problem)],
    ['/a', [], null],
  ];
  expect(calls.map((call) => isPublishProblemsArgs(call))).toEqual([true, false, false, false]);
});
