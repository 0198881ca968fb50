/** The host's stores and policies that follow a window's project. */
export interface ActivationPorts {
  readonly access: {
    mayOpenFolder(folder: string): boolean;
    setWorkspaceRoots(roots: readonly string[]): void;
  };
  readonly store: {
    readonly activeWorkspace: string | null;
    setActiveWorkspace(folder: string | null): void;
  };
  readonly secrets: { setActiveWorkspace(folder: string | null): void };
  /** Carries state of a moved folder over and remembers the folder for the next start. */
  readonly workspaces: { activate(folder: string | null, assertCurrent: () => void): Promise<void> };
  readonly roots: { list(): readonly string[]; sync(roots: readonly string[]): void; forgetProducts?(): void };
  readonly isSameFolder: (left: string, right: string) => boolean;
  /** Throws when a later activation of this window has overtaken this one. */
  readonly assertProjectCurrent: () => void;
  /** Brackets a change of project. */
  readonly beginProjectTransition?: () => { release(): void };
  /** Ends the window's sessions that are bound to its project. A change that fails does not bring them back. */
  readonly revokeProjectSessions?: () => void;
  readonly applyPluginReadPaths: () => void;
  /** Only after a change. */
  readonly onProjectActivated?: () => void;
  readonly endObservationTurn: () => void;
  readonly rewatchProjectSettings: () => void;
  /** The window shows its project, also when it began with it. */
  readonly onActivated: () => void;
  readonly refuse: (folder: string) => Error;
  /** Rejects, with a text for the person, where no folder stands. */
  readonly assertFolder: (folder: string) => Promise<void>;
}

/**
 * Moves a window to a folder, or to no project, as one step: settings, secrets, file access and roots
 * change together or not at all. Answers whether the window's project changed.
 */
export async function activateWindowWorkspace(ports: ActivationPorts, target: string | null): Promise<boolean> {
  if (target !== null && !ports.access.mayOpenFolder(target)) throw ports.refuse(target);
  const previous = ports.store.activeWorkspace;
  const unchanged =
    previous === target || (previous !== null && target !== null && ports.isSameFolder(previous, target));
  if (unchanged) {
    ports.secrets.setActiveWorkspace(previous);
    await ports.workspaces.activate(previous, ports.assertProjectCurrent);
    ports.assertProjectCurrent();
    ports.rewatchProjectSettings();
    ports.onActivated();
    return false;
  }
  if (target !== null) {
    await ports.assertFolder(target);
    ports.assertProjectCurrent();
  }
  const previousRoots = ports.roots.list();
  const roots = target === null ? [] : [target];
  const transition = ports.beginProjectTransition?.();
  try {
    moveStores(ports, target);
    ports.revokeProjectSessions?.();
    await ports.workspaces.activate(target, ports.assertProjectCurrent);
    ports.assertProjectCurrent();
    moveRoots(ports, roots);
    ports.roots.forgetProducts?.();
    ports.applyPluginReadPaths();
  } catch (error) {
    ports.assertProjectCurrent();
    moveStores(ports, previous);
    moveRoots(ports, previousRoots);
    throw error;
  } finally {
    transition?.release();
  }
  ports.onProjectActivated?.();
  ports.rewatchProjectSettings();
  ports.onActivated();
  return true;
}

/** Gives a window further roots beside its primary folder, each of which must be allowed. */
export function applyWindowRoots(ports: ActivationPorts, roots: readonly string[]): void {
  const refused = roots.find((root) => !ports.access.mayOpenFolder(root));
  if (refused !== undefined) throw ports.refuse(refused);
  moveRoots(ports, roots);
}

function moveStores(ports: ActivationPorts, folder: string | null): void {
  ports.store.setActiveWorkspace(folder);
  ports.endObservationTurn();
  ports.secrets.setActiveWorkspace(folder);
}

function moveRoots(ports: ActivationPorts, roots: readonly string[]): void {
  ports.access.setWorkspaceRoots(roots);
  ports.roots.sync(roots);
}
