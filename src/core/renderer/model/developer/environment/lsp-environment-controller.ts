/*
 * Watches the environment snapshots for a change of the Python binding and restarts both Python
 * servers when it changes within the same workspace. Each change replaces a binding object whose
 * identity serves as a token: queued work goes on only while its own object is still the current
 * one. Restarts run one after another in a promise chain, so quick changes leave just the last of
 * the waiting ones to run.
 */
import { bindingRefOf, type DeveloperEnvironmentSnapshot } from '#contracts/shared/developer/environment.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { PYTHON_ANALYSIS_SERVER_ID, PYTHON_QUALITY_SERVER_ID } from '#core/shared/lsp/default-servers.ts';
import type { ProjectEnvironmentController } from './environment-controller.ts';

export interface LspEnvironmentPorts {
  readonly workspaceRoot: () => string | null;
  readonly restartServer: (serverId: string, workspaceRoot: string) => Promise<unknown>;
  /** Drops what the old servers said of the folder's files. */
  readonly clearWorkspace: (workspaceRoot: string, generation: number) => void;
}

type Environment = Pick<ProjectEnvironmentController, 'snapshot' | 'onDidChange'>;

/** Restarts a folder's Python servers when another interpreter is selected for it. */
export class LspEnvironmentController {
  readonly #environment: Environment;
  readonly #ports: LspEnvironmentPorts;
  #subscription: Subscription | undefined;
  /** Stays the same object while the binding does: a refresh that changes nothing must not call a restart off. */
  #binding: { readonly workspaceId: string; readonly bindingId: string | undefined } | undefined;
  #restarts = Promise.resolve();
  #disposed = false;

  constructor(environment: Environment, ports: LspEnvironmentPorts) {
    this.#environment = environment;
    this.#ports = ports;
  }

  start(): void {
    // Starts once; a second call, or one after dispose, does nothing.
    if (this.#subscription || this.#disposed) return;
    const snapshot = this.#environment.snapshot();
    // The present binding becomes the baseline. With nothing recorded before, it cannot cause a
    // restart.
    if (snapshot) this.#record(snapshot);
    this.#subscription = this.#environment.onDidChange((next) => this.#record(next));
  }

  dispose(): void {
    this.#disposed = true;
    this.#subscription?.dispose();
    // Queued restarts compare their binding with this field, so clearing it calls them off.
    this.#binding = undefined;
  }

  #record(snapshot: DeveloperEnvironmentSnapshot): void {
    const { workspaceRoot, restartServer, clearWorkspace } = this.#ports;
    const binding = { workspaceId: snapshot.workspaceId, bindingId: bindingRefOf(snapshot, 'python')?.bindingId };
    const isSameFolder = this.#binding?.workspaceId === binding.workspaceId;
    if (isSameFolder && this.#binding?.bindingId === binding.bindingId) return;
    // Recorded even if no restart follows, so that the first snapshot of another folder becomes
    // its baseline.
    this.#binding = binding;
    const root = workspaceRoot();
    if (!isSameFolder || root === null) return;

    const restart = async (): Promise<void> => {
      if (this.#binding !== binding) return;
      const servers = [PYTHON_ANALYSIS_SERVER_ID, PYTHON_QUALITY_SERVER_ID];
      // The async wrapper turns a synchronous throw into a rejection as well, so one server's
      // failure does not keep the other from restarting.
      await Promise.allSettled(servers.map(async (serverId) => await restartServer(serverId, root)));
      // Checked again after the wait: if the binding has moved on, the clearing is left to the
      // later restart.
      if (this.#binding === binding) clearWorkspace(root, snapshot.generation);
    };
    // The catch keeps the chain resolved; a rejected one would skip every later restart.
    this.#restarts = this.#restarts
      .then(restart)
      .catch((error: unknown) => console.warn('[dev-env] Python servers were not refreshed:', error));
  }
}
