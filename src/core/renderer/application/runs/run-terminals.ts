/*
 * Opens the terminals of tasks and runs and keeps one record for each tab, from which the list of
 * running work is built. A record is stored by `open` but stays out of `rows` until `configure`
 * has given it a kind, a label and a rerun. The state and exit code are not stored here: `rows`
 * reads them from the terminal's handle on each call, and `changed` tells the owner when to ask
 * again.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { isUnderWay } from '../../model/developer/run-handle.ts';
import type { PreparedRun } from '../../model/developer/runs/contract.ts';
import type { RunningWorkRow, RunningWorkSource } from '../../ui/views/running/running-work.ts';
import type { TerminalLaunchHandle } from '../../workbench/terminal/contract.ts';
import type { TerminalRequest, TerminalTabs } from '../terminals/terminal-tabs.ts';

export interface RunTerminalsPorts {
  readonly terminals: Pick<TerminalTabs, 'open'>;
  readonly isTabOpen: (tabId: string) => boolean;
  readonly closeTab: (tabId: string) => void;
  readonly now: () => number;
  readonly changed: () => void;
}

/**
 * `endedAt` is absent until the terminal reports an end, and `listed` until `configure` is called.
 */
interface RunTerminal {
  readonly handle: TerminalLaunchHandle;
  readonly title: string;
  readonly cwd: string | undefined;
  readonly startedAt: number;
  endedAt?: number;
  listed?: { readonly kind: string; readonly label: string; rerun: (() => unknown) | undefined };
}

/** Opens the terminal that redeems a prepared run. */
export function launchPreparedRunTerminal(
  terminals: Pick<TerminalTabs, 'open'>,
  { label, runToken, workspaceRoot }: PreparedRun,
  created?: (tabId: string) => void,
): TerminalLaunchHandle {
  const title = t('run.terminalTitle', { label });
  return terminals.open({ cwd: workspaceRoot, launch: { runToken }, title, ...(created && { created }) });
}

/** The terminals of tasks and runs, and their rows in the list of running work. */
export class RunTerminals implements RunningWorkSource {
  readonly #ports: RunTerminalsPorts;
  /** By the id of the tab. */
  readonly #terminals = new Map<string, RunTerminal>();

  constructor(ports: RunTerminalsPorts) {
    this.#ports = ports;
  }

  /** The ended terminal of the same program gives way, so that reruns do not pile up. */
  open({ created, ...request }: TerminalRequest = {}): TerminalLaunchHandle {
    const { terminals, isTabOpen, closeTab, now, changed } = this.#ports;
    const { title = '', cwd } = request;
    // The id has to come through `created` before `terminals.open` returns, because the record
    // below is stored under it.
    let tabId = '';
    const handle = terminals.open({ ...request, created: (id) => (tabId = id) });
    for (const [id, other] of this.#terminals) {
      const isReplaced = other.title === title && other.cwd === cwd;
      // A terminal that is under way stays, even with the same title and folder. An ended one
      // stays only while its tab is open and the new terminal does not replace it.
      if (isUnderWay(other.handle.snapshot().state) || (isTabOpen(id) && !isReplaced)) continue;
      this.#terminals.delete(id);
      if (isTabOpen(id)) closeTab(id);
    }
    const terminal: RunTerminal = { handle, title, cwd, startedAt: now() };
    this.#terminals.set(tabId, terminal);
    handle.onDidChange(({ state }) => {
      if (!isUnderWay(state)) terminal.endedAt = now();
      changed();
    });
    // The caller hears of the tab only after its record is stored, so it may call `configure` from
    // within `created`. Earlier, `configure` would find no record and do nothing.
    created?.(tabId);
    return handle;
  }

  /** Lists a terminal. A `rerun` that ended terminals had too now stands for this program, and they lose it. */
  configure(tabId: string, kind: string, rerun: () => unknown, label: string): void {
    const terminal = this.#terminals.get(tabId);
    if (!terminal) return;
    // Reruns are compared by function identity, so a program has to pass the same function each
    // time for its older rows to lose the restart. A terminal still under way keeps its own.
    for (const { listed, endedAt } of this.#terminals.values()) {
      if (listed?.rerun === rerun && endedAt !== undefined) listed.rerun = undefined;
    }
    terminal.listed = { kind, label, rerun };
    this.#ports.changed();
  }

  rows(): RunningWorkRow[] {
    return [...this.#terminals].flatMap(([id, { handle, listed, startedAt, endedAt }]) => {
      if (!listed) return [];
      const { state, exitCode, reason } = handle.snapshot();
      // A disposed terminal is listed as exited, and one that was stopped shows no exit code.
      // Restart is offered only while the row still has its rerun.
      return {
        id,
        label: listed.label,
        kind: listed.kind,
        state: state === 'disposed' ? 'exited' : state,
        startedAt,
        endedAt,
        exitCode: reason === 'stopped' ? null : exitCode,
        urls: [],
        canRestart: listed.rerun !== undefined,
        canReveal: this.#ports.isTabOpen(id),
        stop: isUnderWay(state) ? handle.stop : undefined,
      };
    });
  }

  restart(id: string): unknown {
    return this.#terminals.get(id)?.listed?.rerun?.();
  }

  reveal(id: string): unknown {
    return this.#terminals.get(id)?.handle.reveal();
  }
}
