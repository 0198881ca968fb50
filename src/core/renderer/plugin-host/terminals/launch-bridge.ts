/*
 * Starts terminals for one plugin and keeps each under the handle that the caller supplies, so
 * that later requests can reveal, stop or release it. State and metadata changes flow back through
 * `post` while the handle is held. Disposal releases every held terminal, and a launch still under
 * way then releases its own when it arrives.
 */
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { TerminalLaunchHandle } from '../../workbench/terminal/contract.ts';
import { PLUGIN_NOT_RUNNING, type WorkerLink } from '../workers/worker-link.ts';

type Ref = { readonly handle: string };
type Snapshot = ReturnType<TerminalLaunchHandle['snapshot']>;

export interface WorkerTerminalLaunchOptions<LaunchOptions> extends Pick<WorkerLink, 'post'> {
  readonly principal: PluginPrincipal;
  launch(
    principal: PluginPrincipal,
    command: string,
    args: readonly string[],
    options: LaunchOptions,
  ): TerminalLaunchHandle | Promise<TerminalLaunchHandle>;
}

/** One plugin's hold on the terminals that it launched. Their programs outlive it. */
export class WorkerTerminalLaunchBridge<LaunchOptions = unknown> {
  readonly #options: WorkerTerminalLaunchOptions<LaunchOptions>;
  readonly #entries = new Map<string, { readonly terminal: TerminalLaunchHandle; end(): void }>();
  #disposed = false;

  constructor(options: WorkerTerminalLaunchOptions<LaunchOptions>) {
    this.#options = options;
  }

  capacityHolds(): readonly string[] {
    return this.#entries.size > 0 ? ['handle'] : [];
  }

  /** The caller has authorised the launch, and minted the ref for it. */
  async start({ handle }: Ref, command: string, args: readonly string[], options: LaunchOptions): Promise<Snapshot> {
    if (this.#disposed) throw new Error(PLUGIN_NOT_RUNNING);
    const terminal = await this.#options.launch(this.#options.principal, command, args, options);
    // Disposal during the launch can't reach this terminal, because it isn't in the map yet. This
    // second check releases it, and the caller gets the same error as for a start after disposal.
    if (this.#disposed) {
      terminal.release();
      throw new Error(PLUGIN_NOT_RUNNING);
    }
    const tell = (type: string) => (value: object) => {
      // The map entry is the gate: nothing is posted for an event that fires before the entry is
      // set or after it is released.
      if (this.#entries.has(handle)) this.#options.post({ type, handle, value: { ...value } });
    };
    const subscriptions = [
      terminal.onDidChange(tell('terminal-launch-state')),
      terminal.onDidMetadata(tell('terminal-launch-metadata')),
    ];
    this.#entries.set(handle, { terminal, end: () => subscriptions.forEach((each) => each.dispose()) });
    return { ...terminal.snapshot() };
  }

  reveal({ handle }: Ref): boolean {
    return this.#entries.get(handle)?.terminal.reveal() ?? false;
  }

  async stop({ handle }: Ref): Promise<Snapshot | null> {
    const entry = this.#entries.get(handle);
    // Stopping keeps the entry, so the handle still counts in `capacityHolds` until it is
    // released. An unknown handle gives null.
    return entry ? { ...(await entry.terminal.stop()) } : null;
  }

  release({ handle }: Ref): void {
    const entry = this.#entries.get(handle);
    // Deleting first silences `tell`, so changes raised during the release aren't posted. An
    // unknown handle has no effect.
    this.#entries.delete(handle);
    entry?.end();
    entry?.terminal.release();
  }

  dispose(): void {
    // The flag goes up before the walk, so that a pending `start` finds it. A Map allows entries
    // to be deleted while its keys are walked.
    this.#disposed = true;
    for (const handle of this.#entries.keys()) this.release({ handle });
  }
}
