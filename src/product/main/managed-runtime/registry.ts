import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { McpRegistryProjection } from '#core/main/agents/mcp-registry/runtime.ts';
import { ManagedOpencodeError } from './errors.ts';

/** The tool servers that an attempt gets from the person's registry. */
export type RegistryProjection = McpRegistryProjection;

/** The plugin's own servers, followed by the registry's. No name may stand on both sides. */
export function mergeRegistryRuntimeServers(
  base: unknown,
  projection: RegistryProjection,
): Readonly<Record<string, unknown>> {
  projection.assertCurrent();
  if (base !== undefined && !isPlainRecord(base)) {
    throw new ManagedOpencodeError('mcp_registry_attempt_conflict', 'config.mcp must be an object');
  }
  const shared = Object.keys(projection.servers).find((name) => base !== undefined && Object.hasOwn(base, name));
  if (shared === undefined) return { ...base, ...projection.servers };
  throw new ManagedOpencodeError('mcp_registry_attempt_conflict', `two tool servers are named ${shared}`);
}
