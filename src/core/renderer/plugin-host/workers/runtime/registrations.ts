/*
 * Keeps two stages of a command apart: reported by the worker, and installed in the workbench with
 * a handler that calls back into the worker. Reports are checked against the options as they come
 * in; `activationIssue` then looks at the whole, and `installCommands` puts what is not yet
 * installed into the workbench. `release` empties the collections and leaves the disposal to its
 * caller.
 */
import type { PluginWorkerRuntimeOptions } from './contract.ts';
import { pluginWorkerActivationIssue } from './declarations.ts';

/** What a worker has registered of its manifest's declarations, and its commands in the workbench. */
export class PluginWorkerRegistrations {
  readonly contributions = new Set<string>();
  readonly #options: PluginWorkerRuntimeOptions;
  readonly #invoke: (command: string) => Promise<unknown>;
  readonly #reportedCommands = new Set<string>();
  readonly #registered = new Map<string, { dispose(): void }>();

  constructor(options: PluginWorkerRuntimeOptions, invoke: (command: string) => Promise<unknown>) {
    this.#options = options;
    this.#invoke = invoke;
  }

  isInstalled(command: string): boolean {
    return this.#registered.has(command);
  }

  /** Throws for a breach of the protocol. `isRunning`: the worker is starting or active. */
  addCommand(command: string, isRunning: boolean): void {
    if (!isRunning || !this.#options.declaredCommands.includes(command) || this.#reportedCommands.has(command)) {
      throw new Error(`Plugin registered an undeclared or duplicate command: ${command}`);
    }
    this.#reportedCommands.add(command);
  }

  addContribution(id: string, isRunning: boolean): void {
    if (!isRunning || !this.#options.declaredAgentContributions?.includes(id) || this.contributions.has(id)) {
      throw new Error(`Plugin registered an undeclared or duplicate AI contribution: ${id}`);
    }
    this.contributions.add(id);
  }

  activationIssue(): Error | null {
    const { declaredCommands, requiredAgentContributions: required = [] } = this.#options;
    // The count is enough for the commands, since `addCommand` lets in declared names only, and
    // each once.
    return pluginWorkerActivationIssue(declaredCommands, this.#reportedCommands.size, required, this.contributions);
  }

  installCommands(): void {
    for (const command of this.#reportedCommands) if (!this.isInstalled(command)) this.#installWorkerCommand(command);
  }

  /** Forgets everything, and answers the steps that take the commands out of the workbench. */
  release(): (() => void)[] {
    // The array holds its own closures, so clearing the map below doesn't lose the disposals.
    const steps = [...this.#registered.values()].map((registration) => () => registration.dispose());
    for (const collection of [this.#registered, this.#reportedCommands, this.contributions]) collection.clear();
    return steps;
  }

  #installWorkerCommand(command: string): void {
    const options = this.#options;
    const label = `[plugin ${options.plugin.id}] command ${command}`;
    const failed = (error: unknown): void => {
      console.error(`${label} failed:`, error);
      options.onCommandFailed?.(command, error);
    };
    // `failed` stands beside the success callback, not after it, so that a throw from
    // `onWorkSucceeded` isn't reported as a failed command. The last `catch` takes throws from
    // either callback, and the workbench gets a promise that resolves also after a failure.
    const handler = (): Promise<void> =>
      this.#invoke(command)
        .then(() => options.onWorkSucceeded?.('action', 'user'), failed)
        .catch((error: unknown) => console.error(`${label} was not reported:`, error));
    // Recorded only after `registerCommand` returns, so a throw leaves the command uninstalled.
    this.#registered.set(command, options.registerCommand(command, handler));
  }
}
