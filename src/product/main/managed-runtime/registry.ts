import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { ManagedOpencodeError } from './errors.ts';

/** The tool servers that an attempt gets from the person's registry. */
export interface RegistryProjection {
  readonly generation: number;
  /** By name, in the runtime's own form. */
  readonly servers: Readonly<Record<string, unknown>>;
  readonly environmentNames: readonly string[];
  /** Throws once the registry has changed. */
  assertCurrent(): void;
  /** The variables with its secrets. */
  materializeEnvironment(): Readonly<Record<string, string>> | Promise<Readonly<Record<string, string>>>;
}

/** The plugin's own servers, followed by the registry's. No name may stand on both sides. */
export function mergeRegistryRuntimeServers(
  base: unknown,
  projection: RegistryProjection,
): Readonly<Record<string, unknown>> {
  projection.assertCurrent();
  if (base !== undefined && !isPlainRecord(base)) {
    throw new ManagedOpencodeError('runtime_request_invalid', 'config.mcp must be an object');
  }
  const shared = Object.keys(projection.servers).find((name) => base !== undefined && Object.hasOwn(base, name));
  if (shared === undefined) return { ...base, ...projection.servers };
  throw new ManagedOpencodeError('mcp_registry_attempt_conflict', `two tool servers are named ${shared}`);
}
