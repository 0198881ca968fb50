/** Which tasks are a plugin's action that prepares its result in a copy of the project. */
import { deriveAgentActionDefinition } from '#contracts/plugin-api/agents/action-definitions.ts';
import type { AgentActionDefinition } from '#contracts/shared/ai-tasks/actions.ts';
import type { TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';

/** The owner of the actions that the product itself offers. */
const PRODUCT_OWNER = 'builtin';

export interface ActionPlugins {
  readonly composition: { readonly ideActionProviders?: readonly string[]; readonly ideActions?: readonly object[] };
  isEnabledExecutable(pluginId: string): boolean;
  admittedManifest(pluginId: string): PluginManifest | null;
  /** With its titles in the person's language, as the window has it: they are part of a definition's revision. */
  localizedManifest(pluginId: string, manifest: PluginManifest | null): PluginManifest | null;
}

type ActionEntry = Pick<TaskLedgerRecord, 'task'>;

/**
 * Looks the action up among what is offered at this moment, so a disabled owner or a withdrawn
 * action gives null even though the task still records it.
 */
export function liveDefinition({ task }: ActionEntry, plugins: ActionPlugins): AgentActionDefinition | null {
  const { action, ownerPlugin } = task;
  if (!action) return null;
  if (ownerPlugin === PRODUCT_OWNER) {
    const { ideActionProviders = [], ideActions = [] } = plugins.composition;
    // One enabled provider is enough to offer the product's actions. With no providers listed,
    // `some` is false and the answer is null.
    if (!ideActionProviders.some((id) => plugins.isEnabledExecutable(id))) return null;
    // A row that isn't a record becomes null, and `each?.id` below passes over it.
    const definitions = ideActions.map((row) => (isRecord(row) ? row['actionDefinition'] : null));
    return (definitions as (AgentActionDefinition | null)[]).find((each) => each?.id === action.actionId) ?? null;
  }
  if (!plugins.isEnabledExecutable(ownerPlugin)) return null;
  const manifest = plugins.localizedManifest(ownerPlugin, plugins.admittedManifest(ownerPlugin));
  // Action ids carry their owner: for the owner 'sample.agent' and a contribution 'fix', the task
  // must name 'sample.agent/fix'.
  const contribution = manifest?.contributes?.agentContributions?.find(
    ({ kind, id }) => kind === 'agent.action@1' && `${ownerPlugin}/${id}` === action.actionId,
  );
  return contribution ? deriveAgentActionDefinition(ownerPlugin, contribution) : null;
}

/**
 * Holds what the task recorded against the definition that `liveDefinition` finds now, so an
 * action whose definition has changed no longer counts. The task's own kind, mode and route come
 * first, before any manifest is read.
 */
export function actionWorkstreamOwned(entry: ActionEntry, plugins: ActionPlugins): boolean {
  const { kind, action, ownerPlugin } = entry.task;
  if (kind !== 'plugin-action' || action?.requestedMode !== 'diagnose-and-prepare') return false;
  if (action.requirements.route?.workspace !== 'isolated') return false;
  const definition = liveDefinition(entry, plugins);
  const { association, subject } = action;
  // Without a definition the left side is undefined and the chain stops here, which is why the
  // next line may read `definition` unguarded.
  return (
    definition?.descriptorRevision === action.descriptorRevision &&
    definition.requirements.route.workspace === 'isolated' &&
    association.namespace === ownerPlugin &&
    association.id === subject.id &&
    association.revision === subject.revision
  );
}
