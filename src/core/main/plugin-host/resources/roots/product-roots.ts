/*
 * Holds, per window, the directories that belong to one installation of a package, each under a
 * ref of its own. Admission first ends the roots of the package's other installations, then reuses
 * a matching root or adds one within the capacity. The various ways of forgetting differ in which
 * roots they pick and share one removal, which also tells the owner of the ports to drop whatever
 * was derived from the root.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import { RefTable, refOf } from '../ref-table.ts';

export interface ProductRoot extends PluginRef {
  readonly pluginId: string;
  readonly installationId: string;
  readonly realPath: string;
  /** Of the session that asked for it. */
  readonly generation?: string;
  /** As the host named it, not resolved through links. */
  readonly spelling?: string;
}

export interface ProductRootPorts {
  readonly mint: () => PluginRef;
  readonly dropChildren: (ownerId: string, handle: string) => void;
  /** Of one package in one window. */
  readonly capacity: number;
  readonly capacityRefusal: () => Error;
}

/** The directories that are one package's own: its private data, and those that it declared. */
export class PluginProductRoots {
  readonly #ports: ProductRootPorts;
  readonly #roots = new RefTable<ProductRoot>();

  constructor(ports: ProductRootPorts) {
    this.#ports = ports;
  }

  /** The same directory of the same generation keeps its ref. An earlier installation's roots end here. */
  admit(
    ownerId: string,
    pluginId: string,
    installationId: string,
    realPath: string,
    spelling: string,
    generation?: string,
  ): PluginRef {
    this.#drop(ownerId, (root) => root.pluginId === pluginId && root.installationId !== installationId);
    const held = this.of(ownerId, pluginId, installationId);
    // A root admitted without a generation matches just another admission without one. The same
    // directory under a new generation therefore gets a new ref.
    const known = held.find((root) => root.generation === generation && isSameFsPath(root.realPath, realPath));
    if (known) return refOf(known);
    // Tested after the reuse above, so a full table still answers for a directory it knows. With a
    // capacity of 2 and two roots held, a third is refused but either of the two can be admitted
    // again.
    if (held.length >= this.#ports.capacity) throw this.#ports.capacityRefusal();
    // An empty spelling is left out rather than stored, because a fallback by ??, as in
    // hostSpellingOf, would accept the empty string as a name.
    return this.#roots.add(ownerId, {
      ...this.#ports.mint(),
      pluginId,
      installationId,
      realPath,
      ...(generation === undefined ? {} : { generation }),
      ...(spelling === '' ? {} : { spelling }),
    });
  }

  find(ownerId: string, ref: unknown, pluginId?: string, installationId?: string): ProductRoot | undefined {
    const root = this.#roots.find(ownerId, ref);
    // Both ids must match exactly. A lookup that leaves them out compares undefined with strings
    // and finds nothing, so a product root is not reachable without naming its holder.
    return root?.pluginId === pluginId && root?.installationId === installationId ? root : undefined;
  }

  of(ownerId: string, pluginId: string, installationId: string): ProductRoot[] {
    return this.#roots.of(ownerId, (root) => root.pluginId === pluginId && root.installationId === installationId);
  }

  close(ownerId: string, pluginId: string, installationId: string, ref: unknown): void {
    const closed = this.find(ownerId, ref, pluginId, installationId);
    // Drops by object identity, after find has tested the holder; a ref of another installation
    // closes nothing.
    if (closed) this.#drop(ownerId, (root) => root === closed);
  }

  /**
   * Without a package id, all roots of the window go.
   */
  forget(ownerId: string, pluginId?: string): void {
    this.#drop(ownerId, (root) => pluginId === undefined || root.pluginId === pluginId);
  }

  forgetInstallation(ownerId: string, installationId: string): void {
    this.#drop(ownerId, (root) => root.installationId === installationId);
  }

  forgetGeneration(ownerId: string, installationId: string, generation: string): void {
    this.#drop(ownerId, (root) => root.installationId === installationId && root.generation === generation);
  }

  #drop(ownerId: string, wanted: (root: ProductRoot) => boolean): void {
    for (const root of this.#roots.of(ownerId, wanted)) {
      // Removed before the children are dropped, so the root can no longer be found while that
      // callback runs.
      this.#roots.remove(ownerId, root);
      this.#ports.dropChildren(ownerId, root.handle);
    }
  }
}
