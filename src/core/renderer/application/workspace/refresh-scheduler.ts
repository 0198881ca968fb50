export interface RefreshSchedulerPorts {
  /** Whether the window still runs. */
  current(): boolean;
  /** The tab of the active document. */
  activeDocumentId(): string | null | undefined;
  refreshDocument(tabId: string): void;
  refreshStatus(): void;
}

/** Merges the requests of one task into one refresh of each document and of the status bar. */
export class WorkbenchRefreshScheduler {
  readonly #ports: RefreshSchedulerPorts;
  #pending = new Set<string>();
  #isQueued = false;

  constructor(ports: RefreshSchedulerPorts) {
    this.#ports = ports;
  }

  /** With a tab, its document changed: every place that shows it is refreshed. The active document always is. */
  request(tabId?: string): void {
    if (tabId !== undefined) this.#pending.add(tabId);
    if (this.#isQueued) return;
    this.#isQueued = true;
    queueMicrotask(() => this.flush());
  }

  flush(): void {
    this.#isQueued = false;
    const documents = this.#pending;
    this.#pending = new Set();
    if (!this.#ports.current()) return;
    const active = this.#ports.activeDocumentId();
    if (active) documents.add(active);
    for (const tabId of documents) this.#ports.refreshDocument(tabId);
    this.#ports.refreshStatus();
  }
}
