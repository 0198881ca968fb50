/** The members of the host API that only a host with their subsystem has. */
import type { PluginPrincipal as Principal } from '#contracts/shared/channels/principal.ts';
import type { AgentGatewayRouteApi } from '../../agents/gateway/routes.ts';

type Answer<Value = unknown> = Promise<Value>;
type Revision = string | null;

export interface OptionalHostApi extends AgentGatewayRouteApi {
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
