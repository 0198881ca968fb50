import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { definePluginServiceContract, type PluginServiceContract } from '#contracts/plugin-api/services/contract.ts';
import type { ServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';

/**
 * The contract under which a service that is published by a contract file is registered, digested and checked like any
 * other. Its events travel on their own, and the ceilings of its refs are held where a call reserves its room.
 */
export function legacyBoundaryForWire({
  normalized,
  operations,
}: Pick<ServiceWireContract, 'normalized' | 'operations'>): PluginServiceContract {
  const derived = Object.keys(normalized.operations).map((name) => {
    const operation = ownRow(operations, name);
    if (!operation) throw new Error('service_wire_operation_missing');
    const { limits, timeoutMs, cancellation } = operation.normalized;
    const isCooperative = cancellation === 'cooperative';
    const body = {
      validateRequest: (args: readonly unknown[]) =>
        (args.length === 1 || (isCooperative && args.length === 2)) && operation.validateRequest(args[0]),
      validateResponse: operation.validateResponse,
      events: [],
      limits: { requestBytes: limits.requestBytes, responseBytes: limits.responseBytes },
      timeoutMs,
      cancellation: isCooperative ? { mode: 'abort-signal', argument: 1, required: false } : { mode: 'none' },
    };
    return [name, body] as const;
  });
  const { name, consumerVersion } = normalized;
  return definePluginServiceContract({
    name,
    version: consumerVersion,
    compatibility: { from: consumerVersion, to: consumerVersion },
    validateApi: (api: unknown) =>
      typeof api === 'object' &&
      api !== null &&
      derived.every(([operation]) => typeof (api as Record<string, unknown>)[operation] === 'function'),
    operations: Object.fromEntries(derived),
  });
}
