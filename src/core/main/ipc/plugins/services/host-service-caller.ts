/** Where a plugin's call of a host service goes, after its grant and the consents behind it were looked at. */
import { AGENT_SESSIONS_COORDINATE } from '#contracts/plugin-api/agents/tasks/consent.ts';
import { MANAGED_AGENT_RUNTIME_COORDINATE } from '#contracts/plugin-api/services/host-contracts.ts';
import type {
  HostServiceCallLookup,
  HostServiceCallOptions,
  HostServiceCallOutcome,
} from '#contracts/plugin-api/services/host-service-status.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type {
  HostServiceGrant,
  HostServiceResolution,
} from '../../../plugin-host/services/authority/host-service-broker.ts';
import {
  capturePluginHostServiceCaller,
  type PluginHostServiceAuthority,
} from '../../../plugin-host/services/calls/admission.ts';
import type { HangHostServiceCalls } from '../../../plugin-host/services/calls/consent-flights.ts';
import type { HostServiceDispatchers } from '../../../plugin-host/services/calls/dispatchers.ts';
import { callManagedRuntimeHostService } from '../../../plugin-host/services/calls/managed-runtime.ts';
import { codedError } from '../../../plugin-host/services/contract.ts';
import { callPermissionHostService } from './host-service-permission-call.ts';

/**
 * Extends the authority that capturePluginHostServiceCaller needs, so the same object serves both
 * for finding the grant and for checking later that it still holds.
 */
export interface HostServiceCallPorts extends PluginHostServiceAuthority {
  readonly dispatchers: HostServiceDispatchers;
  /**
   * Called with the installation and the credential scope before a call is dispatched, or handed
   * on to the permission dispatcher, which takes over that step.
   */
  readonly hostServiceCallsHangFromConsent: HangHostServiceCalls;
  /** The consent scope of a call with another application's credential; null once that consent has moved. */
  readonly foreignCredentialScope: (pluginId: string, grant: HostServiceGrant) => string | null;
  readonly windowOwnerId: (page: Page) => string;
  /** Told before a plugin changes anything outside the application. */
  readonly onDispatchedEffect: (pluginId: string) => void;
}

/**
 * The window and principal say who calls, and the two ids say what. The plugin's own id is not
 * part of it: it is resolved from the principal, so a caller cannot name another plugin.
 */
interface Target {
  readonly sender: Page;
  readonly principal: PluginPrincipal;
  readonly localId: string;
  readonly operationId: string;
}

/** A plugin gets only the text, so the code stands in it. */
const refusal = (code: string, detail: string) => codedError(code, `${code}: ${detail}`);

/**
 * Turns a refused resolution into a thrown error, so that the methods below handle nothing but
 * grants.
 */
function granted(resolution: HostServiceResolution): HostServiceGrant {
  if (!resolution.ok) throw refusal(resolution.code, resolution.detail);
  return resolution;
}

/** The calls of one plugin from one window. Refusals are thrown, with the code that the plugin gets. */
export class PluginHostServiceCalls {
  readonly #ports: HostServiceCallPorts;

  constructor(ports: HostServiceCallPorts) {
    this.#ports = ports;
  }

