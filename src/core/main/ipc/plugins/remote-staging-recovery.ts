/*
 * Passes a window's requests to list, retry, reconcile or leave remote stages on to the recovery,
 * together with the calling page. Leaving one is the exception: it turns each outcome, failures
 * included, into a short status.
 */
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { remoteStagingChannels as rows } from '#contracts/shared/channels/plugins/transfers.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import type { PluginRemoteStagingRecovery } from '../../plugin-host/transfers/staging/recovery.ts';

/** The person settles the uploads that an application which ended early has left on a storage service. */
export function registerRemoteStagingRecoveryIpc(
  ipc: Pick<ChannelRegistrar, 'handle'>,
  recovery: Pick<PluginRemoteStagingRecovery, 'list' | 'retry' | 'reconcile' | 'leave'>,
): void {
  ipc.handle(rows.remoteStagingList, ({ page }) => recovery.list(page));
  ipc.handle(rows.remoteStagingRetry, ({ page }, transfer) => recovery.retry(transfer, page));
  ipc.handle(rows.remoteStagingReconcile, ({ page }, transfer) => recovery.reconcile(transfer, page));
  ipc.handle(rows.remoteStagingLeave, ({ page }, transfer) => {
    try {
      // `leave` is not told the page, so the transfer must first be found in this page's own list;
      // one that is not there is 'unavailable'.
      const row = recovery.list(page).find((one) => one.transfer === transfer);
      if (!row) return 'unavailable';
      if (row.retryStatus === 'busy') return 'busy';
      recovery.leave(transfer);
      return 'left';
    } catch (error) {
      // The leave can still be refused as busy after the row's status has passed, and the window
      // gets the same answer for both.
      if (errorCode(error) === 'staging_recovery_busy') return 'busy';
      console.error('[plugins] a remote stage could not be left:', error);
      return 'unavailable';
    }
  });
}
