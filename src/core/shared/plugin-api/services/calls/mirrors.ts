/*
 * Checks each mirrored value against its operation's response validator and byte limit, and puts
 * clones into a fresh map. One bad value throws before the map is returned, so a caller gets no
 * partial result. A name outside `mirrored` is skipped unchecked.
 */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { clonePluginWorkerValue, isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { ServiceDescriptor } from './parties.ts';

/** Copies of the values that a provider sends ahead for its operations; all of them are good, or this throws. */
export function prepareMainServiceMirror(
  descriptor: ServiceDescriptor,
  mirrored: ReadonlySet<string>,
  values: Readonly<Record<string, unknown>>,
): Map<string, unknown> {
  const prepared = new Map<string, unknown>();
  for (const [name, value] of Object.entries(values)) {
    if (!mirrored.has(name)) continue;
    if (!isValid(descriptor, name, value)) {
      throw pluginMainServiceRefused('service_response_invalid', 'The service mirror violates its declared operation');
    }
    prepared.set(name, clonePluginWorkerValue(value));
  }
  return prepared;
}

function isValid({ contract }: ServiceDescriptor, name: string, value: unknown): boolean {
  const operation = ownRow(contract.operations, name);
  // An undeclared operation fails here, and so does one marked with any of these three traits,
  // whatever its value.
  if (!operation || operation.handle || operation.opensLocation || operation.delegatedEffect) return false;
  try {
    // The RPC check runs first, so a value that fails it reaches neither the validator nor
    // `JSON.stringify`.
    return (
      isPluginWorkerRpcValue(value) &&
      operation.validateResponse(value) &&
      utf8Length(JSON.stringify(value)) <= operation.limits.responseBytes
    );
  } catch {
    return false;
  }
}
