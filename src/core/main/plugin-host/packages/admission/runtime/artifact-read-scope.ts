import { PLUGIN_ACTIVATION_GRAPH_LIMITS } from '#contracts/plugin-api/activation/limits.ts';
import type { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { createResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { PluginPackageCacheError } from '../cache/contract.ts';

/** More would flood disk and memory when many plugins start together. */
const CONCURRENT_READS = 2;

/** The queue of non-blocking reads of package files. */
export class PluginArtifactReadScope {
  #scope: DefaultResourceScope | undefined;
  readonly #waiting: (() => void)[] = [];
  #running = 0;
  #accepted = 0;

  async run<Value>(work: (signal: AbortSignal) => Promise<Value>): Promise<Value> {
    if (this.#accepted >= PLUGIN_ACTIVATION_GRAPH_LIMITS.manifests) {
      throw new PluginPackageCacheError('artifact read capacity exceeded');
    }
    this.#accepted += 1;
    try {
      return await this.#owner.run(async (signal) => {
        // A read that ends hands its place on, so after an abort the whole queue empties through the check below.
        if (this.#running < CONCURRENT_READS) this.#running += 1;
        else await new Promise<void>((start) => this.#waiting.push(start));
        try {
          signal.throwIfAborted();
          const value = await work(signal);
          signal.throwIfAborted();
          return value;
        } finally {
          const next = this.#waiting.shift();
          if (next) next();
          else this.#running -= 1;
        }
      });
    } finally {
      this.#accepted -= 1;
    }
  }

  dispose(): Promise<void> {
    return this.#owner.dispose('application-quit');
  }

  get #owner(): DefaultResourceScope {
    return (this.#scope ??= createResourceScope('main:plugin-package-artifact-reads'));
  }
}
