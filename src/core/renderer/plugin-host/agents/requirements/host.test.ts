/*
 * Exercises the requirement host against a real contribution registry, selection journal and ref
 * registry, with a test clock that moves time by hand. One plugin declares a requirement for each
 * way of selecting, and publishing or withdrawing contributions then drives the host through its
 * subscription. The tests follow refs from projection to admission to consumption, and end with
 * the chooser paging over the same host.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PluginAgentRequirement } from '#contracts/plugin-api/agents/declarations.ts';
import { createTestClock, type TestClock } from '#core/shared/lifecycle/testing.ts';
import { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import { createPluginRefApplicationBudget } from '../../api/ref-budget.ts';
import { PluginRefRegistry } from '../../api/ref-registry.ts';
import { AgentContributionRegistry } from '../contributions/registry.ts';
import { action, publication, tool } from '../contributions/testing.ts';
import { chooseAgentRequirementProviders, type AgentChooserAnswer } from './chooser.ts';
import { AgentRequirementHost } from './host.ts';
import { AGENT_ADMISSION_LIMITS } from './limits.ts';

let clock: TestClock;
let registry: AgentContributionRegistry;
let journal: PluginServiceSelectionJournal;
let refs: PluginRefRegistry;
let host: AgentRequirementHost;

/**
 * Leaving `selection` out, rather than passing undefined, lets the host's default of a single
 * provider apply.
 */
const requirement = (id: string, selection?: PluginAgentRequirement['selection']): PluginAgentRequirement => ({
  id,
  kind: 'agent.action@1',
  ...(selection && { selection }),
  providers: 'open',
});

beforeEach(() => {
  clock = createTestClock();
  registry = new AgentContributionRegistry();
  journal = new PluginServiceSelectionJournal();
  refs = new PluginRefRegistry('crew', createPluginRefApplicationBudget(), (error) => expect.fail(String(error)));
  // The source is a thin view of the registry, so that the host sees publications at once and
  // admissions come from the same place.
  const source = {
    list: () => registry.snapshot({ includeHost: true }),
    subscribe: (listener: () => void) => registry.subscribe(listener),
    admit: (id: string) => registry.admitAction(id),
  };
  host = new AgentRequirementHost(source, journal, clock);
  host.register({
    pluginId: 'crew',
    refs,
    requirements: [requirement('one'), requirement('pick', 'user'), requirement('all', 'set')],
  });
});
// The host goes first: its subscription and refs are given up while the registries that they
// belong to still exist.
afterEach(async () => {
  host.dispose();
  refs.dispose();
  await registry.dispose();
});

const publish = (pluginId: string, tier: 'product' | 'standard' = 'standard') =>
  registry.publish(publication(pluginId, 1, [action('do')], { tier }));
const idsOf = (id: string): string[] => host.project('crew', id).entries.map(({ canonicalId }) => canonicalId);
const code = (expected: string) => expect.objectContaining({ code: expected }) as Error;

// With `a`, `a.product` and `b` published, the single requirement gets nothing rather than a
// guess. The set takes the two product rows in code unit order, and `pick` waits for the person
// although product rows exist.
test('one provider is taken, two are ambiguous, and only those of the product are taken unasked as a set', () => {
  expect(host.project('crew', 'one')).toMatchObject({ available: false, reason: 'agent_requirement_unavailable' });
  publish('b', 'product');
  expect(idsOf('one')).toEqual(['b/do']);
  publish('a');
  publish('a.product', 'product');
  expect(host.project('crew', 'one')).toMatchObject({ entries: [], reason: 'agent_requirement_ambiguous' });
  expect(idsOf('all')).toEqual(['a.product/do', 'b/do']);
  expect(host.project('crew', 'pick').reason).toBe('agent_requirement_unselected');
});

