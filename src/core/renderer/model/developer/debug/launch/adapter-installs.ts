/*
 * Turns the install reports of packages into console lines, a notice on failure and a current
 * status, for debug adapters only. A pure function compares each report with the status held so
 * far and decides whether it is news; the tracker then stores the new status, writes the text and
 * signals the change. The status exists only while an install is under way, and that is how the
 * first report is told from later ones.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { InstallProgress, PackageInstallState } from '#contracts/shared/lsp/install-progress.ts';
import type { Notify } from '../contract.ts';

const TOOL_PREFIX = 'devtool-';
const ADAPTER_TOOLS: ReadonlySet<string> = new Set([
  'js-debug',
  'debugpy',
  'delve',
  'codelldb',
  'netcoredbg',
  'java-debug',
  'vscode-php-debug',
]);

/** What the host tells in words of its own, for which there are better ones. */
const KNOWN_FAULTS = ['cancelled', 'finish-failed', 'no-python-selected', 'python-too-old', 'no-bundled-go'] as const;

export interface DebugAdapterInstall {
  readonly toolId: string;
  readonly state: PackageInstallState;
}

export type DebugAdapterInstallUpdate =
  | { readonly kind: 'progress'; readonly status: DebugAdapterInstall; readonly first: boolean }
  | { readonly kind: 'ready'; readonly toolId: string }
  | { readonly kind: 'error'; readonly toolId: string; readonly detail: string | undefined };

/** Null for a report that is not about an adapter, or says nothing new. */
export function debugAdapterInstallUpdate(
  current: DebugAdapterInstall | undefined,
  { serverId, packageId, state, detail }: InstallProgress,
): DebugAdapterInstallUpdate | null {
  // Means something only once the tests of the next line pass: `devtool-delve` gives `delve`,
  // which is in the set.
  const toolId = packageId.slice(TOOL_PREFIX.length);
  if (serverId !== 'debug-adapter' || !packageId.startsWith(TOOL_PREFIX) || !ADAPTER_TOOLS.has(toolId)) return null;
  // With no install under way, `ready` is no news and nothing is written.
  if (state === 'ready') return current ? { kind: 'ready', toolId } : null;
  if (state === 'error') return { kind: 'error', toolId, detail };
  if (current?.toolId === toolId && current.state === state) return null;
  // `first` holds only when there was no status at all, so a later state of the same install
  // changes the status without a second console line.
  return { kind: 'progress', status: { toolId, state }, first: !current };
}

export interface DebugAdapterInstallPorts {
  readonly append: (category: string, text: string) => void;
  readonly notify: Notify;
  readonly changed: () => void;
}

/** Tells in the console that an adapter is being installed, and how that ended. */
export class DebugAdapterInstallTracker {
  readonly #ports: DebugAdapterInstallPorts;
  #status: DebugAdapterInstall | undefined;

  constructor(ports: DebugAdapterInstallPorts) {
    this.#ports = ports;
  }

  get status(): DebugAdapterInstall | undefined {
    return this.#status;
  }

  handle(progress: InstallProgress): void {
    const { append, notify, changed } = this.#ports;
    const update = debugAdapterInstallUpdate(this.#status, progress);
    if (!update) return;
    // Both endings empty the status, so the next progress report counts as a first one again.
    this.#status = update.kind === 'progress' ? update.status : undefined;
    if (update.kind === 'error') {
      const text = t('debug.adapterInstallFailed', { tool: update.toolId });
      // Finding the fault in the list narrows it to a key that has a translation; any other detail
      // is shown as it came.
      const known = KNOWN_FAULTS.find((fault) => fault === update.detail);
      const detail = known ? t(`debug.adapterInstallFault.${known}`) : update.detail;
      append('stderr', detail ? `${text} (${detail})\n` : `${text}\n`);
      notify(text, true);
    } else if (update.kind === 'ready') {
      append('console', `${t('debug.adapterReady', { tool: update.toolId })}\n`);
    } else if (update.first) {
      append('console', `${t('debug.adapterInstalling', { tool: update.status.toolId })}\n`);
    }
    changed();
  }

  clear(): void {
    this.#status = undefined;
  }
}
