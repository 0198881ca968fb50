/*
 * Hands a call to the dispatcher that asks the person, and turns a missing answer into a coded
 * refusal. The call is not yet hung from its consent when it arrives, so the function for that
 * travels along with the check that the caller is still current.
 */
import type { HostServiceCallOutcome } from '#contracts/plugin-api/services/host-service-status.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { HostServiceGrant } from '../../../plugin-host/services/authority/host-service-broker.ts';
import type { HangHostServiceCalls } from '../../../plugin-host/services/calls/consent-flights.ts';
import type { HostServiceDispatchers } from '../../../plugin-host/services/calls/dispatchers.ts';
import { codedError } from '../../../plugin-host/services/contract.ts';

/** The last step of a call that the person must allow: the dispatcher asks them, and then runs it. */
export async function callPermissionHostService(
  call: {
    readonly sender: Page;
    readonly id: string;
    readonly resolution: HostServiceGrant;
    readonly input: unknown;
    readonly assertCurrent: () => void;
  },
  deps: {
    readonly nativeServices: Pick<HostServiceDispatchers, 'callNativeHostServicePermission'>;
    readonly hostServiceCallsHangFromConsent: HangHostServiceCalls;
  },
): Promise<HostServiceCallOutcome> {
  // The caller's id and resolution become pluginId and grant for the dispatcher; sender, input and
  // assertCurrent pass through unchanged.
  const { id: pluginId, resolution: grant, ...rest } = call;
  const { hostServiceCallsHangFromConsent } = deps;
  const answer = await deps.nativeServices.callNativeHostServicePermission({
    ...rest,
    pluginId,
    grant,
    hostServiceCallsHangFromConsent,
  });
  // An empty answer means that no route serves the operation. A rejection by the dispatcher is not
  // caught and reaches the caller as it is.
  if (answer) return answer;
  const detail = 'This host-service operation has no permission-bound route';
  throw codedError('host_service_permission_route_unknown', detail);
}
