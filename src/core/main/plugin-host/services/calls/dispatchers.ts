/** The features that run host-service calls. Each answers null for a grant that is not its own. */
import type {
  HostServiceCallLookup,
  HostServiceCallOptions,
  HostServiceCallOutcome,
  HostServiceReport,
} from '#contracts/plugin-api/services/host-service-status.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { HostServiceGrant } from '../authority/host-service-broker.ts';
import { codedError } from '../contract.ts';
import type { HangHostServiceCalls } from './consent-flights.ts';
import type { ManagedAgentRuntime } from './managed-runtime.ts';

export type Answer = HostServiceCallOutcome | Promise<HostServiceCallOutcome>;

export interface NativeHostServiceCall {
  readonly pluginId: string;
  readonly installationId: string;
  /** The consent scope of a call with another application's credential. */
  readonly scopeKey: string | null;
  /** Throws "host_service_revoked": ask before each effect, and after each wait. */
  readonly assertCurrent: () => void;
}

/** One that the person must allow. The dispatcher asks, and registers the call with its consent itself. */
export interface PermissionHostServiceCall {
  readonly grant: HostServiceGrant;
  readonly input: unknown;
  readonly pluginId: string;
  readonly sender: Page;
  readonly assertCurrent: () => void;
  readonly hostServiceCallsHangFromConsent: HangHostServiceCalls;
}

/** A service of the product's companion program, ready to be called for one grant. */
export interface PreparedProductHostService {
  /** `caller` answers the plugin that the caller stands for now. */
  call(input: unknown, caller: () => string, options?: HostServiceCallOptions): Answer;
  inspect(): HostServiceReport | Promise<HostServiceReport>;
}

export interface HostServiceDispatchers {
  /** Null when the host has no agent sessions. */
  callAgentSessionsService(
    operationId: string,
    input: unknown,
    sender: Page,
    principal: PluginPrincipal,
  ): Answer | null;

  callNativeHostService(grant: HostServiceGrant, input: unknown, call: NativeHostServiceCall): Answer | null;
  /** True for an operation that runs only after `callPermissionHostService` has asked the person. */
  hostServiceRequiresPermission(grant: HostServiceGrant): boolean;
  callNativeHostServicePermission(call: PermissionHostServiceCall): Answer | null;

  prepareProductHostService(grant: HostServiceGrant, pluginId: string): PreparedProductHostService | null;
  /** With a secret that the person typed, and that is nowhere kept. */
  callProductHostServiceDraft(
    caller: () => string,
    localId: string,
    operationId: string,
    input: unknown,
    credential: string,
    options?: HostServiceCallOptions,
  ): Answer;
  productHostServiceCall(installationId: string, localId: string, idempotencyKey: string): HostServiceCallLookup;

  /** Null when the host has no managed agent runtime. */
  managedAgentRuntime(): ManagedAgentRuntime | null;
}

export const NO_HOST_SERVICE_DISPATCHERS: HostServiceDispatchers = {
  callAgentSessionsService: () => null,
  callNativeHostService: () => null,
  hostServiceRequiresPermission: () => false,
  callNativeHostServicePermission: () => null,
  prepareProductHostService: () => null,
  callProductHostServiceDraft() {
    throw codedError('host_service_draft_unavailable', 'This host-service operation has no SecretDraft sink');
  },
  productHostServiceCall: () => ({ found: false }),
  managedAgentRuntime: () => null,
};
