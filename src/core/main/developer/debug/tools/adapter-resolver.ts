import { existsSync } from 'node:fs';
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import { JAVA_DEBUG_COMMAND } from '../contract.ts';
import { toolOf } from './external-adapter.ts';
import type { ManagedResolvers, ResolutionContext } from './managed-resolvers.ts';

export interface AdapterResolverPorts {
  readonly compatibleOnPath: (
    adapter: ConfiguredDebugAdapter,
    context: ResolutionContext,
  ) => Promise<{ readonly command: string } | null>;
  readonly ensureManaged: ManagedResolvers;
}

/** Turns a configured record into one that can be started: the person's own program first, else the managed one. */
export class DebugAdapterResolver {
  readonly #ports: AdapterResolverPorts;
  /** By root and whole record, so an edited record is resolved anew. Failures are never kept. */
  #resolved = new Map<string, ConfiguredDebugAdapter>();

  constructor(ports: AdapterResolverPorts) {
    this.#ports = ports;
  }

  async resolve(adapter: ConfiguredDebugAdapter, context: ResolutionContext): Promise<ConfiguredDebugAdapter> {
    const toolId = toolOf(adapter);
    if (!toolId) return adapter;
    // What is resolved across an `invalidate` lands in the map that was dropped.
    const kept = this.#resolved;
    const key = JSON.stringify([context.workspaceRoot, adapter]);
    const known = kept.get(key);
    if (known && (known.command === JAVA_DEBUG_COMMAND || existsSync(known.command))) return known;

    const own = await this.#ports.compatibleOnPath(adapter, context);
    const { command, args, transport, env } = own
      ? { ...adapter, command: own.command }
      : await this.#ports.ensureManaged[toolId](context);
    const resolved = { ...adapter, command, args, transport, env: { ...adapter.env, ...env } };
    kept.set(key, resolved);
    return resolved;
  }

  invalidate(): void {
    this.#resolved = new Map();
  }
}
