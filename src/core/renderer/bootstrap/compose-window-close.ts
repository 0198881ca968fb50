/*
 * Wires the controller of a window's close to the dialogs, documents, plugin host and cleanups it
 * needs, and subscribes it to the host. A close request from the host is acknowledged at once and
 * then runs in the background, where the controller calls back into the functions given here. The
 * host's other questions are answered through a choice dialog. Both subscriptions belong to the
 * window's lifecycle.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { WindowCleanups } from '../application/lifecycle/cleanup-steps.ts';
import { installHostQuestions } from '../application/lifecycle/host-questions.ts';
import { WindowLifecycleController } from '../application/lifecycle/window-close.ts';
import { type LifecycleFailure, tearDownWindow } from '../application/lifecycle/window-teardown.ts';
import { OperationTimeoutError } from '../application/lifecycle/with-timeout.ts';
import type { WindowPluginHost } from '../plugin-host/contract.ts';
import { chooseDialog } from '../ui/dialogs/choose-dialog.ts';
import { confirmDialog } from '../ui/dialogs/confirm-dialog.ts';
import { closeQuickPick } from '../ui/quick-pick/quick-pick.ts';
import type { RevocableValue } from './app-runtime.ts';
import type { WorkbenchServices } from './features/contract.ts';
import type { FeatureSet } from './features/feature-set.ts';

export interface WindowClosePorts extends Pick<
  WorkbenchServices,
  'hostApi' | 'diagnostics' | 'lifecycle' | 'closeGuards' | 'settings' | 'tabs' | 'page' | 'runBackground'
> {
  readonly features: Pick<FeatureSet, 'all'>;
  readonly cleanups: WindowCleanups;
  readonly pluginHostSlot: RevocableValue<WindowPluginHost>;
}

/** Joins the window's close with the host's questions and the workbench's documents. */
export function composeWindowClose(ports: WindowClosePorts): WindowLifecycleController {
  const { hostApi, lifecycle, closeGuards, settings, tabs, features, cleanups, pluginHostSlot } = ports;
  const reportFailure = (failure: LifecycleFailure): void => {
    // The page may be gone before the host has the record.
    console.error(`[close] ${failure.operationId} ${failure.code}: ${failure.message}`, failure.error);
    // `ownerId` comes before the spread, so a failure that carries its own `ownerId` would
    // override the default.
    ports.diagnostics.recordRendererFailure({ ownerId: 'renderer:application', ...failure });
  };
  // Shared by the confirmations below, so that agreeing reads as closing anyway and refusing as
  // staying.
  const accept = { ok: () => t('close.closeAnyway'), cancel: () => t('close.stay'), danger: true };

  const close = new WindowLifecycleController({
    closeGuards,
    report: reportFailure,
    async confirmBusy(guarded) {
      // The async callback turns a feature without `runningPrograms` into an empty list and a
      // synchronous throw into a rejection. One rejection fails the whole question, and no dialog
      // is shown. Lists of `[]` and `['a', 'b']` flatten to two reasons.
      const programs = (await Promise.all(features.all.map(async (each) => each.runningPrograms?.() ?? []))).flat();
      const reasons = [...guarded, ...programs];
      if (reasons.length === 0) return true;
      // What a guard has against the close is its own affair: unsaved text, say.
      const title = guarded.length === 0 ? 'close.busyTitle' : 'close.guardedTitle';
      return confirmDialog(() => t(title), { ...accept, details: reasons.join('\n') });
    },
    // With session restore on, the list is empty, so no document counts as lost by the close.
    // Otherwise it holds what the session reports as unsaved.
    unsavedToGiveUp: () => (settings.current.restoreSession ? [] : tabs.session.unsavedDocuments()),
    giveUp: (documents) => documents.forEach(({ tabId }) => tabs.closeTab(tabId)),
    confirmUnsaved: (count) =>
      confirmDialog(() => t('close.unsavedTitle', { count }), { ...accept, hint: () => t('close.unsavedHint') }),
    flushSession: () => tabs.session.flush(),
    confirmNotKept: (names) =>
      confirmDialog(() => t('close.notKeptTitle'), {
        ...accept,
        hint: () => t('close.notKeptHint'),
        details: names.join('\n'),
      }),
    // A timeout gets its own wording; other errors are shown by their failure text.
    confirmNotStored: (error) =>
      confirmDialog(() => t('close.notStoredTitle'), {
        ...accept,
        hint: () => t('close.notStoredHint'),
        details: error instanceof OperationTimeoutError ? t('session.notSavedInTime') : failureText(error),
      }),
    makeWindowInert: () => (ports.page.app.inert = true),
    tearDown: () =>
      tearDownWindow({
        lifecycle,
        report: reportFailure,
        disposeAdmissionResources: () => cleanups.disposeAdmissionResources(),
        // The slot is read at teardown, not when the window is composed, so whichever host is in
        // it by then is stopped. An empty slot makes this step do nothing.
        stopPlugins: async () => pluginHostSlot.current?.stop(),
        clearPluginHost: () => pluginHostSlot.clear(),
        disposeCode: () => cleanups.disposeCode(),
        closeQuickPick,
        finalize: () => cleanups.finalize(),
      }),
    closeDeferred: hostApi.closeDeferred,
    closeConfirmed: hostApi.closeConfirmed,
    closeCancelled: hostApi.closeCancelled,
  });

  // The lifecycle takes over what the subscription returns, so this code keeps no handle of its
  // own.
  lifecycle.own(
    hostApi.onCloseRequest(() => {
      // Called synchronously, before `requestClose` can wait on a dialog or on a feature's answer.
      hostApi.closeHandling();
      // The window stays open then, and must say why.
      ports.runBackground('window close', () => close.requestClose());
    }),
  );
  // Comes after the subscription above, so a listener is already in place when the host is told.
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
