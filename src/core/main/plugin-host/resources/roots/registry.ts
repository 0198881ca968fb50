/*
 * Maps the refs that plugins hold to real directories, separately for each window (`ownerId`).
 * Workspace, dropped and delegated roots have tables here, while product roots are kept by
 * `PluginProductRoots`; a look-up tries the kinds in turn and ends in a path or null. `resolve`
 * and `resolveEntry` build on that look-up: they follow links and refuse whatever lands outside
 * the root. A delegated root names its source by handle, so removing a source must also reach
 * `#dropChildren`, or the receiver would keep a root whose source is closed.
 */
import path from 'node:path';
import { mintPluginRefHandle, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginRootLocation } from '#contracts/plugin-api/resources/records.ts';
import {
  PLUGIN_SERVICE_REF_RECEIVER_CAPACITY,
  PLUGIN_SERVICE_REF_REFUSALS as REFUSALS,
  type PluginServiceRefLifetime,
  type PluginServiceRefMode,
} from '#contracts/plugin-api/services/ref-delegation.ts';
import { rootRelativeSegments } from '#contracts/plugin-api/services/root-relative.ts';
import type { FileAccessMode } from '../../../filesystem/access/access-contract.ts';
import type { FileAccess } from '../../../filesystem/access/file-access.ts';
import { isInsideFsPath, isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../../platform/paths/real-path.ts';
import type { PluginDelegation, PluginDelegationParties } from '../contract.ts';
import { PluginRootError, PluginServiceRefError } from '../errors.ts';
import { MAX_PLUGIN_PRODUCT_ROOTS, MAX_PLUGIN_TRANSFER_ROOTS } from '../limits.ts';
import { mintRef, RefTable, refOf } from '../ref-table.ts';
import { hostSpellingOf, locateInRoots } from './locate.ts';
import { PluginProductRoots } from './product-roots.ts';

/**
 * Containment checks compare resolved paths with `realPath`, so whoever adds a root must pass a
 * path whose links are already followed.
 */
interface Root extends PluginRef {
  readonly realPath: string;
}

interface WorkspaceRoot extends Root {
  /** A second identity of the folder, which no plugin sees. */
  readonly grantId: string;
}

export interface DroppedRoot extends Root {
  readonly pluginId: string;
}

/**
 * `parent` is the handle of the source root. `realPath` is copied when the child is derived, so
 * later look-ups do not visit the parent; the child has to be dropped explicitly when the parent
 * goes.
 */
export interface DelegatedRoot extends Root, PluginDelegation {
  readonly receiverPluginId: string;
  readonly receiverInstallation: string;
}

export interface PluginRootParties extends PluginDelegationParties {
  readonly sourcePluginId: string;
  readonly receiverPluginId: string;
}

/**
 * Without `pluginId` and `installationId` only a workspace ref resolves, because the other kinds
 * are matched against them.
 */
export interface PluginRootAccess {
  readonly pluginId?: string;
  readonly installationId?: string;
  /** "read" unless given. */
  readonly mode?: FileAccessMode;
}

/**
 * `#resolve` throws this alike for a ref that never existed, one already closed and one held by
 * another package, so the error does not tell them apart.
 */
export function unknownRoot(message = 'this root is not open for this window'): PluginRootError {
  return new PluginRootError('root_unknown', message);
}

export function escapedRoot(): PluginRootError {
  return new PluginRootError('root_escape', 'that location is outside its root');
}

/**
 * The directories that plugins reach by ref in each window. It says where a ref leads; whether the plugin may use that
 * path is still for `FileAccess` to say. A ref may be any value: look-ups answer null for a bad one and never throw.
 */
export class PluginRootRegistry {
  readonly #openFolders: (ownerId: string) => readonly string[] | null;
  /**
   * Windows whose folders were reported at least once. This tells a window with no open folders
   * from one that nobody has reported yet, for which `openFolders` is asked.
   */
  readonly #synced = new Set<string>();
  readonly #workspace = new RefTable<WorkspaceRoot>();
  readonly #dropped = new RefTable<DroppedRoot>();
  readonly #delegated = new RefTable<DelegatedRoot>();
  readonly #products = new PluginProductRoots({
    mint: mintRef,
    // Product roots sit in a table of their own, so this callback is the way back to the children
    // that were derived from them.
    dropChildren: (ownerId, handle) => this.#dropChildren(ownerId, handle),
    capacity: MAX_PLUGIN_PRODUCT_ROOTS,
    capacityRefusal: () => new PluginRootError('root_capacity', 'this package holds as many roots as it may'),
  });

  /** `openFolders` is asked about a window that was never synced: it opened its folders before any plugin ran. */
  constructor(openFolders: (ownerId: string) => readonly string[] | null = () => null) {
    this.#openFolders = openFolders;
  }

  /** The window's workspace roots become exactly these. One that stays open keeps its ref and its grant id. */
  sync(ownerId: string, folders: readonly string[]): void {
    // Comparing real paths makes a link and its target count as one folder.
    const wanted = folders.filter((folder) => folder !== '').map(realPathOrParent);
    this.#synced.add(ownerId);
    this.#drop(this.#workspace, ownerId, (root) => !wanted.some((folder) => isSameFsPath(folder, root.realPath)));
    for (const realPath of wanted) {
      // The table is read again for each folder, which also catches duplicates in `wanted`: for
      // `/a` given twice, the first pass adds a root and the second finds it and skips.
      if (this.#workspace.of(ownerId).some((root) => isSameFsPath(root.realPath, realPath))) continue;
      this.#workspace.add(ownerId, { ...mintRef(), grantId: mintPluginRefHandle(), realPath });
    }
  }

  list(ownerId: string): PluginRef[] {
    return this.#workspaceOf(ownerId).map(refOf);
  }

  grantIds(ownerId: string): string[] {
    return this.#workspaceOf(ownerId).map(({ grantId }) => grantId);
  }

  admitProduct(...request: Parameters<PluginProductRoots['admit']>): PluginRef {
    return this.#products.admit(...request);
  }

  closeProduct(ownerId: string, pluginId: string, installationId: string, ref: unknown): void {
    this.#products.close(ownerId, pluginId, installationId, ref);
  }

  forgetProducts(ownerId: string): void {
    this.#products.forget(ownerId);
  }

  /** The roots that one session asked for end with it. */
  forgetGeneration(ownerId: string, installationId: string, generation: string): void {
    this.#products.forgetGeneration(ownerId, installationId, generation);
  }

  /** A folder that the person dropped on the plugin's view. It is read-only. */
  admitTransfer(ownerId: string, pluginId: string, realPath: string): PluginRef {
    // The count is per plugin within one window and is taken before adding. Paths are not compared
    // here, so dropping one folder again asks for another place.
    if (this.#dropped.of(ownerId, (root) => root.pluginId === pluginId).length >= MAX_PLUGIN_TRANSFER_ROOTS) {
      throw new PluginRootError('root_capacity', 'this package holds as many dropped folders as it may');
    }
    return this.#dropped.add(ownerId, { ...mintRef(), pluginId, realPath });
  }

  closeTransfer(ownerId: string, pluginId: string, ref: unknown): void {
    // A bad ref, or one of another plugin, gives null here. No stored root equals null, so closing
    // it does nothing.
    const closed = this.transferRecord(ownerId, ref, pluginId);
    this.#drop(this.#dropped, ownerId, (root) => root === closed);
  }

  /** Those of one plugin, or of all. */
  forgetTransfers(ownerId: string, pluginId?: string): void {
    this.#drop(this.#dropped, ownerId, (root) => pluginId === undefined || root.pluginId === pluginId);
  }

  /**
   * The plugin id must match exactly. When it is left out it equals no stored id, and the answer
   * is null.
   */
  transferRecord(ownerId: string, ref: unknown, pluginId?: string): DroppedRoot | null {
    const root = this.#dropped.find(ownerId, ref);
    return root && root.pluginId === pluginId ? root : null;
  }

  /** A child for the receiver of a service call. It never reaches more than the receiver could by itself. */
  deriveRoot(
    ownerId: string,
    parties: PluginRootParties,
    ref: PluginRef,
    mode: PluginServiceRefMode,
    lifetime: PluginServiceRefLifetime,
    access: Pick<FileAccess, 'allows'>,
  ): PluginRef {
    const { receiverPluginId, receiverInstallation, receiverGeneration: generation } = parties;
    // Looks only among workspace roots and the source's own product and dropped roots, so a ref
    // that the source received from someone else finds nothing.
    const source = this.delegableSource(ownerId, ref.handle, ref.revision, parties);
    if (!source) {
      // The ref may still be a delegated root that the source itself received. Only then is the
      // refusal named redelegation; otherwise the ref stays unknown.
      if (this.#delegated.find(ownerId, ref)?.receiverInstallation !== parties.sourceInstallation) throw unknownRoot();
      throw new PluginServiceRefError(REFUSALS.redelegation, 'a delegated root is not passed on');
    }
    const { realPath } = source;
    if (source.privateStorage)
      throw new PluginServiceRefError(REFUSALS.privateStorage, 'private storage is not passed on');
    if (mode === 'write' && !source.writable) {
      throw new PluginServiceRefError(REFUSALS.writeNotPermitted, 'a read-only root cannot be written');
    }
    // Access is asked for the receiver, not for the source, which keeps a delegation from widening
    // what the receiver may reach. `identity-only` is checked as a read.
    if (!access.allows(realPath, mode === 'write' ? 'write' : 'read', receiverPluginId)) {
      throw new PluginServiceRefError(REFUSALS.notDelegable, 'the receiver may not reach this root');
    }
    // Counts the receiver's children from all sources and generations in this window,
    // `identity-only` ones included.
    const held = this.#delegated.of(ownerId, (child) => child.receiverInstallation === receiverInstallation);
    if (held.length >= PLUGIN_SERVICE_REF_RECEIVER_CAPACITY.RootRef) {
      throw new PluginServiceRefError(REFUSALS.capacity, 'the receiver holds as many roots as it may');
    }
    // `parent` lets `#dropChildren` find this child later, and `generation` is the receiver's,
    // which `closeDelegated` compares.
    const delegation = { parent: ref.handle, mode, lifetime, generation };
    return this.#delegated.add(ownerId, {
      ...mintRef(),
      realPath,
      receiverPluginId,
      receiverInstallation,
      ...delegation,
    });
  }

  /** A delegated child is never a source. */
  delegableSource(
    ownerId: string,
    handle: string,
    revision: string,
    { sourcePluginId, sourceInstallation }: Pick<PluginRootParties, 'sourcePluginId' | 'sourceInstallation'>,
  ): { realPath: string; writable: boolean; privateStorage: boolean } | null {
    const ref = { handle, revision };
    const product = this.#products.find(ownerId, ref, sourcePluginId, sourceInstallation);
    const dropped = this.transferRecord(ownerId, ref, sourcePluginId);
    const root = this.#workspace.find(ownerId, ref) ?? product ?? dropped;
    // Object identity tells which look-up answered. A dropped root equals `dropped` and is not
    // writable; a product root equals `product` and is private; a workspace root equals neither,
    // so it is writable and not private. When all three missed, `root` is null and is returned as
    // it is.
    return root && { realPath: root.realPath, writable: root !== dropped, privateStorage: root === product };
  }

  closeDelegated(ownerId: string, receiverInstallation: string, receiverGeneration: string, ref: unknown): boolean {
    // Reads the table directly instead of using `delegatedRecord`, so that an `identity-only`
    // child can be closed too.
    const child = this.#delegated.find(ownerId, ref);
    // Both must match, so another generation of the same installation cannot close this child and
    // gets false.
    const isReceivers = child?.receiverInstallation === receiverInstallation && child.generation === receiverGeneration;
    return isReceivers && this.#delegated.remove(ownerId, child);
  }

  delegatedRecord(ownerId: string, ref: unknown, pluginId?: string, installationId?: string): DelegatedRoot | null {
    const child = this.#delegated.find(ownerId, ref);
    // An `identity-only` child stays in the table but yields no record, so `pathOf` gives no path
    // for it.
    if (!child || child.mode === 'identity-only') return null;
    return child.receiverPluginId === pluginId && child.receiverInstallation === installationId ? child : null;
  }

  /** Without a package's identity only workspace roots answer. */
  pathOf(ownerId: string, ref: unknown, pluginId?: string, installationId?: string): string | null {
    const root =
      this.#workspace.find(ownerId, ref) ??
      this.#products.find(ownerId, ref, pluginId, installationId) ??
      this.transferRecord(ownerId, ref, pluginId) ??
      this.delegatedRecord(ownerId, ref, pluginId, installationId);
    return root?.realPath ?? null;
  }

  /** The real path of a location inside a root. The root itself is `pathOf`. */
  resolve(ownerId: string, ref: unknown, target: unknown, access: PluginRootAccess): string {
    return this.#resolve(ownerId, ref, target, access, realPathOrParent);
  }

  /** As `resolve`, for removing: a link at the end stands for itself. */
  resolveEntry(ownerId: string, ref: unknown, target: unknown, access: PluginRootAccess): string {
    // Say `/w/a/l` is a link to `/x` and the root is `/w`. `resolve` would follow it to `/x` and
    // refuse it; here only `/w/a` is followed and `l` is put back, so the link can be removed. A
    // parent directory that leads outside is still refused.
    return this.#resolve(ownerId, ref, target, access, (joined) =>
      path.join(realPathOrParent(path.dirname(joined)), path.basename(joined)),
    );
  }

  /** What the host writes into files for this root. Never answer it to a package. */
  spellingOf(ownerId: string, ref: unknown, pluginId: string, installationId: string): string | null {
    // Dropped and delegated roots are not looked up here, so they give null and cannot be bound as
    // facts.
    const root = this.#products.find(ownerId, ref, pluginId, installationId) ?? this.#workspace.find(ownerId, ref);
    return root ? hostSpellingOf(root) : null;
  }

  locate(ownerId: string, candidate: unknown, pluginId: string, installationId: string): PluginRootLocation | null {
    return locateInRoots(
      [...this.#products.of(ownerId, pluginId, installationId), ...this.#workspaceOf(ownerId)],
      candidate,
    );
  }

  /** Dropped folders are held by plugin id: name it, and they go too. */
  forgetInstallation(ownerId: string, installationId: string, pluginId?: string): void {
    this.#products.forgetInstallation(ownerId, installationId);
    if (pluginId !== undefined) this.forgetTransfers(ownerId, pluginId);
    // These are the roots that the installation received. Children derived from its dropped
    // folders went with their source, if `pluginId` was named.
    this.#drop(this.#delegated, ownerId, (child) => child.receiverInstallation === installationId);
  }

  forget(ownerId: string): void {
    // Syncing to no folders drops the workspace roots with their children, but also marks the
    // window as synced. The mark must be removed afterwards, or a window that uses this id again
    // would count as having no folders instead of being asked.
    this.sync(ownerId, []);
    this.#synced.delete(ownerId);
    this.forgetProducts(ownerId);
    this.forgetTransfers(ownerId);
  }

  #workspaceOf(ownerId: string): WorkspaceRoot[] {
    // A null answer leaves the window unsynced, so it is asked again next time. An array settles
    // it, even an empty one.
    const folders = this.#synced.has(ownerId) ? null : this.#openFolders(ownerId);
    if (folders) this.sync(ownerId, folders);
    return this.#workspace.of(ownerId);
  }

  #resolve(
    ownerId: string,
    ref: unknown,
    target: unknown,
    { pluginId, installationId, mode }: PluginRootAccess,
    follow: (joined: string) => string,
  ): string {
    const base = this.pathOf(ownerId, ref, pluginId, installationId);
    if (base === null) throw unknownRoot();
    // Workspace and product roots pass both write checks; only a dropped folder or a child
    // delegated for reading stops here.
    if (mode === 'write' && this.transferRecord(ownerId, ref, pluginId)) {
      throw new PluginRootError('root_read_only', 'a dropped folder is read-only');
    }
    if (mode === 'write' && this.delegatedRecord(ownerId, ref, pluginId, installationId)?.mode === 'read') {
      throw new PluginRootError('root_read_only', 'a root delegated for reading is read-only');
    }
    const segments = rootRelativeSegments(target);
    if (!segments) throw new PluginRootError('root_path_invalid', 'a location inside a root is a relative path');
    const resolved = follow(path.join(base, ...segments));
    // This must come after `follow`: `a/b` looks harmless as text, but if `a` is a link out of the
    // root, the resolved path is not inside `base`.
    if (!isInsideFsPath(resolved, base)) throw escapedRoot();
    return resolved;
  }

  /**
   * Here `wanted` picks the roots to remove, the opposite of `wanted` in `sync`. The call back
   * through `#dropChildren` ends after one level, since a delegated root is never the source of
   * another.
   */
  #drop<Held extends Root>(table: RefTable<Held>, ownerId: string, wanted: (root: Held) => boolean): void {
    for (const root of table.of(ownerId, wanted)) {
      table.remove(ownerId, root);
      this.#dropChildren(ownerId, root.handle);
    }
  }

  #dropChildren(ownerId: string, handle: string): void {
    this.#drop(this.#delegated, ownerId, (child) => child.parent === handle);
  }
}
