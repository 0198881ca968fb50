/*
 * Gives leased generations a protection that fits the platform and hides the choice from callers.
 * Where a snapshots object exists, either passed in or made for Linux and macOS, it does the work.
 * On win32 a lease gets a numbered pin instead, and its pin and release requests pass one at a
 * time through a promise queue to a single launcher process. Such a lease counts as held only once
 * the launcher has answered and while its pin is still in the map. On other platforms protect
 * returns without doing anything.
 */
import { PLUGIN_ACTIVATION_GRAPH_LIMITS } from '#contracts/plugin-api/activation/limits.ts';
import { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import type {
  ArtifactHashes,
  CacheLimits,
  GenerationLease,
  GenerationProtection,
  GenerationSnapshot,
} from '../contract.ts';
import { PluginGenerationSnapshots } from './generation-snapshots.ts';
import { PackageProofHolder } from './proof-holder.ts';

interface Pin {
  readonly id: number;
  /** The launcher has acknowledged it. */
  ready: boolean;
}

/**
 * Keeps the bytes of leased generations as they were proven: pinned by the native launcher on Windows, copied into
 * memory on Linux and macOS. Its first failure goes to `fallback` and ends it; leases stay usable without it.
 */
export class PluginGenerationProtection implements GenerationProtection {
  readonly #scope = new DefaultResourceScope('main:plugin-generation-protection');
  readonly #pins = new Map<GenerationLease, Pin>();
  readonly #platform: NodeJS.Platform;
  readonly #holder: PackageProofHolder;
  readonly #snapshots: GenerationProtection | undefined;
  #queue = Promise.resolve();
  #sequence = 0;

  constructor(
    launcher: () => string,
    fallback: (error: unknown) => void,
    snapshots?: GenerationProtection,
    platform: NodeJS.Platform = process.platform,
  ) {
    const report = (error: unknown): void => {
      try {
        // Once the scope is disposed, errors are dropped, so work that is cut short by closing
        // down raises no report.
        if (!this.#scope.disposed) fallback(error);
      } catch {
        // Leases work without protection, whatever became of the report.
      }
    };
    const keepsCopies = platform === 'linux' || platform === 'darwin';
    this.#platform = platform;
    this.#snapshots = snapshots ?? (keepsCopies ? new PluginGenerationSnapshots(report) : undefined);
    this.#holder = new PackageProofHolder(launcher, report);
    this.#scope.own(() => this.#snapshots?.dispose());
    this.#scope.own(() => {
      this.#pins.clear();
      return this.#holder.stop();
    });
  }

  async protect(
    lease: GenerationLease,
    artifacts: ArtifactHashes,
    limits: CacheLimits = {},
    byteLength = -1,
    assertCurrent: () => void = () => {},
  ): Promise<void> {
    if (this.#snapshots) return this.#snapshots.protect(lease, artifacts, limits, byteLength, assertCurrent);
    if (this.#platform !== 'win32' || !this.#isWorking() || this.#pins.has(lease)) return;
    // A lease beyond this number of pins gets no error; it stays unpinned, and holds answers false
    // for it.
    if (this.#pins.size >= PLUGIN_ACTIVATION_GRAPH_LIMITS.manifests) return;
    this.#sequence += 1;
    const pin: Pin = { id: this.#sequence, ready: false };
    // Compares the pin itself and not just the lease's presence: a lease can be retired and
    // protected again while this request waits, and the old request must not speak for the newer
    // pin.
    const isWanted = (): boolean => this.#pins.get(lease) === pin && this.#isWorking();
    // Entered before the first wait, so a second call for the same lease returns at once and sends
    // nothing.
    this.#pins.set(lease, pin);
    await this.#exchange(async () => {
      if (!isWanted()) return;
      this.#holder.start();
      const files = Array.from(artifacts, ([path, sha256]) => ({ path, sha256 }));
      const ok = await this.#holder.send({
        id: pin.id,
        operation: 'pin',
        directory: lease.directory,
        artifacts: files,
      });
      pin.ready = ok && isWanted();
      // The lease was retired while the launcher worked. At that moment retire saw a pin that
      // wasn't ready and sent nothing, so the release is due here. It is awaited directly, because
      // this code already runs inside the queue and would wait for itself if it went through
      // #exchange.
      if (ok && !pin.ready) await this.#release(pin);
    });
  }

  holds(lease: GenerationLease): boolean {
    if (this.#snapshots) return this.snapshot(lease) !== undefined;
    // The process is asked last, since isRunning ends the protection when it finds the process
    // gone.
    return this.#pins.get(lease)?.ready === true && this.#isWorking() && this.#holder.isRunning();
  }

  retire(lease: GenerationLease): void {
    this.#snapshots?.retire(lease);
    const pin = this.#pins.get(lease);
    this.#pins.delete(lease);
    if (pin?.ready === true && this.#isWorking()) void this.#exchange(() => this.#release(pin));
  }

  snapshot(lease: GenerationLease): GenerationSnapshot | undefined {
    return this.#scope.disposed ? undefined : this.#snapshots?.snapshot(lease);
  }

  dispose(): Promise<void> {
    return this.#scope.dispose('application-quit');
  }

  #isWorking(): boolean {
    return this.#holder.healthy && !this.#scope.disposed;
  }

  async #release(pin: Pin): Promise<void> {
    if (this.#isWorking()) await this.#holder.send({ id: pin.id, operation: 'release' });
  }

  /** Exchanges run in the order in which they were asked for, and never reject. */
  #exchange(work: () => Promise<void>): Promise<void> {
    const before = this.#queue;
    // The catch keeps the queue resolved; a rejected queue would skip the work chained behind it.
    this.#queue = this.#scope.run(() => before.then(work)).catch((error: unknown) => this.#holder.fail(error));
    return this.#queue;
  }
}
