import { t } from '#contracts/shared/i18n/translation.ts';
import type { chooseDialog, confirmUnsavedDialog } from '../../ui/dialogs/choose-dialog.ts';
import type { Tab } from '../../workbench/tabs/contract.ts';
import { AppLifecycleClosedError } from '../lifecycle/app-lifecycle.ts';

/** The reason of a terminal whose shell still runs something. Told apart from others by its identity. */
export const TERMINAL_RUNNING_CLOSE_REASON = 'terminal-running';

export type CloseAnswer = 'save' | 'discard' | 'cancel';

/** Takes over what the close of a plugin's view has to wait for at its end. */
export type CaptureJoin = (join: () => Promise<unknown>) => void;

export interface TabClosePorts {
  readonly isAdmitted: () => boolean;
  readonly run: (operation: (signal: AbortSignal) => Promise<void>) => Promise<void>;
  readonly resolve: (tabId: string) => Tab | undefined;
  /** Lets a plugin prepare; false gives the close up. */
  readonly prepare?: ((tab: Tab, capture: CaptureJoin) => Promise<boolean>) | undefined;
  readonly needsConfirmation: (tab: Tab) => boolean;
  readonly confirm: (tab: Tab) => Promise<CloseAnswer>;
  /** False when nothing was written; the tab then stays. */
  readonly save: (tab: Tab) => Promise<boolean>;
  readonly close: (tabId: string) => void;
  readonly onError: (tabId: string, error: unknown) => void;
}

/** Closes tabs at a person's request: asks about what would be lost, and saves where they want it. */
export class TabCloseController {
  readonly #ports: TabClosePorts;
  readonly #requests = new Map<string, Promise<void>>();

  constructor(ports: TabClosePorts) {
    this.#ports = ports;
  }

  /** Settles when the tab is closed or stays; never rejects. A second request joins the first. */
  request(tabId: string): Promise<void> {
    const pending = this.#requests.get(tabId);
    if (pending) return pending;
    const { isAdmitted, run, onError } = this.#ports;
    if (!isAdmitted()) return Promise.resolve();
    const request = run((signal) => this.#close(tabId, signal))
      .catch((error: unknown) => onError(tabId, error))
      .finally(() => {
        if (this.#requests.get(tabId) === request) this.#requests.delete(tabId);
      });
    this.#requests.set(tabId, request);
    return request;
  }

  async #close(tabId: string, signal: AbortSignal): Promise<void> {
    const { prepare, close } = this.#ports;
    const present = (): Tab | undefined => (signal.aborted ? undefined : this.#ports.resolve(tabId));
    const tab = present();
    if (!tab) return;
    let join: (() => Promise<unknown>) | undefined;
    if (prepare && !(await prepare(tab, (captured) => (join = captured)))) return;
    if (!(await this.#mayClose(present))) return;
    close(tabId);
    await join?.();
  }

  /** Asks until nothing would be lost unasked: the person may go on typing while a save runs. */
  async #mayClose(present: () => Tab | undefined): Promise<boolean> {
    const { needsConfirmation, confirm, save } = this.#ports;
    for (let tab = present(); tab; tab = present()) {
      if (!needsConfirmation(tab)) return true;
      const answer = await confirm(tab);
      const asked = present();
      if (!asked || answer === 'cancel') return false;
      if (answer === 'discard') return true;
      if (!(await save(asked))) return false;
    }
    return false;
  }
}

export interface TabCloseWorkbenchPorts {
  readonly lifecycle: {
    readonly isRunning: boolean;
    run(operation: (signal: AbortSignal) => Promise<void>): Promise<void>;
  };
  readonly findTab: (tabId: string) => Tab | undefined;
  readonly prepareClose: (tab: Tab) => Promise<void>;
  readonly preparePluginClose?: ((tabId: string, capture: CaptureJoin) => Promise<boolean>) | undefined;
  readonly closeGuardReason: (tab: Tab) => string | undefined;
  readonly choose: typeof chooseDialog;
  readonly confirmUnsaved: typeof confirmUnsavedDialog;
  readonly saveTab: (tab: Tab) => Promise<boolean>;
  readonly closeTab: (tabId: string) => void;
  readonly reportBackgroundError: (label: string, error: unknown) => void;
}

/** The close of tabs as the workbench has it, with its questions. */
export function buildTabCloseController(ports: TabCloseWorkbenchPorts): TabCloseController {
  const { lifecycle, preparePluginClose, closeGuardReason } = ports;
  return new TabCloseController({
    isAdmitted: () => lifecycle.isRunning,
    run: (operation) => lifecycle.run(operation),
    resolve: ports.findTab,
    async prepare(tab, capture) {
      await ports.prepareClose(tab);
      return (await preparePluginClose?.(tab.id, capture)) ?? true;
    },
    needsConfirmation: (tab) => closeGuardReason(tab) !== undefined,
    confirm: (tab) =>
      closeGuardReason(tab) === TERMINAL_RUNNING_CLOSE_REASON
        ? askAboutTerminal(ports.choose, tab.title)
        : ports.confirmUnsaved(
            () => t('dialogs.unsavedMessage', { title: tab.title }),
            () => t('dialogs.unsavedDetail'),
          ),
    save: ports.saveTab,
    close: ports.closeTab,
    onError(_tabId, error) {
      // The window is closing, and all its tabs with it.
      if (!(error instanceof AppLifecycleClosedError)) ports.reportBackgroundError('close tab', error);
    },
  });
}

function askAboutTerminal(choose: typeof chooseDialog, title: string): Promise<CloseAnswer> {
  return choose<CloseAnswer>(() => t('dialogs.terminalRunningMessage', { title }), {
    hint: () => t('dialogs.terminalRunningDetail'),
    options: [{ id: 'discard', label: () => t('dialogs.terminalRunningClose'), danger: true }],
    dismissId: 'cancel',
  });
}
