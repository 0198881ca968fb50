/**
 * Providers are the agent contributions that the window itself calls to do work for others. It never chooses between
 * two of them: with several the work is ambiguous, and with none it is unavailable.
 */
import { isPluginAgentTaskViewConfig } from '#contracts/plugin-api/agents/configs.ts';
import type { PluginAgentContributionKind } from '#contracts/plugin-api/agents/declarations.ts';
import { RESERVED_AGENT_CONTRIBUTION_OWNER } from '#contracts/plugin-api/agents/host-contributions.ts';
import { isContributionId, isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginManifestRecord } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { systemClock, type CancelTimer, type Clock } from '#core/shared/lifecycle/clock.ts';
import type {
  AgentContributionCallOptions,
  AgentContributionDescriptor,
  AgentContributionReceipt,
} from '../contributions/contract.ts';
import type { AgentContributionRegistry } from '../contributions/registry.ts';
import type { AgentPlugins } from './agent-plugins.ts';
import { AGENT_PROVIDER_MAX_CANONICAL_BYTES, type AgentProviderLimits } from './limits.ts';

/** The kind that carries out the tasks of others, and shows them. */
export const AGENT_TASK_VIEW_KIND = 'agent.task-view@1' satisfies PluginAgentContributionKind;

export type AgentProviderDescriptor = Pick<
  AgentContributionDescriptor,
  'canonicalId' | 'pluginId' | 'localId' | 'kind' | 'generation' | 'config'
>;
/**
 * What admission adds is a config that is present and has passed the check of its kind.
 */
export type AgentProvider = AgentProviderDescriptor & { readonly config: PluginManifestRecord };

/**
 * `start` and `invokeWithReceipt` may be missing. Without the first there is nothing to wait for
 * before a call, and without the second the answer carries no generation.
 */
export interface AgentProviderPort {
  list(): readonly AgentProviderDescriptor[];
  /** Null when the provider runs already. */
  start?(canonicalId: string): Promise<unknown> | null;
  invoke(
    canonicalId: string,
    operation: string,
    input: unknown,
    options: AgentContributionCallOptions,
  ): Promise<unknown>;
  /** Also answers which generation served the call. */
  invokeWithReceipt?(...call: Parameters<AgentProviderPort['invoke']>): Promise<AgentContributionReceipt>;
}

export interface AgentProviderRefusal {
  readonly ok: false;
  readonly reasonCode: string;
  readonly canonicalId?: string;
}

export type AgentProviderAnswer = { readonly ok: true; readonly provider: AgentProvider } | AgentProviderRefusal;

export type AgentProviderCall =
  | { readonly ok: true; readonly value: unknown; readonly generation?: number }
  | { readonly ok: false; readonly reasonCode: 'provider_call_failed' };

/** A kind without a row can have no providers. */
const CONFIG_OF_KIND = { [AGENT_TASK_VIEW_KIND]: isPluginAgentTaskViewConfig };

/** The registry without the workbench's own rows, and without the task views that don't count. */
export function capturedAgentProviderPort(
  contributions: Pick<AgentContributionRegistry, 'snapshot' | 'start' | 'invoke' | 'invokeWithReceipt'>,
  plugins: Pick<AgentPlugins, 'serving'>,
): AgentProviderPort {
  // The wrappers keep `contributions` as the receiver of its methods. `list` filters a new
  // snapshot each time, so a change in which plugins count shows at the next use.
  return {
    list: () => plugins.serving(contributions.snapshot()),
    start: (canonicalId) => contributions.start(canonicalId),
    invoke: (...call) => contributions.invoke(...call),
    invokeWithReceipt: (...call) => contributions.invokeWithReceipt(...call),
  };
}

/**
 * Answers the first reason against a descriptor, or null when there is none. The order decides
 * which code is reported when several apply.
 */
function descriptorIssue(
  { kind: given, pluginId, localId, canonicalId, config, generation }: AgentProviderDescriptor,
  kind: string,
): string | null {
  if (given !== kind) return 'provider_kind_mismatch';
  if (pluginId === RESERVED_AGENT_CONTRIBUTION_OWNER) return 'provider_owner_reserved';
  // The canonical id must be exactly its two parts joined: plugin `a` with local id `c` needs
  // `a/c`, and `a/b` is refused.
  const isIdentity = isPluginId(pluginId) && isContributionId(localId) && canonicalId === `${pluginId}/${localId}`;
  if (!isIdentity || utf8Length(canonicalId) > AGENT_PROVIDER_MAX_CANONICAL_BYTES) return 'provider_identity_invalid';
  // A kind without a row gives undefined here, which counts as a refusal and not as a pass.
  if (!ownRow(CONFIG_OF_KIND, kind)?.(config)) return 'provider_config_invalid';
  // Zero is a valid generation; fractions, negative numbers and integers beyond the safe range are
  // not.
  return Number.isSafeInteger(generation) && generation >= 0 ? null : 'provider_generation_invalid';
}

export function admitAgentProvider(descriptor: AgentProviderDescriptor, kind: string): AgentProviderAnswer {
  const { canonicalId, pluginId, localId, generation, config } = descriptor;
  const reasonCode = descriptorIssue(descriptor, kind);
  if (reasonCode !== null || !config) {
    return { ok: false, reasonCode: reasonCode ?? 'provider_config_invalid', canonicalId };
  }
  // Copies the named fields alone, so later assignments to the descriptor don't reach the
  // provider. The freeze is shallow, and `config` stays the same object.
  const provider = Object.freeze({ canonicalId, pluginId, localId, kind: descriptor.kind, generation, config });
  return { ok: true, provider };
}

