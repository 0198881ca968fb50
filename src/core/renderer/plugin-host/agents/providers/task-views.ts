/** Which view of which plugin shows an agent's task. The plugin that runs the tasks says so, and the window opens it. */
import { isRecord } from '#contracts/shared/records/members.ts';
import type { PluginManifestRecord } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { AGENT_TASK_VIEW_LIMITS, TASK_VIEW_MS } from './limits.ts';
import {
  AGENT_TASK_VIEW_KIND,
  admittedAgentProviders,
  callAgentProvider,
  resolveAgentProvider,
  type AgentProvider,
  type AgentProviderPort,
} from './providers.ts';

export type AgentTaskViewParams = Readonly<Record<string, string | number | boolean | null>>;

export interface AgentTaskViewTarget {
  readonly taskId: string;
  /** The plugin whose task it is, or "builtin". */
  readonly ownerPlugin: string;
}

/** The tasks that belong to something of a plugin's own, such as an issue. */
export interface AgentTaskViewAssociation {
  readonly namespace: string;
  readonly kind: string;
  readonly id: string;
  readonly taskId?: string | undefined;
}

export type AgentTaskViewAnswer = { readonly ok: true } | { readonly ok: false; readonly reasonCode: string };

export interface AgentTaskViews {
  available(): readonly AgentProvider[];
  /** `takesFocus`: the person has just asked for it. */
  open(target: AgentTaskViewTarget, takesFocus?: boolean): Promise<AgentTaskViewAnswer>;
  openAssociation(association: AgentTaskViewAssociation, takesFocus?: boolean): Promise<AgentTaskViewAnswer>;
}

/** Opens a declared tab or panel of a running plugin; a panel has no parameters. False when it declares none of that id. */
export type OpenPluginView = (
  pluginId: string,
  view: string,
  params: AgentTaskViewParams,
  takesFocus: boolean,
) => Promise<boolean>;

/**
 * `as const` keeps `ok` as the literal false, by which callers tell a refusal from an answer.
 */
const refused = (reasonCode: string) => ({ ok: false, reasonCode }) as const;

const TARGET_MEMBERS = ['schemaVersion', 'view', 'params'];

/**
 * Turns what a provider answered into parameters for the view, or into a refusal. It checks the
 * shape first, then the view against the declared config, then each parameter.
 */
export function normalizeAgentTaskViewTarget(
  value: unknown,
  config: PluginManifestRecord,
  { maxParams, maxParamTextLength }: Pick<typeof AGENT_TASK_VIEW_LIMITS, 'maxParams' | 'maxParamTextLength'>,
): { readonly ok: true; readonly params: AgentTaskViewParams } | { readonly ok: false; readonly reasonCode: string } {
  const names = isRecord(value) ? Object.keys(value) : [];
  // An equal count and the presence of each expected name together rule out extras: an answer with
  // a fourth member `more` is refused, and so is one without `params`.
  if (
    !isRecord(value) ||
    names.length !== TARGET_MEMBERS.length ||
    !TARGET_MEMBERS.every((name) => names.includes(name)) ||
    value['schemaVersion'] !== 1
  ) {
    return refused('task_view_result_invalid');
  }
  const { view, params } = value;
  if (view !== config['view']) return refused('task_view_target_foreign');
  if (!isRecord(params)) return refused('task_view_params_invalid');
  const entries = Object.entries(params);
  // Values are flat, so arrays and records are refused, as are NaN and the infinities. A text of
  // exactly `maxParamTextLength` characters still passes.
  const isParam = ([name, param]: [string, unknown]): boolean =>
    name.length >= 1 &&
    name.length <= 64 &&
    (param === null ||
      typeof param === 'boolean' ||
      (typeof param === 'number' && Number.isFinite(param)) ||
      (typeof param === 'string' && param.length <= maxParamTextLength));
  if (entries.length > maxParams || !entries.every(isParam)) return refused('task_view_params_invalid');
  // The parameters are primitives in a new frozen record, so nothing that the provider keeps can
  // change them later.
  return { ok: true, params: Object.freeze(Object.fromEntries(entries)) as AgentTaskViewParams };
}

export function createAgentTaskViews(contributions: AgentProviderPort, openView: OpenPluginView): AgentTaskViews {
  const available = () => admittedAgentProviders(contributions, AGENT_TASK_VIEW_KIND, AGENT_TASK_VIEW_LIMITS).admitted;

  // Asks the one provider which parameters its view needs, checks that it still stands, and only
  // then opens the view. Each step that fails ends in a refusal with its code.
  async function show(asked: object, takesFocus: boolean): Promise<AgentTaskViewAnswer> {
    const [provider, ...others] = available();
    if (!provider) return refused('task_view_unavailable');
    if (others.length > 0) return refused('task_view_ambiguous');
    const { canonicalId, pluginId, generation } = provider;
    const input = { schemaVersion: 1, ...asked };
    const options = { timeoutMs: TASK_VIEW_MS };
    const call = await callAgentProvider(contributions, canonicalId, 'invoke', input, options);
    if (!call.ok) return refused(call.reasonCode);
    const limits = AGENT_TASK_VIEW_LIMITS;
    // The call may itself start the plugin, which can then serve under a newer generation than the
    // one listed before. If 1 was listed and 7 served, 7 is what must still be current.
    const served = call.generation ?? generation;
    // The provider is looked up again because it may have been withdrawn or replaced while the
    // answer was awaited.
    const now = resolveAgentProvider(contributions, AGENT_TASK_VIEW_KIND, canonicalId, limits, served);
    if (!now.ok) return refused('provider_generation_stale');
    // Uses the config as it stands now, since the one read before the call may belong to an
    // earlier generation.
    const target = normalizeAgentTaskViewTarget(call.value, now.provider.config, limits);
    if (!target.ok) return target;
    const view = String(now.provider.config['view']);
    // A view that can't be found gives the same code as having no provider at all.
    return (await openView(pluginId, view, target.params, takesFocus))
      ? { ok: true }
      : refused('task_view_unavailable');
  }

  return Object.freeze({
    available,
    // Picks out the two members, so anything else on the caller's object isn't sent to the
    // provider.
    open: ({ taskId, ownerPlugin }, takesFocus = false) => show({ open: { taskId, ownerPlugin } }, takesFocus),
    openAssociation: (association, takesFocus = false) => show({ openAssociated: association }, takesFocus),
  } satisfies AgentTaskViews);
}
