import type { FileAccess } from '../access/file-access.ts';
import type { FileAccessMode } from '../access/access-contract.ts';
import type { Authorize, ReadControl } from '../reads/read-control.ts';

/** Who asks for a file effect: a window for itself, or a plugin through it. */
export interface PathFileActor {
  readonly pluginId?: string | undefined;
  /** Aborted when the asking window is gone. */
  readonly signal: AbortSignal;
  /** Throws once the window, or the plugin's right to act in it, is gone. */
  assertCurrent(): void;
}

export function assertPathFileCurrent(actor: PathFileActor): void {
  actor.signal.throwIfAborted();
  actor.assertCurrent();
}

/** The path policy as one actor meets it: currency first, then the path. */
export function authorizeFor(access: FileAccess, actor: PathFileActor, mode: FileAccessMode): Authorize {
  return (path) => {
    assertPathFileCurrent(actor);
    return access.assert(path, mode, actor.pluginId);
  };
}

/** As {@link authorizeFor}, for creating, renaming and removing the entry itself. */
export function authorizeEntryFor(access: FileAccess, actor: PathFileActor): Authorize {
  return (path) => {
    assertPathFileCurrent(actor);
    return access.assertEntry(path, 'write', actor.pluginId);
  };
}

export function controlOf(actor: PathFileActor): ReadControl {
  return { signal: actor.signal, assertCurrent: () => assertPathFileCurrent(actor) };
}

/** Tells once of a plugin's effect, as soon as its path is allowed and so before it reaches the disk. */
export function beforePluginFileWrite(
  actor: PathFileActor,
  onDispatchedEffect: ((pluginId: string) => void) | undefined,
  authorize: Authorize,
): Authorize {
  let isTold = false;
  return (path) => {
    const allowed = authorize(path);
    if (actor.pluginId !== undefined && !isTold) {
      isTold = true;
      onDispatchedEffect?.(actor.pluginId);
      assertPathFileCurrent(actor);
    }
    return allowed;
  };
}
