/** How a command, a view or a file reaches a plugin that may not run yet. */
import { pluginFileTypeCandidates } from '#contracts/plugin-api/packages/paths.ts';
import type { PluginLifecycleCoordinator } from '../lifecycle/coordinator.ts';
import type { DeferredActivation } from './deferred-activation.ts';

export interface PluginCommandPorts {
  readonly commands: { hasCommand(id: string): boolean; executeCommand(id: string): void };
  readonly deferred: Pick<DeferredActivation, 'runDeclaredCommand'>;
  /** A pass is under way, which may bring the command's owner. */
  busy(): boolean;
  enqueue(task: () => Promise<void>): Promise<void>;
}

/**
 * The registry begins the action's one gesture when it runs the command. One begun before the plugin has started
 * would be a second, and could be spent by its activation.
 */
export function executePluginCommand(id: string, ports: PluginCommandPorts): void {
  const { commands, deferred } = ports;
  const run = (): void => commands.executeCommand(id);
  const deliver = (): boolean => {
    if (!commands.hasCommand(id)) return deferred.runDeclaredCommand(id, run);
    run();
    return true;
  };
  if (deliver()) return;
  if (ports.busy()) void ports.enqueue(async () => undefined).then(() => deliver() || run());
  else run();
}

export interface PluginViewStartup {
  /** True when the catalogue is still loading and holds the request. */
  demandView(pluginId: string, viewId: string, interactive: boolean): boolean;
  ownerReady(pluginId: string): Promise<void>;
  /** Settles when the window has a plan. */
  prepared(): Promise<void>;
}

/** `current` fails once the plugin host of this request has stopped. */
export async function observeViewActivation(
  startup: PluginViewStartup,
  deferred: DeferredActivation,
  lifecycle: PluginLifecycleCoordinator,
  pluginId: string,
  viewId: string,
  interactive: boolean,
): Promise<{ readonly current: () => boolean; readonly failed: boolean }> {
  const generation = lifecycle.currentGeneration;
  const current = (): boolean => lifecycle.isLive(generation);
  try {
    if (startup.demandView(pluginId, viewId, interactive)) {
      await startup.prepared();
      await deferred.viewOutcome(pluginId);
    } else {
      await (deferred.activateForView(pluginId, viewId, interactive) ?? startup.ownerReady(pluginId));
    }
    return { current, failed: false };
  } catch {
    // Its reason is the plugin's failure text, which the view shows.
    return { current, failed: true };
  }
}

/** False when no waiting plugin handles the file. Otherwise exactly one of the two is called, unless a hold ends later. */
export function openFileWhenHandlerArrives(
  deferred: DeferredActivation,
  now: () => number,
  path: string,
  open: () => void,
  undelivered: () => void,
): boolean {
  const owner = deferred.ownerOfFile(path);
  if (owner === null) return false;
  let delivered = false;
  const dispatch = (): void => {
    delivered = true;
    open();
  };
  const finish = (): void => {
    if (!delivered) undelivered();
  };
  deferred
    .activateWith(owner, { kind: 'onFileType', target: path, at: now(), policy: 'lossless', dispatch })
    .then(finish, finish);
  return true;
}

/** Starts whoever waits for the file's languages or its type. */
export function demandFileOpen(
  deferred: DeferredActivation,
  path: string,
  languageIds: readonly string[],
): Promise<void> {
  return deferred.activateForEvent([
    ...languageIds.flatMap((id) => deferred.ownersOf('onLanguage', id)),
    ...pluginFileTypeCandidates(path).flatMap((type) => deferred.ownersOf('onFileType', type)),
    deferred.ownerOfFile(path),
  ]);
}
