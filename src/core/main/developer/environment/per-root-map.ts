/*
 * Wraps a Map whose keys are canonical workspace paths, so that different spellings of one folder
 * reach the same value, and hands the values dropped by clear and retain back to the caller, who
 * may still have to dispose of them.
 */
import { canonicalWorkspacePath, type PlatformId } from '#core/shared/platform/workspace-path.ts';
import { canonicalWorkspaceRoots } from '#core/shared/platform/workspace-roots.ts';

/** A value for each workspace folder, however the folder is written. */
export class PerRootMap<Value> {
  readonly #platform: PlatformId;
  readonly #values = new Map<string, Value>();

  constructor(platform: PlatformId = process.platform) {
    this.#platform = platform;
  }

  get size(): number {
    return this.#values.size;
  }

  get(folder: string): Value | undefined {
    return this.#values.get(this.#key(folder));
  }

  set(folder: string, value: Value): void {
    this.#values.set(this.#key(folder), value);
  }

  delete(folder: string): boolean {
    return this.#values.delete(this.#key(folder));
  }

  values(): Value[] {
    return [...this.#values.values()];
  }

  /** Answers the values that it held. */
  clear(): Value[] {
    return this.retain([]);
  }

  /** Removes the values of all other folders, and answers them. */
  retain(folders: readonly string[]): Value[] {
    // These ids are compared with the stored keys, so both must have the same canonical form.
    const live = new Set(canonicalWorkspaceRoots(folders, this.#platform).map(({ id }) => id));
    const removed = [...this.#values].filter(([key]) => !live.has(key));
    for (const [key] of removed) this.#values.delete(key);
    return removed.map(([, value]) => value);
  }

  /**
   * A folder that can't be made canonical is its own key, so it is still found under exactly the
   * same text.
   */
  #key(folder: string): string {
    try {
      return canonicalWorkspacePath(folder, this.#platform);
    } catch {
      return folder;
    }
  }
}
