/*
 * Gives each window a close coordinator and connects it to the page's close channels, the shell
 * and the release of host resources. A close or quit goes through the coordinator, which asks the
 * page and later calls back to release, hide, close or quit. The maps and sets here are shared by
 * all windows: who still has a coordinator, which pages listen, which releases run and whether a
 * quit is under way.
 */
import { closeChannels } from '#contracts/shared/channels/close.ts';
import { type ChannelRegistrar, sendEvent } from '#contracts/shared/channels/host.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { WindowCloseCoordinator } from '../windows/close-coordinator.ts';
import type { WindowLifecycle } from '../windows/workbench-window.ts';

export interface WindowLifecyclePorts {
  readonly shell: Pick<Shell, 'messageBox' | 'quit'>;
  /** Ends what the host runs for a page: its terminals, streams and leases. */
  readonly releasePage: (page: Page) => Promise<void>;
  readonly reportFailure: (failure: FailureInput) => void;
  readonly onQuitCancelled: () => void;
}

/** The closes of all windows, and the release of what the host runs for them. */
export class WindowLifecycles {
  readonly #ports: WindowLifecyclePorts;
  /**
   * An entry lives from `lifecycleOf` until its resources are released or its window has closed;
   * `allReleased` depends on this.
   */
  readonly #coordinators = new Map<Page, WindowCloseCoordinator>();
  /** Pages whose workbench answers the close request. */
  readonly #listening = new WeakSet<Page>();
  readonly #releases = new Set<Promise<void>>();
  #quitting = false;

  constructor(ports: WindowLifecyclePorts) {
    this.#ports = ports;
  }

  /** True once no window is left that was not asked. */
  get allReleased(): boolean {
    return this.#coordinators.size === 0;
  }

  registerChannels(channels: ChannelRegistrar): void {
    const of = (page: Page): WindowCloseCoordinator | undefined => this.#coordinators.get(page);
    channels.on(closeChannels.closeListening, ({ page }) => void this.#listening.add(page));
    channels.on(closeChannels.closeHandling, ({ page }) => of(page)?.onHandling());
    channels.on(closeChannels.closeDeferred, ({ page }) => of(page)?.onDeferred());
    channels.on(closeChannels.closeConfirmed, ({ page }) => of(page)?.onAnswered());
    channels.on(closeChannels.closeCancelled, ({ page }) => {
      // A page without a coordinator, or one whose coordinator answers falsy, leaves the quit as
      // it is. Otherwise the quit ends for all windows, and the port hears of it only after every
      // coordinator has.
      if (!of(page)?.onCancelled()) return;
      this.#quitting = false;
      for (const coordinator of this.#coordinators.values()) coordinator.onQuitAborted();
      this.#ports.onQuitCancelled();
    });
  }

  onQuitRequested(): void {
    this.#quitting = true;
    for (const coordinator of this.#coordinators.values()) coordinator.onQuitRequested();
  }

  /** Every release that still runs. */
  async settleReleases(): Promise<void> {
    // Waits for the releases running at the time of the call; one that starts later needs another
    // call.
    await Promise.allSettled(this.#releases);
  }

  lifecycleOf(window: ShellWindow): WindowLifecycle {
    const { page } = window;
    const coordinator = new WindowCloseCoordinator({
      askPage: () => sendEvent(page, closeChannels.onCloseRequest),
      releaseResources: () => {
        this.#coordinators.delete(page);
        this.#release(page);
      },
      quitApplication: () => this.#ports.shell.quit(),
      closeWindow: () => window.close(),
      hideWindow: () => window.hide(),
      showWindow: () => window.show(),
      askWhetherToWait: async () => {
        const answer = await this.#ports.shell.messageBox(
          {
            type: 'warning',
            title: t('window.silentTitle'),
            message: t('window.silentMessage'),
            detail: t('window.silentDetail'),
            buttons: [t('window.wait'), t('window.closeAnyway')],
            defaultId: 0,
            cancelId: 0,
          },
          window,
        );
        // Button 0 is the one for waiting and also `cancelId`, so dismissing the box counts as
        // waiting; only button 1 gives false.
        return answer === 0;
      },
    });
    // A window made while a quit is under way has missed `onQuitRequested`, so it joins the quit
    // here.
    if (this.#quitting) coordinator.onQuitRequested();
    this.#coordinators.set(page, coordinator);
    // The shell loads a lost page anew; what the old document had in the host ends here.
    page.onGone(() => this.#release(page));
    page.on('reloaded', () => {
      // The new document has not yet said that it answers close requests. Until it does,
      // `closeAttempt` gives true without asking it, instead of waiting for an answer that nobody
      // would send.
      this.#listening.delete(page);
      this.#release(page);
      coordinator.onRendererRestored();
    });
    return {
      closeAttempt: () => !this.#listening.has(page) || coordinator.onCloseAttempt(),
      rendererGone: () => coordinator.onRendererGone(),
      // Also covers a window that closed without its coordinator releasing anything; deleting the
      // entry twice does no harm.
      closed: () => {
        coordinator.reset();
        this.#coordinators.delete(page);
        this.#release(page);
      },
    };
  }

  /**
   * Can run several times for one page, for example after a reload and again at the close, so
   * `releasePage` has to bear repetition. A rejection is reported and does not reach the caller,
   * which does not wait.
   */
  #release(page: Page): void {
    const release = this.#ports
      .releasePage(page)
      .catch((error: unknown) =>
        this.#ports.reportFailure({
          ownerId: 'main:application',
          operationId: 'application.resources.dispose',
          code: 'main_cleanup_failed',
          message: 'Workbench window cleanup failed',
          error,
        }),
      )
      .finally(() => this.#releases.delete(release));
    // `finally` runs its callback later, never during the statement above, so the release is in
    // the set before it is deleted.
    this.#releases.add(release);
  }
}
