/**
 * The machine's gateway, by which outside agents call the IDE's tools. Its one consumer plugin tells it the tools of
 * each window and answers their calls. No token ever reaches a page: the host itself copies one for the person.
 */
import type { IdeRefactoringResult } from '../../ai-tasks/refactoring/result.ts';
import { isMachineGatewayToolSnapshot } from '../../../plugin-api/agents/gateway-tools.ts';
import { isPluginWorkerRpcValue } from '../../../plugin-api/workers/values.ts';
import { request } from '../channel.ts';
import { finiteNumber, oneOf, text, wholeNumber, type Check } from '../checks.ts';
import { pluginPrincipal as principal, type PluginPrincipal as Principal } from '../principal.ts';

export type GatewayRole =
  | 'stopped'
  | 'electing'
  | 'leader'
  | 'follower'
  | 'taking-over'
  | 'degraded'
  | 'foreign-conflict';

/** How the gateway stands for one window. */
export interface GatewayProjection {
  readonly role: GatewayRole;
  readonly reason: string;
  readonly desiredRunning: boolean;
  /** Which running application has it. */
  readonly owner: { readonly instanceId: string; readonly generation: number; readonly version: string } | null;
  /** Raised by every change. */
  readonly revision: number;
  readonly endpoint: string | null;
  readonly project: string | null;
  /** Whether this window answers the calls for its project. */
  readonly serving: boolean;
}

/** An agent's call of a tool, or its end before the answer. */
export type GatewayItem =
  | {
      readonly kind: 'call';
      readonly id: string;
      readonly name: string;
      readonly argsJson: string;
      readonly access: 'read' | 'full';
      readonly projectKey: string | null;
      /** The admission of the attempt whose route it came by. */
      readonly route?: string;
    }
  | { readonly kind: 'cancel'; readonly id: string };

export interface GatewayTool {
  readonly name: string;
  readonly description: string;
  readonly inputSchema: Readonly<Record<string, unknown>>;
  readonly outputSchema?: Readonly<Record<string, unknown>> | undefined;
  readonly provider?: string | undefined;
}

/** A way of its own for one attempt of a task, to three tools of the window. */
export interface GatewayRouteView {
  readonly routeId: string;
  readonly state: 'open' | 'closed';
  /** Why it closed. */
  readonly reason: string | null;
  readonly revision: number;
  /** How many were answered. */
  readonly calls: number;
  /** The last refactoring that the agent worked out. */
  readonly preview: { readonly seq: number; readonly result: IdeRefactoringResult } | null;
}

const name = text({ min: 1, max: 256 });
/** Both lists together, as the plugin's own call is checked. */
const tools: Check<readonly GatewayTool[]> = (value, field) =>
  isMachineGatewayToolSnapshot([value, []], isPluginWorkerRpcValue) ? null : `${field} must be a list of tools`;
const mutating: Check<readonly string[]> = (value, field) =>
  isMachineGatewayToolSnapshot([[], value], isPluginWorkerRpcValue) ? null : `${field} must be a list of their names`;
/** Its length is judged by the gateway's own limit, and answered to the agent. */
const response: Check<unknown> = (value, field) =>
  value === undefined || isPluginWorkerRpcValue(value) ? null : `${field} must be plain data`;

export const agentGatewayChannels = {
  /** From now on the window wants the gateway to run. */
  agentGatewayAcquire: request<(principal: Principal) => GatewayProjection>('agent-gateway:acquire', [principal]),
  agentGatewayRelease: request<(principal: Principal) => GatewayProjection>('agent-gateway:release', [principal], {
    binding: 'window',
  }),
  /** Answers with the next calls, or when the projection has a newer revision, or when the time has passed. */
  agentGatewayNext: request<
    (
      principal: Principal,
      revision: number,
      timeoutMs: number,
    ) => { readonly projection: GatewayProjection; readonly items: readonly GatewayItem[] }
  >('agent-gateway:next', [principal, wholeNumber(), finiteNumber()], { binding: 'window' }),
  /** Answers whether the gateway has them. */
  agentGatewayPublishTools: request<
    (principal: Principal, tools: readonly GatewayTool[], mutating: readonly string[]) => boolean
  >('agent-gateway:publish-tools', [principal, tools, mutating]),
  /** Answers whether the gateway took the answer. */
  agentGatewayResult: request<(principal: Principal, id: string, response: unknown) => boolean>(
    'agent-gateway:result',
    [principal, name, response],
    { binding: 'window' },
  ),
  /** Every token is another one from now on. */
  agentGatewayRotate: request<(principal: Principal) => void>('agent-gateway:rotate', [principal]),
  /** Puts a token for the window's project on the clipboard. */
  agentGatewayCopyToken: request<(principal: Principal, access: 'full' | 'read') => void>('agent-gateway:copy-token', [
    principal,
    oneOf('full', 'read'),
  ]),
  /** Asks the person first. The route's address and token are then on the clipboard. */
  agentGatewayRouteOpen: request<
    (principal: Principal, admission: string) => { readonly routeId: string; readonly tools: readonly string[] }
  >('agent-gateway:route-open', [principal, name]),
  /** Null for a route that isn't this window's and plugin's. */
  agentGatewayRouteNext: request<
    (principal: Principal, routeId: string, revision: number, waitMs: number) => GatewayRouteView | null
  >('agent-gateway:route-next', [principal, name, wholeNumber(), finiteNumber()], { binding: 'window' }),
  agentGatewayRouteClose: request<(principal: Principal, routeId: string) => boolean>(
    'agent-gateway:route-close',
    [principal, name],
    { binding: 'window' },
  ),
};
