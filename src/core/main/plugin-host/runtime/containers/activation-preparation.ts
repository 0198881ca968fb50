/** What the host captures while it answers a window's request for the plugins that it may run. */
import { PLUGIN_CONTAINER_FRAME_LIMITS } from '#contracts/plugin-api/workers/container.ts';
import { pluginRuntimeGraphIdentity, type PluginRuntimeKind } from '#contracts/plugin-api/workers/runtime-graph.ts';
import type { PluginActivationFacts } from '#core/shared/plugin-api/activation/facts.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { PLUGIN_RUNTIME_ASSETS } from './assets/built-runtimes.ts';
import { digestOf } from './assets/pinned-reads.ts';

export interface PluginPreparationWindow {
  readonly id: number;
  /** The id of the page's process, once it has been read. */
  readonly knownProcessId: number | null;
  /**
   * Has to be live, not a snapshot: it is read again at each check and whenever the container
   * asks.
   */
  readonly destroyed: boolean;
}

export interface PluginPrewarmPlacement {
  readonly product: boolean;
  /**
   * Only 'product' is prewarmed; any other value makes the entry ineligible.
   */
  readonly containment: string;
  readonly packageKey: string;
  isCurrent(): boolean;
}

export interface PluginPrewarmContainers {
  prewarm(
    placement: PluginPrewarmPlacement,
    workbench: { readonly id: number; pid(): number; isDestroyed(): boolean; deliver(): void },
  ): Promise<{ readonly ok: true } | { readonly ok: false; readonly error: string }>;
}

interface CapturedProject {
  assertCurrent(): void;
  run<Value>(effect: () => Value): Value;
}

export interface PluginPreparationPorts<Window> {
  readonly plugins: {
    /**
     * Must change with each installation, because an equal number is taken to mean that the same
     * plugins are installed.
     */
    installGeneration(): number;
    captureContainerRuntime(id: string): PluginPrewarmPlacement | null;
  };
  /** Compared by identity. */
  projectBinding(window: Window): unknown;
  captureProject(window: Window): CapturedProject;
  /** Throws for a principal that the window doesn't hold. */
  resolvePrincipal(window: Window, principal: string): string;
  /**
   * Without containers the prewarm ends quietly, with no failure reported.
   */
  containers(): PluginPrewarmContainers | undefined | Promise<PluginPrewarmContainers | undefined>;
  reportFailure(error: unknown): void;
}

export interface PluginPrewarmEntry {
  readonly id: string;
  readonly enabled: boolean;
  readonly principal?: string | null | undefined;
}

export interface PluginActivationPreparation {
  readonly facts: PluginActivationFacts;
  /** Throws once the window, its project or the installed plugins are no longer those of the capture. */
  assertCurrent(): void;
  /** Starts the container of the first product plugin among the entries. A refusal is only logged. */
  prewarm(entries: readonly PluginPrewarmEntry[]): Promise<void>;
}

const FENCED = 'plugin_activation_facts_fenced';

export function reportPluginPrewarmFailure(error: unknown): void {
  console.warn('[plugins] runtime prewarm refused:', pluginErrorText(error));
}

export function bindPluginActivationPreparation<Window extends PluginPreparationWindow>(
  plugins: PluginPreparationPorts<Window>['plugins'],
  contexts: { binding(window: Window): unknown; capture(window: Window): CapturedProject },
  resolvePrincipal: PluginPreparationPorts<Window>['resolvePrincipal'],
  containers: PluginPreparationPorts<Window>['containers'],
): (window: Window) => PluginActivationPreparation {
  const ports: PluginPreparationPorts<Window> = {
    plugins,
    projectBinding: (window) => contexts.binding(window),
    captureProject: (window) => contexts.capture(window),
    resolvePrincipal,
    containers,
    reportFailure: reportPluginPrewarmFailure,
  };
  return (window) => capturePluginActivationPreparation(window, ports);
}

export function capturePluginActivationPreparation<Window extends PluginPreparationWindow>(
  window: Window,
  ports: PluginPreparationPorts<Window>,
): PluginActivationPreparation {
  const { plugins } = ports;
  // Project, binding and generation are read once here. Every later check compares the live values
  // with these.
  const project = ports.captureProject(window);
  const binding = ports.projectBinding(window);
  const installationGeneration = plugins.installGeneration();

  // Any difference counts as stale, and so does an error from one of the ports, since holds turns
  // it into false.
  function isCurrent(): boolean {
    return holds(() => {
      project.assertCurrent();
      return (
        !window.destroyed &&
        ports.projectBinding(window) === binding &&
        plugins.installGeneration() === installationGeneration
      );
    });
  }

  function assertCurrent(): void {
    if (!isCurrent()) throw new Error(FENCED);
  }

  function placementOf({ id, enabled, principal }: PluginPrewarmEntry): PluginPrewarmPlacement | null {
    // The principal must resolve to this very entry's id. A missing one fails without asking the
    // port.
    const resolves = (): boolean => !!principal && ports.resolvePrincipal(window, principal) === id;
    // A disabled entry, or one whose principal doesn't resolve, isn't captured at all.
    const captured = enabled && holds(resolves) ? plugins.captureContainerRuntime(id) : null;
    if (captured?.containment !== 'product') return null;
    const { product, containment, packageKey } = captured;
    // Joins three conditions that can lapse separately: the window's capture, the plugin's own
    // runtime and the principal's claim to it.
    const stands = (): boolean => isCurrent() && captured.isCurrent() && resolves();
    // The supervisor also asks from timers, and whether a plugin is enabled depends on the project.
    return { product, containment, packageKey, isCurrent: () => holds(() => project.run(stands)) };
  }

  async function prewarm(entries: readonly PluginPrewarmEntry[]): Promise<void> {
    assertCurrent();
    // The iterator is lazy, so entries after the first eligible one are neither resolved nor
    // captured. With entries off, first and second, the search stops at first.
    const placement = entries.values().map(placementOf).find(Boolean);
    // The containers are asked for only when there is a placement. This await is also a point
    // where the capture can become stale.
    const containers = placement && (await ports.containers());
    if (!containers) return;
    const answer = await containers.prewarm(placement, {
      id: window.id,
      // A function, so that a process id which becomes known later is seen. Until then it gives 0.
      pid: () => window.knownProcessId ?? 0,
      isDestroyed: () => window.destroyed,
      deliver: () => {},
    });
    // Checked again because the world may have changed during the awaits. It comes before the
    // report, so a stale prewarm rejects and its refusal isn't reported.
    assertCurrent();
    if (!answer.ok) ports.reportFailure(new Error(answer.error));
  }

  // The values above were read one after another, so they are checked together once before facts
  // are built from them.
  assertCurrent();
  // Frozen at both levels. The context is a digest of the window's id and binding, so two windows
  // on the same project get different ones.
  const facts: PluginActivationFacts = Object.freeze({
    version: 1,
    context: digestOf(JSON.stringify([window.id, binding])),
    installationGeneration,
    runtime: Object.freeze({ worker: identity('worker'), compute: identity('compute'), relay: identity('relay') }),
  });
  return { facts, assertCurrent, prewarm };
}

function identity(kind: PluginRuntimeKind) {
  return pluginRuntimeGraphIdentity(PLUGIN_RUNTIME_ASSETS[kind], PLUGIN_CONTAINER_FRAME_LIMITS.sourceBytes);
}

/**
 * Makes a check that throws count as a failed one, so callers that expect a boolean needn't handle
 * errors from the ports.
 */
function holds(test: () => boolean): boolean {
  try {
    return test();
  } catch {
    return false;
  }
}
