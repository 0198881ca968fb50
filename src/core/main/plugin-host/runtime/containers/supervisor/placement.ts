/** Which container a plugin runs in, and how much its lanes may carry. */
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginContainerDomainKind } from '#contracts/plugin-api/workers/container-reports.ts';
import { PLUGIN_CONTAINER_CAPACITY } from '#contracts/plugin-api/workers/container.ts';
import { PluginLaneApplicationPool, type PluginLaneGrants } from '#contracts/plugin-api/workers/lanes/grants.ts';
import { PLUGIN_RUNTIME_PROFILES, type PluginRuntimeProfile } from '#contracts/plugin-api/workers/runtime-profiles.ts';
import type { PluginContainerSpawnSpec } from '../pages/contract.ts';
import type { PluginContainerPlacement, PluginLaneReservation } from './contract.ts';
import { OpenRefusal } from './refusal.ts';

export interface ResolvedPluginContainerPlacement {
  readonly containment: string;
  /** A dedicated container is never a product's, whoever runs in it. */
  readonly product: boolean;
  /** A container never serves two windows or two packages. */
  readonly key: string;
}

export function resolvePluginContainerPlacement(
  placement: Omit<PluginContainerPlacement, 'isCurrent'>,
  windowId: number,
): ResolvedPluginContainerPlacement {
  const { product, packageKey } = placement;
  const containment = containmentOf(placement);
  // A package may be dedicated or match its own product flag. With product false, dedicated and
  // standard pass while product is refused, so a package can't claim a product container by its
  // containment alone.
  if (!packageKey || (containment !== 'dedicated' && containment !== (product ? 'product' : 'standard'))) {
    throw new OpenRefusal('unavailable', 'the package containment admission is invalid');
  }
  if (!isWholeNumber(windowId)) throw new OpenRefusal('unavailable', 'the package window ownership is invalid');
  // Product is true only for the product containment, so a dedicated product package gets false
  // here. The window id in the key keeps the same package apart in two windows: package a yields
  // package:a:1 and package:a:2.
  return { containment, product: containment === 'product', key: `package:${packageKey}:${windowId}` };
}

export function pluginContainerSpawnSpec(
  containerId: string,
  partitionToken: string,
  product: boolean,
  placement: PluginContainerPlacement,
  pluginId?: string,
): PluginContainerSpawnSpec {
  // The product flag is the one the caller passes for the container, while logicalProduct keeps
  // the package's own. They can differ, as when a product package is dedicated.
  return {
    containerId,
    partition: `vorn-plugin-container-${partitionToken}`,
    host: containerId.replaceAll('-', ''),
    product,
    pluginId,
    logicalProduct: placement.product,
    containment: containmentOf(placement),
  };
}

export function pluginContainerDomainKind({ product }: { readonly product: boolean }): PluginContainerDomainKind {
  return product ? 'product' : 'package';
}

function containmentOf({ containment, product }: Omit<PluginContainerPlacement, 'isCurrent'>): string {
  return containment ?? (product ? 'product' : 'standard');
}

/** The lane grants of all sessions of the application. */
export class PluginContainerLanePool {
  readonly #pool: PluginLaneApplicationPool;
  #sessions = 0;

  constructor({ applicationBytes, minimumLaneBytes }: PluginRuntimeProfile = PLUGIN_RUNTIME_PROFILES.balanced) {
    // A session takes two grants, one per direction, and two more with a projection, so four for
    // each possible session.
    const directions = 4 * PLUGIN_CONTAINER_CAPACITY.mainWorkers;
    this.#pool = new PluginLaneApplicationPool(directions, applicationBytes, minimumLaneBytes);
  }

  get grantedBytes(): number {
    return this.#pool.grantedBytes;
  }

  /** All grants of one session, or none. */
  reserve(withProjection: boolean): PluginLaneReservation | null {
    if (this.#sessions >= PLUGIN_CONTAINER_CAPACITY.mainWorkers) return null;
    const taken: number[] = [];
    const acquire = (): PluginLaneGrants | null => {
      const [toHost, toWorker] = [this.#pool.acquire(), this.#pool.acquire()];
      // Kept even when only one direction was granted, so that release can give the half back.
      taken.push(...[toHost, toWorker].filter((grant) => grant !== null));
      return toHost === null || toWorker === null ? null : { toHost, toWorker };
    };
    const release = (): void => {
      // The taken list also tells whether this session was counted. Emptying it makes a second
      // release do nothing, so neither the count nor a grant is returned twice.
      if (taken.length > 0) this.#sessions -= 1;
      for (const grant of taken.splice(0)) this.#pool.release(grant);
    };
    const grants = acquire();
    const projectionGrants = withProjection ? acquire() : undefined;
    if (taken.length > 0) this.#sessions += 1;
    // Undefined means no projection was asked for, null that its grants ran out. Only null fails
    // the reservation, and then the first pair goes back too.
    if (grants && projectionGrants !== null) return { grants, ...(projectionGrants && { projectionGrants }), release };
    release();
    return null;
  }
}
