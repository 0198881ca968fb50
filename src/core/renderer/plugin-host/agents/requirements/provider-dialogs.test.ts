import { beforeAll, expect, test } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { PickManySettings, PickManyAnswer, PickDialogSettings } from '../../../ui/dialogs/pick-dialog.ts';
import type { PickOption } from '../../../ui/dialogs/pick-list.ts';
import { label } from '../../../ui/dialogs/dialog-text.ts';
import type { AgentChooserState } from './contract.ts';
import { agentProviderChooser, pluginLabelEntries } from './provider-dialogs.ts';

// The expected rows hold English text.
beforeAll(() => setLanguage('en'));

const idsOf = (...numbers: number[]) => numbers.map((number) => `p${number}/do`);

function state(more: Partial<AgentChooserState>, ids = idsOf(1, 2)): AgentChooserState {
  const candidates = ids.map((canonicalId) => ({
    canonicalId,
    pluginId: canonicalId.split('/')[0]!,
    title: canonicalId.toUpperCase(),
    tier: 'standard' as const,
  }));
  return {
    requirementId: 'agents',
    selection: 'user',
    maxChoices: 1,
    candidates,
    page: 0,
    pages: 1,
    selected: [],
    selectionRevision: 1,
    ...more,
  };
}

/**
 * Both dialogs record through the same function, so a test needn't say which is used; the
 * selection mode in the state decides that.
 */
async function shown(given: AgentChooserState, answer: string | PickManyAnswer) {
  const seen: { title: string; rows: string[]; settings: PickDialogSettings & PickManySettings }[] = [];
  const see = (title: unknown, options: readonly PickOption[], settings = {}) => {
    const rows = options.map((row) => [label(row.label), row.hint && label(row.hint)].filter(Boolean).join(' | '));
    seen.push({ title: label(title as string), rows, settings });
  };
  const dialogs = {
    pick: async (...asked: Parameters<typeof see>) => (see(...asked), answer as string | null),
    pickMany: async (...asked: Parameters<typeof see>) => (see(...asked), answer as PickManyAnswer),
  };
  // `p2` is left out on purpose, so that its row falls back to the plugin id.
  const entries = async () => [{ id: 'p1', manifest: { name: 'First' } }];
  const outcome = await agentProviderChooser('crew', dialogs, entries)(given);
  return { outcome, ...seen[0]! };
}

test('one provider is picked among the rows of a page', async () => {
  const { outcome, title, rows, settings } = await shown(state({ pages: 3, page: 1, selected: idsOf(2) }), 'p1/do');
  expect(outcome).toEqual({ kind: 'choose', chosen: ['p1/do'] });
  expect(title).toContain('crew');
  expect(rows).toEqual([
    'P1/DO | First · installed plugin',
    'P2/DO | p2 · installed plugin',
    'Previous page',
    'Next page',
  ]);
  // Two providers are below the filter's threshold, and the page rows don't count towards it. Nine
  // providers are above it.
  expect(settings).toMatchObject({ current: 'p2/do', filter: false });
  expect((await shown(state({}), null)).outcome).toBe(null);
  expect((await shown(state({}, idsOf(1, 2, 3, 4, 5, 6, 7, 8, 9)), null)).settings.filter).toBe(true);
});

test('what was chosen on other pages stays chosen', async () => {
  // The page shows 1 and 2, while 0 and 9 lie elsewhere. Answering with 2 alone unticks 1, so 0
  // and 9 are kept and 2 is added behind them.
  const set = state({ selection: 'set', maxChoices: 4, page: 1, pages: 3, selected: idsOf(0, 1, 9) });
  const { outcome, settings } = await shown(set, { values: idsOf(2) });
  expect(outcome).toEqual({ kind: 'choose', chosen: idsOf(0, 9, 2) });
  const [previous, next] = settings.actions!;
  expect((await shown(set, { action: previous!.id })).outcome).toEqual({ kind: 'page', page: 0 });
  expect((await shown(set, { action: next!.id })).outcome).toEqual({ kind: 'page', page: 2 });
  // A lone page offers no turns.
  expect((await shown(state({ selection: 'set' }), null)).settings.actions).toEqual([]);
});

test('a list of plugins that can’t be had gives no names', async () => {
  // It throws at once instead of returning a rejected promise, so the synchronous failure is
  // covered.
  const failing = (): never => {
    throw new Error('lost');
  };
  expect(await pluginLabelEntries({ pluginsRuntimePlan: failing, pluginsRuntimeList: failing }, true)()).toEqual([]);
});
