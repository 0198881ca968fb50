import type { HealthPorts } from './contract.ts';
import type { HealthWindow } from './rules/health.ts';

type Lease = { release(): void };

/** This process's hold on the packages to which open health windows could return. */
export class RetainedLeases {
  readonly #ports: HealthPorts;
  readonly #held = new Map<string, readonly Lease[]>();
  /** By path. */
  readonly #ahead = new Map<string, Lease>();

  constructor(ports: HealthPorts) {
    this.#ports = ports;
  }

  /**
   * Reads the packages before a window opens: a change of the journal can't wait, and would hold the host. Answers what
   * lets go of those that no window has taken.
   */
  async holdAhead(paths: readonly string[]): Promise<() => void> {
    for (const path of paths) {
      // What is wrong with it is found, and told, when the window opens.
      const lease = await this.#ports.holdRetainedAhead?.(path).catch(() => null);
      if (lease) this.#ahead.set(path, lease);
    }
    return () => paths.forEach((path) => this.#takeAhead(path)?.release());
  }

  /** Answers the code with which the window fails when its rollback set can't be held. Each is tried once. */
  holdRollbackSet({ opId, retained }: HealthWindow): string | null {
    if (this.#held.has(opId)) return null;
    const leases: Lease[] = [];
    this.#held.set(opId, leases);
    try {
      for (const { path } of retained) {
        const lease = this.#takeAhead(path) ?? this.#ports.holdRetained?.(path);
        if (lease) leases.push(lease);
      }
      return null;
    } catch (error) {
      for (const lease of leases.splice(0).toReversed()) lease.release();
      const isRevoked = error instanceof Error && error.name === 'PluginPackageCodeRevokedError';
      const what = isRevoked ? 'rollback code revoked' : 'rollback generation cache refused';
      this.#ports.report?.(`plugin update ${opId}: ${what}`);
      return isRevoked ? 'rollback_code_revoked' : 'package_cache_untrusted';
    }
  }

  #takeAhead(path: string): Lease | undefined {
    const lease = this.#ahead.get(path);
    this.#ahead.delete(path);
    return lease;
  }

  /** Lets go of what windows held that have closed, in whichever process. */
  keepOnly(open: { has(opId: string): boolean }): void {
    for (const [opId, leases] of this.#held) {
      if (open.has(opId)) continue;
      this.#held.delete(opId);
      for (const lease of leases) lease.release();
    }
  }
}