/** Worked out anew at every use. */
export function admittedAgentProviders(
  port: Pick<AgentProviderPort, 'list'>,
  kind: string,
  { maxPerPlugin, maxProviders }: AgentProviderLimits,
): {
  readonly admitted: readonly AgentProvider[];
  readonly diagnostics: readonly { readonly canonicalId: string; readonly reasonCode: string }[];
} {
  const admitted: AgentProvider[] = [];
  const diagnostics: { canonicalId: string; reasonCode: string }[] = [];
  // Earlier rows win, so the order of the port's list decides who gets the room there is. Rows of
  // another kind leave no diagnostic, since they were never candidates.
  for (const descriptor of listOf(port)) {
    if (descriptor.kind !== kind) continue;
    const answer = admitAgentProvider(descriptor, kind);
    const { canonicalId, pluginId } = descriptor;
    // An admitted canonical id begins with its plugin's id, so looking through the plugin's own
    // rows is enough to find a duplicate.
    const ofPlugin = admitted.filter((provider) => provider.pluginId === pluginId);
    let reasonCode: string | null = null;
    // A repeated id is reported as a duplicate even when the plugin's share is full. Refused rows
    // take up no room, because only admitted ones are counted: with a share of 4, the fifth valid
    // row is the first to exceed it.
    if (!answer.ok) ({ reasonCode } = answer);
    else if (ofPlugin.some((provider) => provider.canonicalId === canonicalId)) reasonCode = 'provider_duplicate_id';
    else if (ofPlugin.length >= maxPerPlugin) reasonCode = 'provider_plugin_limit_exceeded';
    else if (admitted.length >= maxProviders) reasonCode = 'provider_limit_exceeded';
    else admitted.push(answer.provider);
    if (reasonCode !== null) diagnostics.push({ canonicalId, reasonCode });
  }
  return Object.freeze({ admitted: Object.freeze(admitted), diagnostics: Object.freeze(diagnostics) });
}

/**
 * A port that throws counts as one without providers, so its error doesn't reach those who ask for
 * a provider.
 */
function listOf(port: Pick<AgentProviderPort, 'list'>): readonly AgentProviderDescriptor[] {
  try {
    return port.list();
  } catch {
    return [];
  }
}

/** With a generation, only as long as the contribution has not been published anew. */
export function resolveAgentProvider(
  port: Pick<AgentProviderPort, 'list'>,
  kind: string,
  canonicalId: string,
  limits: AgentProviderLimits,
  expectedGeneration?: number,
): AgentProviderAnswer {
  const { admitted } = admittedAgentProviders(port, kind, limits);
  const provider = admitted.find((row) => row.canonicalId === canonicalId);
  if (!provider) return { ok: false, reasonCode: 'provider_unavailable', canonicalId };
  // Without an expected generation the provider's own is compared with itself and passes. If 1 is
  // expected and 2 is published, the answer is stale.
  if ((expectedGeneration ?? provider.generation) !== provider.generation) {
    return { ok: false, reasonCode: 'provider_generation_stale', canonicalId };
  }
  return { ok: true, provider };
}

/**
 * Never rejects, and never tells what the provider's own error was. The time is the provider's, to answer in: what its
 * plugin needs to start has limits of its own, and on a slow machine is many times as much.
 */
export async function callAgentProvider(
  port: AgentProviderPort,
  canonicalId: string,
  operation: string,
  input: unknown,
  { timeoutMs, signal, clock = systemClock }: AgentContributionCallOptions & { timeoutMs: number; clock?: Clock },
): Promise<AgentProviderCall> {
  // A call is ended in two ways at once: the controller tells the provider, and `cancelled` ends
  // the wait even if the provider ignores its signal.
  const controller = new AbortController();
  const cancelled = Promise.withResolvers<never>();
  const end = (reason: string): void => {
    // Only the first reason lasts. A second abort changes nothing, and neither does rejecting a
    // promise that is settled.
    controller.abort(new Error(reason));
    cancelled.reject(controller.signal.reason);
  };
  const cancel = (): void => end('agent provider call was cancelled');
  let stopTimer: CancelTimer | undefined;
  signal?.addEventListener('abort', cancel, { once: true });
  // A signal that is aborted already fires no event, so the listener alone would miss it.
  if (signal?.aborted) cancel();
  const options = { signal: controller.signal };
  const call = async (): Promise<AgentProviderCall> => {
    // Null means that the provider runs, and then the timer is armed without a pause. Otherwise
    // the start is awaited first, and only the caller can end the call in the meantime.
    const starting = port.start?.(canonicalId);
    if (starting) {
      await starting;
      // The caller may have left during the start, and `finally` has then run. Going on would send
      // the plugin work that nobody awaits, and arm a timer that nobody stops.
      controller.signal.throwIfAborted();
    }
    stopTimer = clock.after(timeoutMs, () => end('agent provider call timed out'));
    return port.invokeWithReceipt
      ? { ok: true, ...(await port.invokeWithReceipt(canonicalId, operation, input, options)) }
      : { ok: true, value: await port.invoke(canonicalId, operation, input, options) };
  };
  try {
    // The race also handles the promise that loses, so a late failure of the provider doesn't
    // surface as an unhandled rejection.
    return await Promise.race([cancelled.promise, call()]);
  } catch {
    return { ok: false, reasonCode: 'provider_call_failed' };
  } finally {
    // There is no timer yet when the call ended during the start.
    stopTimer?.();
    signal?.removeEventListener('abort', cancel);
  }
}