test('a ref serves until the candidates move, and what the person chose is not replaced', () => {
  const chosen = publish('a');
  publish('b');
  host.choose('crew', 'pick', ['a/do']);
  const first = host.project('crew', 'pick').entries[0]!.ref;
  expect(host.project('crew', 'pick').entries[0]!.ref).toBe(first);
  expect(host.choose('crew', 'pick', ['a/do'])).toMatchObject({ changed: false });
  // A tool is not of the required kind, so the candidate list, its revision and the ref stay as
  // they were.
  registry.publish(publication('c', 1, [tool('other')]));
  expect(host.project('crew', 'pick').entries[0]!.ref).toBe(first);
  chosen.dispose();
  // The withdrawal has already released the ref, so it fails to resolve at all instead of being
  // found stale. `b/do` is still there but does not step in.
  expect(() => host.admit('crew', 'pick', first)).toThrow(code('invalid_agent_contribution_ref'));
  expect(host.project('crew', 'pick')).toMatchObject({ entries: [], reason: 'agent_requirement_unavailable' });
});

test('an admission pays for one attempt, and a repeated request still finds its decision', () => {
  publish('a');
  const { admission } = host.admit('crew', 'one', host.project('crew', 'one').entries[0]!.ref);
  const decision = host.decision('crew', admission);
  expect(decision).toEqual({ requirementId: 'one', canonicalId: 'a/do', ownerGeneration: 1, dependencies: [] });
  expect(host.consume('crew', admission).isCurrent()).toBe(true);
  expect(() => host.consume('crew', admission)).toThrow(code('agent_admission_consumed'));
  // The copy shows that an admission is recognised by its contents and not by object identity, and
  // that its decision outlives the attempt.
  expect(host.decision('crew', { ...admission })).toEqual(decision);
});

test('an admission ends with its time and with its action', async () => {
  publish('a');
  const admit = () => host.admit('crew', 'one', host.project('crew', 'one').entries[0]!.ref);
  const late = admit();
  // Advancing by exactly the time to live is enough to end the admission.
  await clock.advance(AGENT_ADMISSION_LIMITS.ttlMs);
  expect(late.handle.isCurrent()).toBe(false);
  expect(() => host.consume('crew', late.admission)).toThrow(code('invalid_agent_admission_ref'));
  const closed = admit();
  registry.revokeActionAdmission('a');
  expect(() => host.consume('crew', closed.admission)).toThrow(code('agent_admission_stale'));
  // The ref still resolves and is still selected here; it is the source that refuses to admit the
  // action.
  expect(() => admit()).toThrow(code('agent_action_dependency_unavailable'));
});

test('the person turns pages and chooses; a choice made elsewhere meanwhile is not overwritten', async () => {
  // With 100 rows to a page, 101 providers make two pages. Padding the numbers makes code unit
  // order the numeric order, so `p100/do` stands alone on page 1.
  for (let index = 0; index < 101; index += 1) publish(`p${String(index).padStart(3, '0')}`);
  const answers: AgentChooserAnswer[] = [
    { kind: 'page', page: 1 },
    { kind: 'choose', chosen: ['p100/do'] },
  ];
  const present = vi.fn(async () => answers.shift() ?? null);
  expect(await chooseAgentRequirementProviders(host, 'crew', 'all', present)).toMatchObject({ changed: true });
  expect(present).toHaveBeenLastCalledWith(expect.objectContaining({ page: 1, pages: 2, maxChoices: 16 }));
  expect(idsOf('all')).toEqual(['p100/do']);
  // A page out of range falls back to the first.
  expect(host.chooserState('crew', 'all', 7).page).toBe(0);

  const slow = chooseAgentRequirementProviders(host, 'crew', 'all', async () => {
    // The presenter itself plays the rival. Choosing nothing replaces `p100/do` and moves the
    // revision, so the answer that follows carries an outdated one.
    host.choose('crew', 'all', []);
    return { kind: 'choose', chosen: ['p001/do'] };
  });
  await expect(slow).rejects.toEqual(code('agent_selection_stale'));
  // Both ids are candidates, so it is the limit of one for `user` that refuses them.
  expect(() => host.choose('crew', 'pick', ['p001/do', 'p002/do'])).toThrow(code('agent_requirement_choice_invalid'));
  expect(() => host.choose('crew', 'one', [])).toThrow(code('agent_requirement_not_choosable'));
});
