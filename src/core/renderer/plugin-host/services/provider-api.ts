import { mapRows } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginServiceContract } from '#contracts/plugin-api/services/contract.ts';
import type { PluginServiceOperation } from '#contracts/plugin-api/services/operation.ts';
import {
  assertProviderLive,
  enforceLimit,
  requestPayload,
  type ServiceBoundaryPorts,
  settleAsync,
  signalFor,
  validateValue,
  wrapEvents,
} from '#core/shared/plugin-api/services/operation-boundary.ts';
import type { PluginServiceApi } from './contract.ts';

/** Of texts that may hold anything, as the report of a failure can carry it. */
const MAX_NAME_PART = 48;

export function serviceOperationId(service: string, operation: string): string {
  const name = service.replaceAll(/[^A-Za-z0-9_-]+/g, '_').slice(0, MAX_NAME_PART);
  return `service.${name}.${operation.replaceAll(/[^A-Za-z0-9_-]+/g, '_').slice(0, MAX_NAME_PART)}`;
}

interface BoundedApiPorts extends ServiceBoundaryPorts {
  /** Published under a contract file, which limits the one request and not the list around it. */
  readonly isWire: boolean;
}

/** The provider's object with every declared operation held to its contract. What else it has stays as it is. */
export function boundedServiceApi(
  api: PluginServiceApi,
  { name, operations }: PluginServiceContract,
  ports: BoundedApiPorts,
): PluginServiceApi {
  const bounded = mapRows(operations, (operation, member) =>
    typeof api[member] === 'function'
      ? boundedOperation(api, member, operation, serviceOperationId(name, member), ports)
      : undefined,
  );
  return Object.freeze(Object.defineProperties(Object.create(api), Object.getOwnPropertyDescriptors(bounded)));
}

function boundedOperation(
  api: PluginServiceApi,
  member: string,
  operation: PluginServiceOperation,
  operationId: string,
  ports: BoundedApiPorts,
) {
  return async function call(this: unknown, ...args: unknown[]): Promise<unknown> {
    assertProviderLive(ports, operationId);
    const signal = signalFor(args, operation, operationId);
    const payload = requestPayload(args, operation);
    enforceLimit(ports.isWire ? payload[0] : payload, operation.limits.requestBytes, operationId, 'request');
    validateValue(operation.validateRequest, args, operationId, 'request');
    const eventLifetime = { active: true };
    const given = wrapEvents(args, operation, operationId, ports, signal, eventLifetime);
    const run = api[member] as (...all: unknown[]) => unknown;
    // Its events end with a failure, also with one that it throws at once.
    const answer = Promise.try(() => Reflect.apply(run, this, given));
    return settleAsync(answer, operation, operationId, signal, ports, eventLifetime);
  };
}
