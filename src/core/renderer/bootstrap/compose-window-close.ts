import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { runConcurrentCleanup, runCleanupSequence } from '#core/shared/lifecycle/cleanup-sequence.ts';
import type { AppLifecycle } from '../application/lifecycle/app-lifecycle.ts';
import type { CloseGuards } from '../application/lifecycle/close-guards.ts';
import { installHostQuestions } from '../application/lifecycle/host-questions.ts';
import { WindowLifecycleController } from '../application/lifecycle/window-close.ts';
import { type LifecycleFailure, tearDownWindow } from '../application/lifecycle/window-teardown.ts';
import type { Tabs } from '../application/tabs/compose-tabs.ts';
import { chooseDialog } from '../ui/dialogs/choose-dialog.ts';
import { confirmDialog } from '../ui/dialogs/confirm-dialog.ts';
import { closeQuickPick } from '../ui/quick-pick/quick-pick.ts';

export interface WindowClosePorts {
  readonly hostApi: HostApi;
  readonly lifecycle: AppLifecycle;
  readonly closeGuards: CloseGuards;
  readonly settings: () => SettingsSnapshot;
  readonly tabs: Tabs;
  /** What runs in terminals and would end with the window, as sentences. */
  readonly runningPrograms: () => Promise<readonly string[]>;
  /** The whole workbench below the title bar. */
  readonly app: HTMLElement;
  /** Releases the workbench's parts, in this order. */
  readonly finalize: readonly (() => void)[];
}

function reportFailure({ operationId, code, message, error }: LifecycleFailure): void {
  console.error(`[close] ${operationId} ${code}: ${message}`, error);
}

/** Joins the window's close with the host's questions and the workbench's documents. */
export function composeWindowClose(ports: WindowClosePorts): WindowLifecycleController {
  const { hostApi, lifecycle, closeGuards, settings, tabs } = ports;
  const accept = { ok: () => t('close.closeAnyway'), cancel: () => t('close.stay'), danger: true };

  const close = new WindowLifecycleController({
    closeGuards,
    report: reportFailure,
    async confirmBusy(guarded) {
      const reasons = [...guarded, ...(await ports.runningPrograms())];
      return (
        reasons.length === 0 || confirmDialog(() => t('close.busyTitle'), { ...accept, details: reasons.join('\n') })
      );
    },
    dirtyFileCount: () => tabs.dirtyTabs().length,
    restoreSession: () => settings().restoreSession,
    confirmUnsaved: (count) =>
      confirmDialog(() => t('close.unsavedTitle', { count }), { ...accept, hint: () => t('close.unsavedHint') }),
    flushSession: () => tabs.session.flush(),
    confirmNotKept: (names) =>
      confirmDialog(() => t('close.notKeptTitle'), {
        ...accept,
        hint: () => t('close.notKeptHint'),
        details: names.join('\n'),
      }),
    confirmNotStored: (error) =>
      confirmDialog(() => t('close.notStoredTitle'), {
        ...accept,
        hint: () => t('close.notStoredHint'),
        details: error instanceof Error ? error.message : String(error),
      }),
    makeWindowInert: () => (ports.app.inert = true),
    tearDown: () =>
      tearDownWindow({
        lifecycle,
        report: reportFailure,
        disposeAdmissionResources: () => runConcurrentCleanup('Renderer admission cleanup', [() => tabs.dispose()]),
        stopPlugins: async () => {},
        clearPluginHost: () => {},
        disposeCode: async () => {},
        closeQuickPick,
        finalize: async () => runCleanupSequence('Renderer finalization', ports.finalize),
      }),
    closeDeferred: hostApi.closeDeferred,
    closeConfirmed: hostApi.closeConfirmed,
    closeCancelled: hostApi.closeCancelled,
  });

  lifecycle.own(
    hostApi.onCloseRequest(() => {
      hostApi.closeHandling();
      close.requestClose().catch((error: unknown) => console.error('[close] the window could not close:', error));
    }),
  );
  hostApi.closeListening();
  lifecycle.own(
    installHostQuestions({
      onQuestion: hostApi.onHostQuestion,
      answer: hostApi.answerHostQuestion,
      showChoice: ({ title, hint, detail, options, dismissId, dismissLabel }) =>
        chooseDialog(title, { hint, details: detail, options, dismissId, dismissLabel }),
    }),
  );
  return close;
}
