import type {
  DeveloperEnvironmentSnapshot as Snapshot,
  EnvironmentSelectionPatch,
} from '#contracts/shared/developer/environment.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';

export interface EnvironmentPorts {
  readonly snapshot: (workspaceRoot: string) => Promise<Snapshot>;
  readonly refresh: (workspaceRoot: string) => Promise<Snapshot>;
  readonly select: (workspaceRoot: string, patch: EnvironmentSelectionPatch) => Promise<Snapshot>;
  /** Tells of the window's project folder only. Answers the end of the subscription. */
  readonly onChanged: (listener: (snapshot: Snapshot) => void) => () => void;
}

/** The window's view of the toolchains. The host is asked nothing until somebody asks here. */
export class ProjectEnvironmentController {
  readonly #ports: EnvironmentPorts;
  readonly #listeners = new Set<(snapshot: Snapshot) => void>();
  #unsubscribe: (() => void) | undefined;
  #root: string | null = null;
  #snapshot: Snapshot | null = null;

  constructor(ports: EnvironmentPorts) {
    this.#ports = ports;
  }

  /** The last one known for the window's project folder. */
  snapshot(): Snapshot | null {
    return this.#snapshot;
  }

  onDidChange(listener: (snapshot: Snapshot) => void): Subscription {
    this.#listeners.add(listener);
    return { dispose: () => void this.#listeners.delete(listener) };
  }

  /** The window's project folder is this one from now on. */
  follow(root: string | null): void {
    if (root === this.#root) return;
    this.#root = root;
    this.#snapshot = null;
    this.#unsubscribe ??= this.#ports.onChanged((snapshot) => this.#adopt(snapshot));
  }

  snapshotFor(workspaceRoot: string): Promise<Snapshot> {
    return this.#take(workspaceRoot, this.#ports.snapshot(workspaceRoot));
  }

  refreshFor(workspaceRoot: string): Promise<Snapshot> {
    return this.#take(workspaceRoot, this.#ports.refresh(workspaceRoot));
  }

  selectFor(workspaceRoot: string, patch: EnvironmentSelectionPatch): Promise<Snapshot> {
    return this.#take(workspaceRoot, this.#ports.select(workspaceRoot, patch));
  }

  dispose(): void {
    this.#unsubscribe?.();
    this.#listeners.clear();
    this.#root = null;
  }

  async #take(root: string, answer: Promise<Snapshot>): Promise<Snapshot> {
    const snapshot = await answer;
    if (root === this.#root) this.#adopt(snapshot);
    return snapshot;
  }

  /** Most snapshots come twice, as an event and as an answer. */
  #adopt(snapshot: Snapshot): void {
    const known = this.#snapshot;
    if (known?.workspaceId === snapshot.workspaceId && known.generation >= snapshot.generation) return;
    this.#snapshot = snapshot;
    for (const listener of this.#listeners) listener(snapshot);
  }
}
