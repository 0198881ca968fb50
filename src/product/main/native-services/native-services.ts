/** The host services that need no plugin behind them: readings of agent tools' quota, and the system's SSH agent. */
import { SSH_AGENT_CONTRACT } from '#contracts/plugin-api/services/host-contracts.ts';
import type { HostServiceCallOutcome, HostServiceReport } from '#contracts/plugin-api/services/host-service-status.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PluginHostCodecPorts } from '#core/main/ipc/plugins/services/host-service-codec-ports.ts';
import type {
  HostServiceGrant,
  HostServiceResolution,
} from '#core/main/plugin-host/services/authority/host-service-broker.ts';
import {
  acquireHostServiceCallFlight,
  revokeHostServiceCallFlights,
} from '#core/main/plugin-host/services/call-flights.ts';
import type { HostServiceCaller } from '#core/main/plugin-host/services/calls/admission.ts';
import type {
  Answer,
  NativeHostServiceCall,
  PermissionHostServiceCall,
} from '#core/main/plugin-host/services/calls/dispatchers.ts';
import { codedError, type HostServiceComposition } from '#core/main/plugin-host/services/contract.ts';
import { credentialHttpContractDigest } from '#core/main/plugin-host/services/credentials/descriptor.ts';
import {
  admittedForeignCredentialFlightScope,
  type ForeignCredentialManager,
} from '#core/main/plugin-host/services/credentials/grants.ts';
import type { CredentialHttpPorts } from '#core/main/plugin-host/services/credentials/recipe.ts';
import { callCredentialHttpUsage } from '#core/main/plugin-host/services/credentials/usage-request.ts';
import type { NativeUsagePorts } from '#core/main/plugin-host/services/usage/tools.ts';
import { SSH_AGENT_ADD_TIMEOUT_MS } from './limits.ts';
import { rejected } from './outcomes.ts';
import type { PluginSshAgentHostService, SshAddContinuation } from './ssh-agent.ts';
import { callUsageProbe, type UsageProbeContext } from './usage-probe.ts';

/** The plugin manager, as far as these services ask it. */
export interface NativeServicePlugins extends ForeignCredentialManager {
  readonly composition: HostServiceComposition;
  hostServiceEffectSubject(pluginId: string): HostServiceCaller;
  resolveHostService(
    id: string,
    localId: string,
    operationId: string,
    options: { readonly generation?: number },
  ): HostServiceResolution;
}

/**
 * What the composition is built from. `hostServiceEffects` also serves as the owner under which
 * flights are acquired and revoked, so each use must pass the same object.
 */
export interface NativeServiceDeps extends Pick<UsageProbeContext, 'spawn' | 'environment'> {
  /** The journal of effects, which also owns the flights of the calls. */
  readonly hostServiceEffects: object;
  readonly plugins: NativeServicePlugins;
  readonly sshAgent: PluginSshAgentHostService;
  readonly onDispatchedEffect?: ((pluginId: string) => void) | undefined;
  /** Whether the person lets the plugin do it. */
  readonly allowed: (call: PermissionHostServiceCall, what: 'usage' | 'ssh-key') => Promise<boolean>;
  /** Offers to finish an add in a terminal. */
  readonly offerTerminal: (page: Page, continuation: SshAddContinuation) => Promise<void>;
}

type Guarded = { readonly assertCurrent: () => void };

/** The recipe whose check also ends with the call's own admission. */
export function guardRecipe<Recipe extends Guarded>(recipe: Recipe, assertCurrent: () => void): Recipe {
  // The spread copies the recipe's own members and the method below then replaces its check; the
  // given recipe stays unchanged. Code that takes the copy needs no knowledge of the call, as one
  // `assertCurrent` covers both.
  return Object.freeze({
    ...recipe,
    assertCurrent() {
      assertCurrent();
      recipe.assertCurrent();
    },
  });
}

/**
 * Makes one reading with a stored credential, inside a flight that bounds its time and can be
 * revoked. A grant that does not fit the recipe throws, while a flight that is refused or revoked
 * is answered as a rejected outcome. `recipe.assertCurrent` may throw too, before a flight is
 * taken.
 */
export async function callZuzuHostService(
  grant: HostServiceGrant,
  input: unknown,
  ports: CredentialHttpPorts,
  context: { readonly installationId: string; readonly scopeKey: string | null; readonly flights: object },
): Promise<HostServiceCallOutcome> {
  const { recipe } = ports;
  recipe.assertCurrent();
  const { contract, operation } = recipe;
  // Coordinate, digest and operation must all agree. The digest is computed from the contract in
  // hand, so a contract changed under the same coordinate is caught.
  const isSigned =
    grant.catalog === contract.coordinate &&
    grant.contractDigest === credentialHttpContractDigest(contract) &&
    grant.operationId === operation.id;
  if (!isSigned) throw new Error('Credential HTTP grant does not match its signed contract');
  const { installationId, scopeKey, flights } = context;
  const { timeoutMs } = operation;
  const subject = { installationId, scopeKey, background: true, effect: false, timeoutMs };
  const flight = await acquireHostServiceCallFlight(flights, subject);
  if (!flight.ok) return rejected(flight.code);
  try {
    // Waiting for the flight has used up part of the time, so only the rest is passed on. The
    // floor keeps the value positive: 0 or -5 left becomes 1, which ends almost at once.
    const control = { signal: flight.signal, timeoutMs: Math.max(1, flight.remainingMs()) };
    const answer = await callCredentialHttpUsage(input, ports, control);
    // An answer that arrives after the flight was revoked is dropped, even a good one.
    return flight.signal.aborted ? rejected('host_service_revoked') : answer;
  } finally {
    // Covers a throw as well; without it the flight would stay taken after a failed request.
    flight.release();
  }
}

