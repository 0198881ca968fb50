/*
 * Tests the checks on agent actions, from the definition through the route and invocation to the
 * task that carries them out. Each test first shows that its unchanged value passes and then
 * breaks one agreement at a time, except for the table of refused definitions, which relies on the
 * test before it. Much of what is refused is well formed in itself and wrong only beside another
 * part, such as the live action, the current subject or the owner.
 */
import { expect, test } from 'vitest';
import {
  validateAgentActionDefinition,
  validateAgentActionInvocation,
  validateAgentActionRouteRequirement,
  validateAgentActionSubject,
  validateAgentActionTaskBinding,
  type AgentActionDefinition,
} from './actions.ts';
import { AGENT_ACTION_LIMITS } from './limits.ts';
import { analysisAction, invocationOf, preparingAction } from './testing.ts';

const analysis = analysisAction();
const preparing = preparingAction();
const { route, result } = preparing.requirements;
/**
 * The merge goes one level deep: a changed "result" replaces the whole of it, so the cases spread
 * the old one in themselves.
 */
const withRequirements = (changed: object): object => ({
  ...preparing,
  requirements: { ...preparing.requirements, ...changed },
});

test('an action whose risk, route and deliveries agree is valid for its owner alone', () => {
  expect([analysis, preparing].every((action) => validateAgentActionDefinition(action, 'acme.review'))).toBe(true);
  // The same definition has just passed for 'acme.review', so the owner alone decides here.
  expect(validateAgentActionDefinition(analysis, 'other')).toBe(false);
});

test.each([
  ['an analysis in an isolated copy', { ...preparing, risk: 'analysis' }],
  ['a preparation that delivers', withRequirements({ deliveries: [{ id: 'acme.review/push', version: 1 }] })],
  ['a delivery without one', { ...preparing, risk: 'delivering' }],
  [
    'a result over the report',
    withRequirements({ result: { ...result, maxBytes: AGENT_ACTION_LIMITS.reportBytes + 1 } }),
  ],
  ['another id', { ...preparing, id: 'acme.review/other' }],
  ['a secret in its schema', withRequirements({ result: { ...result, dataSchema: { properties: { apiKey: {} } } } })],
  ['an unknown member', { ...preparing, extra: 1 }],
])('%s is refused', (_name, definition) => {
  // No owner is given, so none of these refusals comes from comparing it with the caller's.
  expect(validateAgentActionDefinition(definition)).toBe(false);
});

test.each([
  [{ capabilities: ['structured-result'] }],
  [{ capabilities: ['workspace-isolated'] }],
  [{ workspace: 'read-only', capabilities: ['structured-result', 'workspace-read'] }],
  [{ delivery: true }],
  [{ verification: true }],
])('a route that contradicts itself is refused: %j', (changed) => {
  // The unchanged route passes first, which leaves the change as the reason for the refusal below.
  expect(validateAgentActionRouteRequirement(route)).toBe(true);
  expect(validateAgentActionRouteRequirement({ ...route, ...changed })).toBe(false);
});

test('an invocation fits the live action and the subject as it is now', () => {
  // Changes go into the invocation, while the options hold what the caller knows at that moment.
  const valid = (action: AgentActionDefinition, changed: object = {}, options = {}): boolean =>
    validateAgentActionInvocation({ ...invocationOf(action), ...changed }, action, options);
  const { subject } = invocationOf(analysis);
  expect(valid(analysis, {}, { ownerPlugin: 'acme.review', currentSubject: subject })).toBe(true);
  expect(valid(preparing, { requestedMode: 'diagnose-and-prepare' })).toBe(true);

  // The preparing action has just accepted this mode, so the refusal depends on the action and not
  // on the word.
  expect(valid(analysis, { requestedMode: 'diagnose-and-prepare' })).toBe(false);
  expect(valid(analysis, { subject: { ...subject, kind: 'test' } })).toBe(false);
  expect(valid(analysis, { subject: { ...subject, data: 'x'.repeat(1024) } })).toBe(false);
  // The revision has the form of a digest but is not that of the action, as after the action was
  // changed.
  expect(valid(analysis, { descriptorRevision: `sha256:${'0'.repeat(64)}` })).toBe(false);
  // The invocation is untouched here; the subject has moved on to another revision since it was
  // made.
  expect(valid(analysis, {}, { currentSubject: { ...subject, revision: '2' } })).toBe(false);
  // The caller's own check of the data can refuse what the general rules accept.
  expect(valid(analysis, {}, { validateSubjectData: () => false })).toBe(false);
  expect(validateAgentActionSubject({ ...subject, data: { password: 'x' } })).toBe(false);
});

test('a task and its action name the same owner, goal and association', () => {
  const { subject, ...invocation } = invocationOf(preparing);
  // The association is derived from the subject, so its id and revision agree with the action's.
  const association = { namespace: 'acme.review', kind: 'document', id: subject.id, revision: subject.revision };
  const action = { ...invocation, subject, actionVersion: 1, requirements: preparing.requirements, association };
  // The owner stands here three times, as owner, origin and the association's namespace. The
  // association is a copy, so it has to match by its content and not as the same object.
  const task = {
    kind: 'plugin-action',
    action,
    ownerPlugin: 'acme.review',
    goalRef: { kind: 'agent-action', id: action.actionId },
    origin: { kind: 'plugin', principalId: 'acme.review' },
    associations: [{ ...association }],
  };
  expect(validateAgentActionTaskBinding(task)).toBe(true);
  // Each change breaks one link between the task and its action and leaves the action as it was.
  for (const changed of [
    { kind: 'structured-session' },
    { ownerPlugin: 'other' },
    { goalRef: { kind: 'agent-action', id: 'acme.review/other' } },
    { associations: [{ ...association, revision: '2' }] },
  ]) {
    expect(validateAgentActionTaskBinding({ ...task, ...changed })).toBe(false);
  }
});
