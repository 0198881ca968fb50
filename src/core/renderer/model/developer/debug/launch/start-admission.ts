import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import type { DebugHost, DebugUiPorts } from '../contract.ts';

export function sameDebugPath(left: string, right: string, platform: string): boolean {
  return pathComparison(platform).isSame(left, right);
}

export interface DebugStartClaim {
  readonly id: number;
  readonly workspaceRevision: number;
}

export interface DebugStartAdmissionPorts extends Pick<DebugUiPorts, 'workspaceFolders' | 'workspaceRevision'> {
  readonly host: Pick<DebugHost, 'platform' | 'debugStartAdmission' | 'debugCancelStart' | 'debugStop'>;
}

/** Answers the id of the first session that was presented, if any was. It never rejects. */
export type PendingStart = Promise<string | undefined>;

/** The one start of a window that is under way, and its admission at the host. */
export class DebugStartAdmission {
  readonly #ports: DebugStartAdmissionPorts;
  #pending: PendingStart | undefined;
  #latestClaim = 0;
  #admissionId: string | undefined;
  #isDisposed = false;

  constructor(ports: DebugStartAdmissionPorts) {
    this.#ports = ports;
  }

  get pending(): PendingStart | undefined {
    return this.#pending;
  }

  /** Makes older claims stale. */
  claim(): DebugStartClaim {
    this.cancel();
    return { id: this.#latestClaim, workspaceRevision: this.#ports.workspaceRevision() };
  }

  bind(promise: PendingStart): void {
    this.#pending = promise;
  }

  /** Answers whether it was still the pending start. */
  settle(promise: PendingStart): boolean {
    if (this.#pending !== promise) return false;
    this.#pending = undefined;
    this.#admissionId = undefined;
    return true;
  }

  /** Undefined when the claim went stale. Each member of a compound needs one. */
  async admit(claim: DebugStartClaim, root: string): Promise<string | undefined> {
    if (!this.isCurrent(claim, root)) return undefined;
    const admissionId = await this.#ports.host.debugStartAdmission();
    if (this.isCurrent(claim, root)) return (this.#admissionId = admissionId);
    this.#withdraw(admissionId);
    return undefined;
  }

  /** Leave the root out while it is not chosen yet. */
  isCurrent(claim: DebugStartClaim, root?: string): boolean {
    return claim.id === this.#latestClaim && this.isOpen(root, claim.workspaceRevision);
  }

  /** Whether the window's folders are still those of a revision. */
  isOpen(root: string | undefined, revision: number): boolean {
    const { host, workspaceFolders, workspaceRevision } = this.#ports;
    if (this.#isDisposed || workspaceRevision() !== revision) return false;
    return root === undefined || workspaceFolders().some((folder) => sameDebugPath(folder, root, host.platform));
  }

  accepts(admissionId: string | undefined): boolean {
    return admissionId !== undefined && admissionId === this.#admissionId;
  }

  /** Ends a session that nobody waits for any more. */
  async stopLate(sessionId: string): Promise<void> {
    await this.#ports.host.debugStop(sessionId).catch((error: unknown) => console.warn('[debug] not stopped:', error));
  }

  /** The next start need not wait for this one to notice. */
  cancel(): void {
    this.#latestClaim += 1;
    this.#pending = undefined;
    if (this.#admissionId !== undefined) this.#withdraw(this.#admissionId);
    this.#admissionId = undefined;
  }

  dispose(): void {
    this.#isDisposed = true;
    this.cancel();
  }

  #withdraw(admissionId: string): void {
    this.#ports.host.debugCancelStart(admissionId).catch((error: unknown) => {
      console.warn('[debug] a start could not be cancelled:', error);
    });
  }
}
