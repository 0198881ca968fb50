/** Where the person chooses who serves a plugin's agents: one page of candidates at a time, in the window's own dialogs. */
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { pickDialog, pickManyDialog } from '../../../ui/dialogs/pick-dialog.ts';
import type { PickOption } from '../../../ui/dialogs/pick-list.ts';
import type { AgentChooserAnswer } from './chooser.ts';
import type { AgentChooserState } from './contract.ts';
import { FILTERED_PROVIDERS } from './limits.ts';

/**
 * The names that the dialog text needs, already fetched, so that rows can be labelled without
 * waiting.
 */
export interface AgentProviderLabels {
  /** The name of the plugin that requires them. */
  readonly plugin: string;
  providerPackage(pluginId: string): string;
}

export interface ProviderDialogs {
  readonly pick: typeof pickDialog;
  readonly pickMany: typeof pickManyDialog;
}

/**
 * The part that both sources of plugins have in common. A null manifest leaves a plugin without a
 * name, and its id is shown.
 */
type PluginLabelEntry = { readonly id: string; readonly manifest: Pick<PluginManifest, 'name'> | null };

/** No canonical id has a space. */
const PREVIOUS_PAGE = ' previous';
const NEXT_PAGE = ' next';

/** `native`: the host itself plans which plugins run. */
export function pluginLabelEntries(
  api: Pick<HostApi, 'pluginsRuntimePlan' | 'pluginsRuntimeList'>,
  native: boolean,
): () => Promise<readonly PluginLabelEntry[]> {
  const entries = async () => (native ? (await api.pluginsRuntimePlan()).entries : await api.pluginsRuntimeList());
  // `Promise.try` turns a synchronous throw into a rejection, so both kinds of failure end in an
  // empty list. Names are a convenience: without them the chooser still works and shows ids.
  return () => Promise.try(entries).catch(() => []);
}

export function agentProviderChooser(
  consumer: string,
  dialogs: ProviderDialogs,
  labels: () => Promise<readonly PluginLabelEntry[]>,
): (state: AgentChooserState) => Promise<AgentChooserAnswer> {
  return async (state) => {
    // Fetched for each page presented, so a turn picks up plugins that have come or gone since.
    const entries = await labels();
    const nameOf = (pluginId: string): string => {
      const name = entries.find(({ id }) => id === pluginId)?.manifest?.name;
      return name === undefined ? pluginId : resolveLocalizedText(name);
    };
    return presentAgentProviderChooser(state, { plugin: nameOf(consumer), providerPackage: nameOf }, dialogs);
  };
}

/** Of the shown page. */
export function optionsOf({ candidates }: AgentChooserState, { providerPackage }: AgentProviderLabels): PickOption[] {
  return candidates.map(({ canonicalId, pluginId, title, tier }) => ({
    value: canonicalId,
    // Label and hint are functions, so the text is resolved when the dialog asks for it.
    label: () => resolveLocalizedText(title),
    hint: () => {
      const origin = tier === 'product' ? t('plugins.agentProviderBundled') : t('plugins.agentProviderInstalled');
      return `${providerPackage(pluginId)} · ${origin}`;
    },
  }));
}

export async function presentAgentProviderChooser(
  state: AgentChooserState,
  labels: AgentProviderLabels,
  { pick, pickMany }: ProviderDialogs,
): Promise<AgentChooserAnswer> {
  const { page, pages, selected, selection, maxChoices, requirementId: requirement } = state;
  const options = optionsOf(state, labels);
  const variables = { plugin: labels.plugin, requirement };
  // Turns are offered just where they lead somewhere: page 0 of 3 has next, page 1 has both, page
  // 2 has previous.
  const turns = [
    ...(page > 0 ? [{ id: PREVIOUS_PAGE, label: () => t('dialogs.pickPreviousPage') }] : []),
    ...(page + 1 < pages ? [{ id: NEXT_PAGE, label: () => t('dialogs.pickNextPage') }] : []),
  ];
  // Undefined means that the value is no page turn, which leaves null free to mean a dismissed
  // dialog.
  const turned = (action: string): AgentChooserAnswer | undefined => {
    if (action !== PREVIOUS_PAGE && action !== NEXT_PAGE) return undefined;
    return { kind: 'page', page: action === NEXT_PAGE ? page + 1 : page - 1 };
  };

  if (selection === 'set') {
    const answer = await pickMany(() => t('plugins.chooseAgentProviders', variables), options, {
      hint: () => t('plugins.chooseAgentProvidersHint', variables),
      selected,
      max: maxChoices,
      actions: turns,
    });
    if (!answer) return null;
    // An action that is no page turn counts as a dismissal.
    if ('action' in answer) return turned(answer.action) ?? null;
    // The answer covers the rows of this page, and a choice replaces the whole selection, so what
    // was ticked on other pages must be put back. With `a` and `b` selected, `b` shown and `c`
    // answered, the result is `a`, `c`.
    const onOtherPages = selected.filter((id) => !options.some(({ value }) => value === id));
    return { kind: 'choose', chosen: [...onOtherPages, ...answer.values] };
  }
  // The turns join the providers as ordinary rows at the end, told apart afterwards by their
  // values.
  const rows = [...options, ...turns.map(({ id, label }) => ({ value: id, label }))];
  // The filter counts providers and not the turn rows: eight have none, nine have one. `current`
  // is undefined when nothing is selected yet.
  const picked = await pick(() => t('plugins.chooseAgentProvider', variables), rows, {
    current: selected[0],
    filter: options.length > FILTERED_PROVIDERS,
  });
  // The page turns are tested first; any other value is the canonical id of a provider, and
  // becomes a choice of one.
  return picked === null ? null : (turned(picked) ?? { kind: 'choose', chosen: [picked] });
}
