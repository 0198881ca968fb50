/** What the workbench itself offers to agents. Plugins' actions may depend on it, and updates are planned with it. */
import { freezeTree } from '../contracts/freeze-tree.ts';
import type { PluginAgentContribution } from './declarations.ts';

/** In the place of a plugin's id. No plugin may publish under it. */
export const RESERVED_AGENT_CONTRIBUTION_OWNER = 'builtin';

/** It moves with the rows below. */
export const HOST_AGENT_CONTRIBUTION_GENERATION = 1;

type HostContribution = Required<Pick<PluginAgentContribution, 'kind' | 'title' | 'config'>> & {
  readonly canonicalId: string;
  readonly pluginId: string;
  readonly localId: string;
  readonly generation: number;
  readonly tier: 'product';
};

function row(
  localId: string,
  kind: HostContribution['kind'],
  title: HostContribution['title'],
  config: HostContribution['config'] = {},
): HostContribution {
  return {
    canonicalId: `${RESERVED_AGENT_CONTRIBUTION_OWNER}/${localId}`,
    pluginId: RESERVED_AGENT_CONTRIBUTION_OWNER,
    localId,
    kind,
    generation: HOST_AGENT_CONTRIBUTION_GENERATION,
    title,
    tier: 'product',
    config,
  };
}

export const HOST_AGENT_CONTRIBUTIONS: readonly HostContribution[] = freezeTree([
  row('ide-context', 'agent.context-source@1', { en: 'Editor context', ru: 'Контекст редактора' }),
  row('ide-tools', 'agent.tool@1', { en: 'Editor tools', ru: 'Инструменты редактора' }),
  row(
    'ide-checks',
    'agent.verifier@1',
    { en: 'Project checks', ru: 'Проверки проекта' },
    { intents: ['build', 'test', 'diagnostics'], verdictBytes: 64 * 1024 },
  ),
  row(
    'ide-review',
    'agent.delivery@1',
    { en: 'Review of edits', ru: 'Просмотр правок' },
    { deliveryKind: 'apply', receiptBytes: 64 * 1024 },
  ),
]);
