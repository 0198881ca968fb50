/** Who holds which managed package. A plugin gets an opaque lease; only the host ever sees the path behind it. */
import { join } from 'node:path';
import { PLUGIN_REF_POLICY } from '#contracts/plugin-api/contracts/ref-policy.ts';
import { isPluginOpaqueRef, mintPluginRefHandle, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { isPluginRelativePath } from '#contracts/plugin-api/packages/paths.ts';
import { pluginPackageClosureDigestSync, recordedPluginPackageClosureDigestSync } from '../bundle-closure.ts';
import { bindingCoordinate, packageEffectiveAuthorityDigest, type PackageRootBinding } from './package-authority.ts';

/**
 * The code is for programs to tell cases apart, the message for reading; a drain failure, for
 * example, is recognised by its code.
 */
export class PluginPackageLeaseError extends Error {
  override readonly name = 'PluginPackageLeaseError';
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

export interface LeasedPackage {
  readonly packageId: string;
  readonly root: string;
}

/** A process that uses a package, and must have ended before its bundle is replaced. */
export interface PackageUser {
  /**
   * Unique within a package: a later user with the same key takes the place of the earlier one.
   */
  readonly key: string;
  drain(): unknown;
}

/**
 * Both ids must match for a lease to be used or closed. An owner can hold leases for several
 * installations.
 */
interface Holder {
  readonly ownerId: string;
  readonly installationId: string;
}

interface PackageLease extends Holder, LeasedPackage, PluginRef {
  /**
   * Null when the publisher gave none; resolving then skips the comparison of bundle contents.
   */
  readonly closureDigest: string | null;
  readonly catalogDigest: string | null;
  /**
   * From the coordinate of a binding to its authority digest at publishing. Empty unless both
   * digests above were given.
   */
  readonly effectiveAuthorities: ReadonlyMap<string, string>;
}

const { capacity } = PLUGIN_REF_POLICY.PackageLeaseRef;

function invalidLease(message: string): Error {
  return new PluginPackageLeaseError('invalid_package_lease_ref', message);
}

export class PluginPackageLeases {
  readonly #perInstallation: number;
  readonly #perApplication: number;
  readonly #recordedDigest: (root: string) => string | null;
  /**
   * By handle. The revision is kept in the lease and compared on lookup.
   */
  readonly #leases = new Map<string, PackageLease>();
  /**
   * Compared by identity, so two reservations of one holder count as two and each can be cancelled
   * alone.
   */
  readonly #reserved = new Set<Holder>();
  /**
   * By package, then by key. Kept apart from the leases: a process may outlive the lease through
   * which it got the root.
   */
  readonly #users = new Map<string, Map<string, PackageUser>>();

  /**
   * The limits default to the policy for this kind of reference, and no limit for the application
   * means infinity. Only the reading of the recorded digest can be replaced; the fresh hash is
   * always the real one.
   */
  constructor(
    perInstallation = capacity.parent,
    perApplication = capacity.application ?? Infinity,
    recordedDigest = recordedPluginPackageClosureDigestSync,
  ) {
    this.#perInstallation = perInstallation;
    this.#perApplication = perApplication;
    this.#recordedDigest = recordedDigest;
  }

  /** The path that a payload gets for a slot. */
  static rootWith(root: string, subpath?: string): string {
    if (subpath === undefined) return root;
    // Refuses before joining, since a join would resolve parent steps and quietly yield a path
    // outside the root.
    if (!isPluginRelativePath(subpath)) throw invalidLease('the subpath leads out of the package');
    return join(root, subpath);
  }

  /** Takes a place before the bundle is assembled. */
  reserve(ownerId: string, installationId: string, packageId: string, bindings: readonly PackageRootBinding[]) {
    // Reservations count like leases, or several installs under way could each see a free place
    // and exceed the limit together. With a limit of 2, one lease and one reservation refuse the
    // next.
    const holders = [...this.#leases.values(), ...this.#reserved];
    // Counted by installation alone, so the places are shared among all owners of the same
    // installation.
    const own = holders.filter((holder) => holder.installationId === installationId);
    if (own.length >= this.#perInstallation || holders.length >= this.#perApplication) {
      throw new PluginPackageLeaseError('package_lease_capacity', 'too many package leases are held');
    }
    const holder = { ownerId, installationId };
    this.#reserved.add(holder);
    return {
      cancel: (): void => void this.#reserved.delete(holder),
      publish: (root: string, _version: string, closureDigest?: string, catalogDigest?: string): PluginRef => {
        // Its window or plugin may have gone while the bundle was assembled.
        if (!this.#reserved.delete(holder)) throw invalidLease('that package lease is not held here');
        // The reviewed bindings are fixed as digests now, so that a later manifest can be held
        // against them. Without both digests the loop gets an empty list, and no sidecar can use
        // the lease.
        const effectiveAuthorities = new Map<string, string>();
        for (const binding of closureDigest && catalogDigest ? bindings : []) {
          const input = { packageId, catalogDigest: catalogDigest!, closureDigest: closureDigest!, binding };
          effectiveAuthorities.set(bindingCoordinate(binding), packageEffectiveAuthorityDigest(input));
        }
        // Two separately minted values: knowing the handle alone does not find the lease.
        const ref = { handle: mintPluginRefHandle(), revision: mintPluginRefHandle() };
        const digests = { closureDigest: closureDigest ?? null, catalogDigest: catalogDigest ?? null };
        this.#leases.set(ref.handle, { ...ref, ...holder, ...digests, packageId, root, effectiveAuthorities });
        return ref;
      },
    };
  }

  find(ref: unknown): PackageLease | undefined {
    const lease = isPluginOpaqueRef(ref) ? this.#leases.get(ref.handle) : undefined;
    // Anything that is not a reference gives undefined. If the handle is unknown the answer is
    // undefined whichever way the comparison falls, so the optional chaining only has to keep null
    // from throwing.
    return lease?.revision === (ref as PluginRef | null | undefined)?.revision ? lease : undefined;
  }

  /** For the host's own use. Hashes the whole bundle again, and blocks while it does. */
  resolve(ownerId: string, installationId: string, ref: unknown, user?: PackageUser): LeasedPackage {
    // Ownership comes first, so a stranger cannot set off the costly hashing or end the lease.
    const { handle, packageId, root, closureDigest } = this.#held(ownerId, installationId, ref);
    if (closureDigest !== null && !this.#hasClosure(root, closureDigest)) {
      // The lease ends before the error is thrown. Putting the old bytes back does not revive it;
      // a new one must be reserved.
      this.#leases.delete(handle);
      throw new PluginPackageLeaseError('package_closure_changed', 'the package bundle changed since it was leased');
    }
    // Registered only after the checks passed, and before the root is handed over, so a drain
    // knows of the process from the start.
    if (user) this.addUser(packageId, user);
    return { packageId, root };
  }

  /** The only way in which a root reaches a sidecar. */
  resolveForSidecar(
    ownerId: string,
    installationId: string,
    ref: unknown,
    binding: PackageRootBinding,
    user?: PackageUser,
  ): LeasedPackage {
    // Checks the authority before the contents, because that takes a few short hashes while
    // resolve reads the whole bundle.
    const { packageId, catalogDigest, closureDigest, effectiveAuthorities } = this.#held(ownerId, installationId, ref);
    let digest: string;
    try {
      const digests = { catalogDigest: catalogDigest ?? '', closureDigest: closureDigest ?? '' };
      digest = packageEffectiveAuthorityDigest({ packageId, ...digests, binding });
    } catch {
      throw invalidLease('the package has no reviewed effective authority');
    }
    // A binding that was not reviewed has no entry, and undefined never equals the digest. One
    // whose declaration changed has an entry with another digest. Both are refused, but the lease
    // stays for calls that still match.
    if (effectiveAuthorities.get(bindingCoordinate(binding)) !== digest) {
      throw invalidLease('the package authority changed since it was leased');
    }
    return this.resolve(ownerId, installationId, ref, user);
  }

  /**
   * Creates the package's map on first use.
   */
  addUser(packageId: string, user: PackageUser): void {
    this.#users.set(packageId, (this.#users.get(packageId) ?? new Map<string, PackageUser>()).set(user.key, user));
  }

  /** Ends every lease of the package at once, and then every process that uses it. */
  async drainPackage(packageId: string): Promise<void> {
    // Deleting during the loop is allowed for a Map. It happens before the first await, so no new
    // resolve can succeed on these leases while processes are ending.
    for (const lease of this.#leases.values()) if (lease.packageId === packageId) this.#leases.delete(lease.handle);
    // The list is copied and cleared before waiting. A user added in the meantime belongs to the
    // next drain, and one that failed here is not tried again.
    const users = [...(this.#users.get(packageId)?.values() ?? [])];
    this.#users.delete(packageId);
    // The async wrapper turns a drain that throws at once into a rejection. All are waited for, so
    // one stuck process does not keep the others from being ended.
    const outcomes = await Promise.allSettled(users.map(async (user) => await user.drain()));
    if (outcomes.every(({ status }) => status === 'fulfilled')) return;
    throw new PluginPackageLeaseError('package_drain_failed', 'a process using the package did not stop');
  }

  /**
   * Closing an unknown lease, one closed already or another holder's does nothing and says
   * nothing.
   */
  close(ownerId: string, installationId: string, ref: unknown): void {
    const lease = this.find(ref);
    if (lease?.ownerId === ownerId && lease.installationId === installationId) this.#leases.delete(lease.handle);
  }

  /**
   * Drops everything of one owner, across its installations. Registered users stay, so that a
   * later drain still ends them.
   */
  forget(ownerId: string): void {
    this.#forgetHolders((holder) => holder.ownerId === ownerId);
  }

  forgetPlugin(ownerId: string, installationId: string): void {
    this.#forgetHolders((holder) => holder.ownerId === ownerId && holder.installationId === installationId);
  }

  /**
   * Reservations go as well as leases: a publish that comes later finds its place gone and throws
   * instead of creating a lease for a holder that has left.
   */
  #forgetHolders(isGone: (holder: Holder) => boolean): void {
    for (const holder of this.#reserved) if (isGone(holder)) this.#reserved.delete(holder);
    for (const lease of this.#leases.values()) if (isGone(lease)) this.#leases.delete(lease.handle);
  }

  /** Another's lease is refused in the same words as one that does not exist. */
  #held(ownerId: string, installationId: string, ref: unknown): PackageLease {
    const lease = this.find(ref);
    if (lease?.ownerId === ownerId && lease.installationId === installationId) return lease;
    throw invalidLease('that package lease is not held here');
  }

  /**
   * The recorded digest is compared first and spares the full hash when it already differs. An
   * error while reading, such as a bundle that is gone, counts as a changed bundle.
   */
  #hasClosure(root: string, digest: string): boolean {
    try {
      return this.#recordedDigest(root) === digest && pluginPackageClosureDigestSync(root) === digest;
    } catch {
      return false;
    }
  }
}
