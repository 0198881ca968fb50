/*
 * Keeps a lease file under the home directory that lets one installation hold the right to deploy.
 * Two layers decide who has it: the file excludes other lock objects, and the held record tells
 * installations apart within this one. Acquiring again by the holder succeeds without touching the
 * file, and the lease stays until that holder releases it or the lock is disposed.
 */
import { createHash } from 'node:crypto';
import path from 'node:path';
import type { HostServiceCallOutcome } from '#contracts/plugin-api/services/host-service-status.ts';
import { type HeldLease, leasePath, tryTakeLease } from '#core/main/filesystem/durable/lease-file.ts';
import { rejected, settled } from '../native-services/outcomes.ts';
import type { DeploymentBinding } from './descriptor.ts';

/**
 * One installation at a time may change how the service is deployed, among all running instances of a profile. The
 * system drops the lease with its process.
 */
export class PluginHostDeploymentLock {
  readonly #lease: string;
  #held: { readonly installationId: string; readonly lease: HeldLease } | undefined;

  constructor(homeDir: string) {
    this.#lease = leasePath(path.join(homeDir, 'quorvane-deployment'));
  }

  async acquire(
    installationId: string,
    _deployment: DeploymentBinding,
    assertCurrent: () => void,
  ): Promise<HostServiceCallOutcome> {
    assertCurrent();
    if (!this.#held) {
      const lease = tryTakeLease(this.#lease);
      if (!lease) return rejected('deployment_lease_held', true);
      this.#held = { installationId, lease };
    }
    return this.#held.installationId === installationId
      ? settled(revisionOf(installationId), { held: true })
      : rejected('deployment_lease_held', true);
  }

  async release(installationId: string): Promise<HostServiceCallOutcome> {
    // An installation that does not hold the lease gets the same answer, but the holder keeps it.
    if (this.#held?.installationId === installationId) this.dispose();
    return settled(revisionOf(installationId), { held: false });
  }

  dispose(): void {
    this.#held?.lease.release();
    this.#held = undefined;
  }
}

/**
 * Depends on the installation alone, so acquire and release by one installation report the same
 * revision.
 */
function revisionOf(installationId: string): string {
  return createHash('sha256').update(`vorn.quorvane.deployment\0${installationId}`).digest('base64url');
}