  /**
   * Tries the routes in a fixed order: agent sessions, native service, prepared product service,
   * managed agent runtime. Up to the native dispatcher nothing is awaited, so grant, consent and
   * the captured caller all belong to the same moment.
   */
  async call(target: Target, input: unknown, options?: HostServiceCallOptions): Promise<HostServiceCallOutcome> {
    const { dispatchers } = this.#ports;
    const { sender, principal } = target;
    const { pluginId, grant } = this.#grantOf(target);
    // Asked before the call is hung from a consent or anything is prepared, so an operation that
    // needs the person's permission leaves nothing behind when it is refused here.
    if (dispatchers.hostServiceRequiresPermission(grant)) {
      const detail = 'This product host-service operation requires an explicit permission action';
      throw refusal('host_service_permission_required', detail);
    }
    const { installationId, scopeKey } = this.#hangFromConsent(pluginId, grant);

    // Agent sessions are recognised by their catalog alone and get the sender and principal
    // instead of the plugin id. A missing answer becomes a rejected outcome that is not worth
    // repeating.
    if (grant.catalog === AGENT_SESSIONS_COORDINATE) {
      const answer = dispatchers.callAgentSessionsService(grant.operationId, input, sender, principal);
      return answer ?? { outcome: 'rejected', code: 'agent_session_unavailable', retriable: false };
    }
    // Prepared before the first await although the native service is asked first; the result goes
    // unused when that one answers.
    const prepared = dispatchers.prepareProductHostService(grant, pluginId);
    // Holds the state that the call was admitted on. A dispatcher runs it again after its own
    // awaits, and it throws "host_service_revoked" once the consent, package or grant has changed.
    const assertCurrent = capturePluginHostServiceCaller(this.#ports, sender, principal, grant);
    const call = { pluginId, installationId, scopeKey, assertCurrent };
    const native = await dispatchers.callNativeHostService(grant, input, call);
    if (native) return native;
    // The prepared service gets a function and not the pluginId found above, so the principal is
    // resolved again at the time the service asks.
    if (prepared) return prepared.call(input, () => this.#ports.resolvePluginPrincipal(sender, principal), options);
    // managedAgentRuntime is asked for its own catalog alone. For another catalog the null leads
    // to the error below, as in "No host-service dispatcher for sample.notes".
    const managedAgentRuntime =
      grant.catalog === MANAGED_AGENT_RUNTIME_COORDINATE ? dispatchers.managedAgentRuntime() : null;
    if (!managedAgentRuntime) throw new Error(`No host-service dispatcher for ${grant.catalog}`);
    return callManagedRuntimeHostService(grant.operationId, input, sender, principal, pluginId, {
      managedAgentRuntime,
      windowOwnerId: this.#ports.windowOwnerId,
      resolvePluginPrincipal: (page, caller) => this.#ports.resolvePluginPrincipal(page, caller),
      onDispatchedEffect: this.#ports.onDispatchedEffect,
    });
  }

  /** For an operation that `call` refuses with "host_service_permission_required". */
  async callWithPermission(target: Target, input: unknown): Promise<HostServiceCallOutcome> {
    // Does not hang the call from the consent itself. The person has yet to answer at this point,
    // so that function goes along to the dispatcher together with assertCurrent.
    const { pluginId, grant } = this.#grantOf(target);
    const assertCurrent = capturePluginHostServiceCaller(this.#ports, target.sender, target.principal, grant);
    return callPermissionHostService(
      { sender: target.sender, id: pluginId, resolution: grant, input, assertCurrent },
      {
        nativeServices: this.#ports.dispatchers,
        hostServiceCallsHangFromConsent: this.#ports.hostServiceCallsHangFromConsent,
      },
    );
  }

  async callDraft(
    target: Target,
    input: unknown,
    credential: string,
    options?: HostServiceCallOptions,
  ): Promise<HostServiceCallOutcome> {
    // A draft needs a grant and the consent behind it like any other call, but takes its
    // credential from the caller and goes straight to the product services. The ids from
    // #hangFromConsent are not needed, but its refusal and its hold on the consent are.
    const { pluginId, grant } = this.#grantOf(target);
    this.#hangFromConsent(pluginId, grant);
    const caller = (): string => this.#ports.resolvePluginPrincipal(target.sender, target.principal);
    const { localId, operationId } = target;
    return this.#ports.dispatchers.callProductHostServiceDraft(
      caller,
      localId,
      operationId,
      input,
      credential,
      options,
    );
  }

  /** How the effect of an earlier call ended. */
  lookUp(sender: Page, principal: PluginPrincipal, localId: string, idempotencyKey: string): HostServiceCallLookup {
    const pluginId = this.#ports.resolvePluginPrincipal(sender, principal);
    // Looked up by installation and idempotency key without resolving a grant, so a plugin can
    // still learn how a call ended after the grant for it is gone.
    const { installationId } = this.#ports.plugins.hostServiceEffectSubject(pluginId);
    return this.#ports.dispatchers.productHostServiceCall(installationId, localId, idempotencyKey);
  }

  /**
   * The principal is resolved first because the grant is looked up under the plugin id that it
   * gives. Nothing is cached, so a grant that has moved between two calls is seen by the second.
   */
  #grantOf({ sender, principal, localId, operationId }: Target): { pluginId: string; grant: HostServiceGrant } {
    const pluginId = this.#ports.resolvePluginPrincipal(sender, principal);
    return { pluginId, grant: granted(this.#ports.plugins.resolveHostService(pluginId, localId, operationId)) };
  }

  /** Withdrawing the consent ends the call from here on. */
  #hangFromConsent(pluginId: string, grant: HostServiceGrant): { installationId: string; scopeKey: string | null } {
    const isForeign = grant.credential === 'foreign-app';
    // Null has two meanings here: a call without a foreign credential has no scope and goes on,
    // while a foreign one whose scope is null has lost its consent and is refused. The check below
    // therefore needs isForeign as well.
    const scopeKey = isForeign ? this.#ports.foreignCredentialScope(pluginId, grant) : null;
    if (isForeign && scopeKey === null) {
      throw refusal('host_service_credential_ungranted', 'Foreign credential authority moved before dispatch');
    }
    const { installationId } = this.#ports.plugins.hostServiceEffectSubject(pluginId);
    this.#ports.hostServiceCallsHangFromConsent(installationId, scopeKey);
    return { installationId, scopeKey };
  }
}
