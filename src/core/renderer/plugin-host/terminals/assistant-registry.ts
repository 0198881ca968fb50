/*
 * Chooses which plugin's terminal assistant answers for a purpose and a working directory.
 * Providers join and leave one shared set, and listeners hear of it in a later microtask. A
 * selection first raises demand for waiting advisors, then filters the set by ability and reach,
 * and sorts what is left. No choice is cached, so a change in a provider's mirror counts at the
 * next selection.
 */
import type { PluginTerminalAdvisorDeclaration } from '#contracts/plugin-api/packages/contributions/terminal-advisors.ts';
import type {
  AssistantPurpose,
  AssistantSelection,
  TerminalAssistants,
} from '../../workbench/terminal/hints/contract.ts';
import type { AssistantMirror } from './assistant-bridge.ts';

export interface AssistantProvider {
  readonly advisor: Required<PluginTerminalAdvisorDeclaration>;
  readonly mirror: AssistantMirror;
  readonly selection: AssistantSelection;
}

export interface PluginTerminalAssistantPorts {
  workspaceFolders(): readonly string[];
  liesIn(path: string, roots: readonly string[]): boolean;
  /** A terminal could use help: the moment for the plugins that wait with an advisor. */
  demandAdvisors(): void;
}

/** The assistants of a window's running plugins. The highest priority serves, then the first plugin by its id. */
export class PluginTerminalAssistants implements TerminalAssistants {
  readonly #ports: PluginTerminalAssistantPorts;
  readonly #providers = new Set<AssistantProvider>();
  readonly #listeners = new Set<() => void>();

  constructor(ports: PluginTerminalAssistantPorts) {
    this.#ports = ports;
  }

  register(provider: AssistantProvider): () => void {
    this.#providers.add(provider);
    this.#changed();
    // A second call finds nothing to delete, so the listeners aren't told again.
    return () => {
      if (this.#providers.delete(provider)) this.#changed();
    };
  }

  select(purpose: AssistantPurpose, cwd: string): AssistantSelection | undefined {
    // Demand goes out even when a provider already serves. It comes before the set is read, so a
    // provider that registers during this call is still considered.
    this.#ports.demandAdvisors();
    // With priorities 5, 9 and 9, both nines sort first and the plugin id decides between them. If
    // no provider passes the filter, the result is undefined.
    return [...this.#providers]
      .filter((provider) => serves(provider, purpose) && this.#reaches(provider, cwd))
      .sort(
        (first, second) =>
          second.advisor.priority - first.advisor.priority ||
          first.selection.pluginId.localeCompare(second.selection.pluginId),
      )[0]?.selection;
  }

  onDidChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  #reaches({ advisor, mirror: { readyRoots } }: AssistantProvider, cwd: string): boolean {
    const ports = this.#ports;
    if (advisor.scope === 'window') return true;
    // Without ready roots the workspace check decides alone. An empty list is truthy, so it is
    // still put to `liesIn`.
    return ports.liesIn(cwd, ports.workspaceFolders()) && (!readyRoots || ports.liesIn(cwd, readyRoots));
  }

  #changed(): void {
    // An advisor that says something new of itself is never seen twice, or not at all.
    queueMicrotask(() => new Set(this.#listeners).forEach((listener) => listener()));
  }
}

function serves({ mirror, selection: { assistant } }: AssistantProvider, purpose: AssistantPurpose): boolean {
  // Only an explicit false rules an assistant out; undefined lets the checks go on.
  if (mirror.enabled === false) return false;
  if (purpose === 'handOff') return mirror.canHandOff !== false && assistant.handOff !== undefined;
  if (purpose === 'explain') return mirror.canExplain !== false && assistant.explainFailure !== undefined;
  return assistant.commandFromText !== undefined;
}
