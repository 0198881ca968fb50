/*
 * Holds the language-server manager of one page and replaces it on restart. The spellings outlive
 * each manager, so paths noted before a restart still translate after it. Managers reach the page
 * through three ports: diagnostics, provider state and edits to apply. An edit sent to the page
 * waits under a random id until the page answers, the time runs out or the services stop.
 */
import { randomUUID } from 'node:crypto';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { lspChannels } from '#contracts/shared/channels/lsp.ts';
import type { LspEditedText } from '#contracts/shared/lsp/records.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import type { LanguageServerManagerOptions } from '../../language-services/contract.ts';
import { APPLY_EDIT_TIMEOUT_MS } from '../../language-services/limits.ts';
import type { LanguageServerManager } from '../../language-services/manager.ts';
import { RetirementCohort } from '../../language-services/protocol/closing.ts';
import { PathSpellings } from './path-spellings.ts';

/** How a manager reaches its window. */
export type WindowPorts = Required<
  Pick<LanguageServerManagerOptions, 'onDiagnostics' | 'onProviderState' | 'applyEdit'>
>;

/** What one life of a page has of language servers: its present manager, and the edits that wait for its answer. */
export class WindowLanguageServices {
  readonly spellings = new PathSpellings();
  readonly #page: Page;
  readonly #createManager: (ports: WindowPorts) => LanguageServerManager;
  readonly #waitingEdits = new Map<string, (applied: boolean) => void>();
  /**
   * Keeps hold of stopped managers, so that `dispose` can wait for those that a restart replaced.
   */
  readonly #retiring = new RetirementCohort<LanguageServerManager>((manager) => manager.disposeAll());
  #manager: LanguageServerManager;

  constructor(page: Page, createManager: (ports: WindowPorts) => LanguageServerManager) {
    this.#page = page;
    this.#createManager = createManager;
    this.#manager = this.#newManager();
  }

  /** Don't keep it: a restart replaces it. */
  get manager(): LanguageServerManager {
    return this.#manager;
  }

  /** Calls that arrive while the old servers end already reach the new manager. */
  async restart(): Promise<void> {
    const stopped = this.stop();
    // Must follow `stop`, which retires whatever `#manager` holds, and must come before the
    // `await`, or calls would go to the disposed manager meanwhile.
    this.#manager = this.#newManager();
    await stopped;
  }

  /** Disposes the present manager and leaves it in place. */
  stop(): Promise<void> {
    // Edits still waiting count as not applied, so nothing hangs on a page's answer during
    // shutdown. Each `settle` removes its own entry from the map.
    for (const settle of this.#waitingEdits.values()) settle(false);
    void this.#retiring.retire(this.#manager);
    return this.#manager.disposeAll();
  }

  /** An unknown or late answer is ignored. */
  settleApplyEdit(requestId: string, applied: boolean): void {
    this.#waitingEdits.get(requestId)?.(applied);
  }

  /** Also waits for the servers of earlier managers. */
  dispose(): Promise<void> {
    // Comes before the snapshot, so that the present manager is among the retirements to wait for.
    void this.stop();
    const retirements = this.#retiring.snapshot().map((retirement) => () => retirement);
    return runConcurrentCleanup('Language services cleanup', retirements);
  }

  #newManager(): LanguageServerManager {
    return this.#createManager({
      onDiagnostics: (event) => {
        const diagnostics = this.spellings.toWindow(event.diagnostics);
        // Sends one event for each spelling: a file known under two of them gives two events with
        // the same diagnostics.
        for (const filePath of this.spellings.spellingsOf(event.filePath))
          sendEvent(this.#page, lspChannels.onLspDiagnostics, { ...event, filePath, diagnostics });
      },
      onProviderState: (state) => sendEvent(this.#page, lspChannels.onLspInstallProgress, state),
      applyEdit: (edit, label, texts) => this.#applyEdit(edit, label, texts),
    });
  }

  #applyEdit(edit: unknown, label: string | undefined, texts: readonly LspEditedText[]): Promise<boolean> {
    const requestId = randomUUID();
    const request = {
      requestId,
      ...this.spellings.toWindow({ edit, texts }),
      ...(label !== undefined && { label }),
    };
    return new Promise((resolve) => {
      // Whichever comes first, answer, timeout or stop, takes the entry out of the map, so a later
      // answer finds nothing. `disarm` is declared below, which works because `settle` runs only
      // after that line.
      const settle = (applied: boolean): void => {
        disarm();
        this.#waitingEdits.delete(requestId);
        resolve(applied);
      };
      const disarm = systemClock.after(APPLY_EDIT_TIMEOUT_MS, () => settle(false), { background: true });
      // The entry must be in place before the event goes out, or the answer would find no one
      // waiting.
      this.#waitingEdits.set(requestId, settle);
      sendEvent(this.#page, lspChannels.onLspApplyEdit, request);
    });
  }
}
