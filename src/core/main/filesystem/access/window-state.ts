import type { WorkspaceContext } from './workspace-frame.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import type { PluginAccess, PluginGrants } from './access-contract.ts';

/** What one window's project gives access to. */
export interface WindowAccess {
  workspaceRoots: readonly string[];
  readonly perPlugin: Map<string, PluginAccess>;
  readonly pluginGrants: Map<string, PluginGrants>;
  policyEpoch: number;
  generation: object | null;
  /** The plugins' declarations are being applied right now. */
  preparing: boolean;
}

const NEVER_APPLIED = -1;

/**
 * Keeps the access of each window apart. It goes with the window's page, and begins anew with each project: a window
 * never acts on what an earlier project was given.
 */
export class FileAccessWorkspaceState {
  readonly #windows = new WeakMap<object, WindowAccess>();
  /** For work outside any window, such as the start-up. */
  readonly #fallback = emptyAccess(null, []);
  #context: WorkspaceContext | null = null;
  #epoch = 0;

  bind(context: WorkspaceContext): void {
    this.#context = context;
  }

  /** Throws when the window has left the project that asks. */
  current(): WindowAccess {
    this.#context?.assertCurrent();
    const frame = this.#context?.current() ?? null;
    if (frame === null) return this.#fallback;
    const known = this.#windows.get(frame.lifetime);
    if (known?.generation === frame.generation) return known;
    const fresh = emptyAccess(frame.generation, frame.folder === null ? [] : [realPathOrParent(frame.folder)]);
    this.#windows.set(frame.lifetime, fresh);
    return fresh;
  }

  /** Makes every window apply the plugins' declarations again. */
  invalidatePolicy(): void {
    this.#context?.assertCurrent();
    this.#epoch += 1;
    this.#fallback.perPlugin.clear();
    this.#fallback.pluginGrants.clear();
  }

  needsPolicy(access: WindowAccess): boolean {
    return access !== this.#fallback && !access.preparing && access.policyEpoch !== this.#epoch;
  }

  /** Declarations that are applied outside any window hold for none of them. */
  applied(): void {
    const access = this.current();
    if (access === this.#fallback) this.#epoch += 1;
    access.policyEpoch = this.#epoch;
  }
}

function emptyAccess(generation: object | null, workspaceRoots: readonly string[]): WindowAccess {
  return {
    workspaceRoots,
    perPlugin: new Map(),
    pluginGrants: new Map(),
    policyEpoch: NEVER_APPLIED,
    generation,
    preparing: false,
  };
}
