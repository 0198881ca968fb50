import { watch } from 'node:fs';
import { createResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { WORKING_FOLDERS } from '../../../../platform/paths/observations.ts';

/** The builtin packages and the installed ones. */
const MAX_WATCHED_ROOTS = 2;

/** Tells cheaply whether anything below a root of packages was reported changed. It only ever saves a proof. */
export class PluginDeclarationInvalidations {
  readonly #scope = createResourceScope('main:plugin-declaration-invalidations');
  readonly #roots = new Map<string, { token: object; healthy: boolean }>();

  /** The answer stays true while no change is reported and the watch is healthy. */
  capture(root: string): () => boolean {
    if (this.#scope.disposed) return () => false;
    if (!this.#roots.has(root) && this.#roots.size < MAX_WATCHED_ROOTS) this.#watch(root);
    const state = this.#roots.get(root);
    const token = state?.token;
    return () => !this.#scope.disposed && state?.healthy === true && state.token === token;
  }

  dispose(): Promise<void> {
    return this.#scope.dispose('application-quit');
  }

  #watch(root: string): void {
    const state = { token: {}, healthy: true };
    const fail = (): void => void (state.healthy = false);
    this.#roots.set(root, state);
    try {
      const options = { recursive: true, persistent: false, ignore: WORKING_FOLDERS };
      const watcher = watch(root, options, () => (state.token = {}));
      this.#scope.own(() => watcher.close());
      watcher.on('error', fail).on('close', fail);
    } catch {
      fail();
    }
  }
}
