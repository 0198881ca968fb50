/*
 * Keeps track of which plugins could run the agents and asks the person to choose when there are
 * several and the setting names none of them. The candidates are worked out afresh from the
 * registry given to follow; until then they are worked out from an empty list. A change in the
 * registry runs look, which adds the palette command and raises or takes back the notice. Both
 * lead to choose, which writes the setting.
 */
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { AgentContributionRegistry } from '../../plugin-host/agents/contributions/registry.ts';
import { AgentPlugins } from '../../plugin-host/agents/providers/agent-plugins.ts';
import type { PluginEntry } from '../../plugin-host/activation/contract.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import type { WorkbenchServices } from '../features/contract.ts';

type Services = Pick<WorkbenchServices, 'settings' | 'notify' | 'runBackground' | 'join'>;

/** Says so when several plugins could run the agents and none is chosen, and lets the person choose. */
export function createAgentPluginChoice(services: Services, { internals }: Pick<PluginHost, 'internals'>) {
  const chosen = (): string => services.settings.current['ai.agentPlugin'];
  const plugins = new AgentPlugins(chosen);
  const names = new Map<string, string>();
  let contributions: AgentContributionRegistry | undefined;
  let toldOf = '';
  let takeBack: (() => void) | undefined;
  let isInPalette = false;

  const candidates = (): string[] => plugins.candidates(contributions?.snapshot() ?? []);

  async function choose(): Promise<void> {
    const options = candidates().map((id) => ({ value: id, label: () => names.get(id) ?? id }));
    const picked = await internals.pick(() => t('ai.agentPlugin.choose'), options, { current: chosen() });
    if (picked === null) return;
    await services.settings.update({ 'ai.agentPlugin': picked });
    // The choice is kept in the settings and not in the registry, so the registry has to be told
    // to announce it.
    contributions?.announce();
  }
  const run = (): void => services.runBackground('choose who runs agents', choose);

  function look(): void {
    const several = candidates();
    // With candidates a and b and a setting of c this is 'a,b'. With a setting of b, or with a
    // alone, it is empty.
    const undecided = several.length > 1 && !several.includes(chosen()) ? several.join() : '';
    if (several.length > 1 && !isInPalette) {
      // Joined once and never taken out: the command hides itself by answering an empty list when
      // fewer than two candidates are left.
      isInPalette = true;
      services.join({
        paletteCommands: () =>
          candidates().length > 1 ? [{ id: 'core.ai.agent-plugin', label: t('ai.agentPlugin.choose'), run }] : [],
      });
    }
    // The registry also reports changes that leave the candidates alone, and those must not raise
    // the same notice again.
    if (undecided === toldOf) return;
    toldOf = undecided;
    takeBack?.();
    takeBack =
      undecided === ''
        ? undefined
        : services.notify(t('ai.agentPlugin.several'), true, { label: t('ai.agentPlugin.chooseShort'), run });
  }

  return {
    plugins,
    follow(registry: AgentContributionRegistry): void {
      contributions = registry;
      registry.subscribe(look);
    },
    allow(entries: readonly PluginEntry[]): void {
      for (const { id, manifest } of entries) if (manifest) names.set(id, resolveLocalizedText(manifest.name));
      plugins.allow(entries);
    },
  };
}
