/** The members of the host API that only a host with their subsystem has. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { SidecarResponse } from '#contracts/plugin-api/sidecars/answers.ts';
import type { SidecarNetworkEndpointBindings } from '#contracts/plugin-api/sidecars/network-endpoints.ts';
import type { SidecarRequest } from '#contracts/plugin-api/sidecars/requests.ts';
import type { PluginSidecarTransferWireSlots } from '#contracts/plugin-api/workers/sidecar-transfer.ts';
import type { PluginPrincipal as Principal } from '#contracts/shared/channels/principal.ts';

type Answer<Value = unknown> = Promise<Value>;
type Revision = string | null;

export interface OptionalHostApi {
  serviceSidecarTransferCall(
    id: string,
    path: string,
    request: SidecarRequest,
    requestId: string,
    transfers: PluginSidecarTransferWireSlots,
    principal: Principal,
    networkEndpoints?: SidecarNetworkEndpointBindings,
  ): Answer<SidecarResponse>;
  serviceSidecarTransferCreate(
    id: string,
    sidecarId: string,
    operationId: string,
    input: unknown,
    transfers: PluginSidecarTransferWireSlots,
    principal: Principal,
  ): Answer<{ readonly transfer: string | PluginRef; readonly revision: number }>;
  serviceSidecarTransferStart(transfer: string | PluginRef, revision: number, principal: Principal): Answer;
  serviceSidecarTransferSnapshot(transfer: string | PluginRef, principal: Principal): Answer;
  serviceSidecarTransferWatch(transfer: string | PluginRef, observedRevision: number, principal: Principal): Answer;
  serviceSidecarTransferCancel(transfer: string | PluginRef, principal: Principal): Answer;
  serviceSidecarTransferClose(transfer: string | PluginRef, principal: Principal): Answer;

  mcpRegistryInspect(principal: Principal): Answer;
  mcpRegistrySave(principal: Principal, scope: string, expected: Revision, server: unknown): Answer;
  mcpRegistryRemove(principal: Principal, scope: string, expected: Revision, id: string): Answer;
  mcpRegistryOAuth(principal: Principal, scope: string, id: string, name: string): Answer;
  skillsRegistryInspect(principal: Principal): Answer;
  skillsRegistryRead(principal: Principal, scope: string, id: string): Answer;
  skillsRegistrySave(principal: Principal, scope: string, expected: Revision, skill: unknown): Answer;
  skillsRegistryRemove(principal: Principal, scope: string, expected: Revision, id: string): Answer;
}

/** Reading a member that this host lacks throws, so a call to it is refused and never counts as done. */
export function optionalHostApi(api: object): OptionalHostApi {
  return new Proxy({} as OptionalHostApi, {
    get(_nothing, name): unknown {
      const member: unknown = Reflect.get(api, name);
      if (member === undefined) throw new Error(`host_operation_unavailable: this host has no ${String(name)}`);
      return member;
    },
  });
}