export function createProductNativeHostServices(deps: NativeServiceDeps, codecs: PluginHostCodecPorts) {
  const { plugins, hostServiceEffects: flights, sshAgent } = deps;
  /** By installation, how many of its calls of the SSH agent are under way. */
  const sshCalls = new Map<string, number>();
  // Doubles as the flag that `ssh` reads: once set, new SSH calls are refused.
  let disposal: Promise<void> | undefined;

  const isSsh = (grant: HostServiceGrant): boolean => grant.catalog === SSH_AGENT_CONTRACT.coordinate;
  // Without native usage in the composition the chain gives undefined, and the comparison turns
  // that into false.
  const isUsage = (grant: HostServiceGrant): boolean =>
    plugins.composition.nativeUsage?.identities.some(({ coordinate }) => coordinate === grant.catalog) === true;

  // Takes a reading through the tool itself. The recipe is guarded with the caller's check, so an
  // admission that ends in the middle of the probe stops it at the recipe's next check.
  function probe(
    grant: HostServiceGrant,
    input: unknown,
    call: Pick<NativeHostServiceCall, 'installationId' | 'assertCurrent' | 'scopeKey'>,
  ): Promise<HostServiceCallOutcome> {
    const ports: NativeUsagePorts = codecs.native(grant);
    const { installationId, scopeKey } = call;
    const { spawn, environment } = deps;
    return callUsageProbe(
      input,
      { ...ports, recipe: guardRecipe(ports.recipe, call.assertCurrent) },
      { installationId, scopeKey, flightOwner: flights, spawn, environment },
    );
  }

  /** The reading by the stored credential, and after some of its refusals the one by the tool itself. */
  async function credentialUsage(
    grant: HostServiceGrant,
    input: unknown,
    ports: CredentialHttpPorts,
    call: NativeHostServiceCall,
  ): Promise<HostServiceCallOutcome> {
    const { pluginId, installationId, scopeKey, assertCurrent } = call;
    const recipe = guardRecipe(ports.recipe, assertCurrent);
    // The guarded recipe is laid over the one in `ports`, so the request itself also checks the
    // call's admission.
    const answer = await callZuzuHostService(grant, input, { ...ports, recipe }, { installationId, scopeKey, flights });
    const { fallback } = recipe;
    // Only the codes that the recipe lists lead to the tool. A success, another refusal or a
    // recipe with no fallback is answered as it is.
    if (answer.outcome !== 'rejected' || !fallback?.codes.includes(answer.code)) return answer;
    // The request took time, and the plugin may have lost its admission meanwhile. The check's
    // throw becomes an outcome here, so the caller gets an answer and no probe is started.
    try {
      recipe.assertCurrent();
    } catch {
      return rejected('host_service_revoked');
    }
    // The fallback runs under another grant, so its right has to be established anew. The scope
    // admitted now must equal the one the call came with, and null never qualifies.
    const scope = admittedForeignCredentialFlightScope(plugins, pluginId, grant);
    const { generation } = grant;
    // Asks for the grant's own generation of the plugin, and then compares what was found with
    // what the recipe named; a different service under the same local id is not probed.
    const other = plugins.resolveHostService(pluginId, fallback.localId, fallback.operation, { generation });
    const isMeant =
      scope !== null &&
      scope === scopeKey &&
      other.ok &&
      other.catalog === fallback.coordinate &&
      other.contractDigest === fallback.contractDigest;
    // When the fallback does not fit, the first refusal is passed on, so the caller learns why the
    // credential reading failed.
    return isMeant ? await probe(other, null, { installationId, scopeKey: scope, assertCurrent }) : answer;
  }

  // Both the plain and the permitted path of the SSH agent end here. The call is counted before
  // the first wait, so `dispose` can find its installation even while the flight is still being
  // acquired.
  async function ssh(
    grant: HostServiceGrant,
    input: unknown,
    call: Pick<NativeHostServiceCall, 'pluginId' | 'installationId' | 'assertCurrent'>,
  ): Promise<HostServiceCallOutcome> {
    const { pluginId, installationId, assertCurrent } = call;
    const subject = plugins.hostServiceEffectSubject(pluginId);
    // The plugin may have been installed anew since the call was admitted. That throws, whereas a
    // closing service is answered with an outcome.
    if (subject.installationId !== installationId) throw codedError('host_service_revoked');
    if (disposal) return rejected('host_service_revoked');
    sshCalls.set(installationId, (sshCalls.get(installationId) ?? 0) + 1);
    try {
      // Only an add changes something outside, so only it is entered as an effect; a listing is
      // not. Both get the same time limit.
      const effect = grant.operationId === 'addKey';
      const timeoutMs = SSH_AGENT_ADD_TIMEOUT_MS;
      const flight = await acquireHostServiceCallFlight(flights, { installationId, effect, timeoutMs });
      if (!flight.ok) return rejected(flight.code);
      try {
        return await sshAgent.call(grant, input, {
          installationId,
          packageDigest: subject.packageDigest,
          signal: flight.signal,
          remainingMs: flight.remainingMs,
          assertCurrent,
          // Passed on only when the SSH service reports it, so a declined or stale add does not
          // count as an effect.
          onDispatchedEffect: () => deps.onDispatchedEffect?.(pluginId),
        });
      } finally {
        flight.release();
      }
    } finally {
      // With two calls under way the count goes from 2 to 1 and the entry stays; the last call
      // takes it from 1 to 0 and removes it. The map thus holds only installations with a call in
      // progress.
      const left = (sshCalls.get(installationId) ?? 1) - 1;
      if (left > 0) sshCalls.set(installationId, left);
      else sshCalls.delete(installationId);
    }
  }

  // Listing keys needs no consent, adding one does. For a usage reading the contract decides by
  // its `invocation`.
  function requiresPermission(grant: HostServiceGrant): boolean {
    if (isSsh(grant)) return grant.operationId === 'addKey';
    return isUsage(grant) && codecs.native(grant).recipe.contract.invocation === 'explicit-permission';
  }

  /** Asks the person, and does it when they agree. */
  async function withPermission(call: PermissionHostServiceCall): Promise<HostServiceCallOutcome> {
    const { grant, input, pluginId, sender, assertCurrent } = call;
    if (!(await deps.allowed(call, isSsh(grant) ? 'ssh-key' : 'usage'))) return rejected('permission_declined');
    // The person may take any length of time to answer, and the plugin can be stopped or replaced
    // in between. The subject is read only after this check for the same reason.
    assertCurrent();
    const { installationId } = plugins.hostServiceEffectSubject(pluginId);
    // Must come before the call below, so that the installation is known to the consent by the
    // time its work begins.
    call.hostServiceCallsHangFromConsent(installationId);
    if (!isSsh(grant)) return await probe(grant, input, { installationId, scopeKey: null, assertCurrent });
    const answer = await ssh(grant, input, { pluginId, installationId, assertCurrent });
    const isStopped = answer.outcome === 'rejected' && answer.code === 'interaction_required';
    // Taken only after `interaction_required`, and under the installation whose add stopped. It
    // can be null, and then no terminal is offered.
    const continuation = isStopped ? sshAgent.takeContinuation(installationId) : null;
    if (continuation) await deps.offerTerminal(sender, continuation);
    // The plugin gets the original code even when the terminal was offered; the offer does not
    // turn the stopped add into a success.
    return answer;
  }

  return Object.freeze({
    /** Null for a grant of another kind. */
    call(grant: HostServiceGrant, input: unknown, call: NativeHostServiceCall): Answer | null {
      // Checked before the kind of grant is looked at, so a call that is no longer current throws
      // even for a grant this composition does not serve. The order then is usage, stored
      // credential, SSH.
      call.assertCurrent();
      if (isUsage(grant)) return probe(grant, input, call);
      const credential = codecs.credential(grant);
      if (credential) return credentialUsage(grant, input, credential, call);
      return isSsh(grant) ? ssh(grant, input, call) : null;
    },
    requiresPermission,
    // Answers from the grant alone and does not contact the agent, so `ready` says nothing of
    // whether one is running.
    inspect(grant: HostServiceGrant): HostServiceReport | null {
      return isSsh(grant) ? { label: 'System SSH agent', state: 'ready' } : null;
    },
    /** Null for an operation that needs no permission. */
    permission: (call: PermissionHostServiceCall): Answer | null =>
      requiresPermission(call.grant) ? withPermission(call) : null,
    dispose(): Promise<void> {
      // The work is put off by one microtask, so `disposal` is set before any flight is revoked
      // and no new SSH call can slip in between. Flights are revoked first, which aborts the
      // signals that running calls hold, and then the agent service is disposed of. Later calls
      // get the same promise.
      disposal ??= Promise.resolve().then(async () => {
        for (const installationId of sshCalls.keys()) revokeHostServiceCallFlights(flights, installationId);
        await sshAgent.dispose();
      });
      return disposal;
    },
  });
}
export type ProductNativeHostServices = ReturnType<typeof createProductNativeHostServices>;
