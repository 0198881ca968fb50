/** A plugin's worker and the refs of plugins, without either. */
import { mintPluginRefHandle, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { type AdmittedServiceAsset, isBuiltinServiceAsset } from '#contracts/plugin-api/services/asset-admission.ts';
import { pluginServiceAdapterKey } from '#contracts/plugin-api/services/coordinate.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { ServiceRefChildPort } from '../holdings/children.ts';
import type { RoadPluginOptions } from './road-cases.ts';

type Loose = any; // oxlint-disable-line typescript/no-explicit-any

export function providedVersion(asset: AdmittedServiceAsset): number {
  return isBuiltinServiceAsset(asset) ? asset.normalized.providerVersion : 1;
}

/** What a package of this plugin would declare, and its contract files. */
export function declaredServices({ id, provides = [], requires = [] }: RoadPluginOptions): {
  readonly manifest: PluginManifest;
  readonly wires: Map<string, AdmittedServiceAsset>;
} {
  const wires = new Map<string, AdmittedServiceAsset>();
  const rows = provides.map(({ asset }) => {
    const { name, consumerVersion } = asset.normalized;
    const version = providedVersion(asset);
    wires.set(pluginServiceAdapterKey(name, version, consumerVersion), asset);
    return { name, version, contracts: [{ consumerVersion, contract: 'contract.json', digest: asset.digest }] };
  });
  return { manifest: { id, services: { provides: rows, requires } } as unknown as PluginManifest, wires };
}

export class RoadWorker {
  readonly #provides: NonNullable<RoadPluginOptions['provides']>;
  readonly #running = new Map<string, AbortController>();
  readonly #send: (message: object) => void;

  constructor({ provides = [] }: RoadPluginOptions, send: (message: object) => void) {
    this.#provides = provides;
    this.#send = send;
  }

  receive(message: Loose): void {
    if (message.type.startsWith('cancel-')) this.#running.get(message.requestId)?.abort();
    if (message.type === 'invoke-service' || message.type === 'invoke-callback') void this.#serve(message);
  }

  end(): void {
    for (const controller of this.#running.values()) controller.abort();
  }

  async #serve({ type, requestId, name, operation, args, ...more }: Loose): Promise<void> {
    const controller = new AbortController();
    this.#running.set(requestId, controller);
    const isService = type === 'invoke-service';
    let outcome: object;
    try {
      const run = this.#provides.find(({ asset }) => asset.normalized.name === name)?.operations[operation];
      const request = args.length > 1 ? args : args[0];
      const value = isService ? await run!(request, { ...more, signal: controller.signal }) : null;
      outcome = { ok: true, value: structuredClone(value) ?? null };
    } catch (error) {
      outcome = { ok: false, error: (error as Error).message };
    }
    this.#send({ type: isService ? 'service-result' : 'service-provider-callback-result', requestId, ...outcome });
  }
}

/** Refs that plugins hold, by principal. Every child is counted until it is closed. */
export function createTestRefs() {
  const held = new Map<string, string>();
  const children = new Set<string>();
  const keyOf = ({ handle, revision }: PluginRef): string => `${handle} ${revision}`;
  const newRef = (): PluginRef => ({ handle: mintPluginRefHandle(), revision: mintPluginRefHandle() });
  const port: ServiceRefChildPort = {
    async deriveChild({ source, receiver, ref }) {
      if (held.get(keyOf(ref)) !== source) {
        throw Object.assign(new Error('unknown'), { code: 'service_ref_not_delegable' });
      }
      const child = newRef();
      held.set(keyOf(child), receiver);
      children.add(keyOf(child));
      return child;
    },
    async closeChild({ receiver, ref }) {
      if (held.get(keyOf(ref)) === receiver) held.delete(keyOf(ref));
      children.delete(keyOf(ref));
    },
  };
  return {
    port,
    children,
    holds: (principal: string, ref: PluginRef) => held.get(keyOf(ref)) === principal,
    give(principal: string): PluginRef {
      const ref = newRef();
      held.set(keyOf(ref), principal);
      return ref;
    },
  };
}
