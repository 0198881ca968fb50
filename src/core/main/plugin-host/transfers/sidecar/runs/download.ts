import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { SidecarTransferStatus } from '#contracts/plugin-api/sidecars/transfer-protocol.ts';
import type { TransferDurability } from '../contract.ts';
import { transferFault } from '../errors.ts';
import { type DeclaredRun, DeclaredTransferControls, isFinalStatus, pause } from './control.ts';

export interface DeclaredDownloadRun extends DeclaredRun {
  /** The file is at its place, and nobody has been told yet. */
  readonly onCommitted: (location: PluginRef) => void;
}

/** Windows can't flush a directory. */
const DURABILITY: TransferDurability = process.platform === 'win32' ? 'atomic' : 'fsynced';

/** A declared download. The destination is replaced only after the sidecar has ended well and all bytes are proven. */
export async function runDeclaredDownload(run: DeclaredDownloadRun): Promise<void> {
  const { binding, broker, jobs, transfer, operation, signal, creditServer, clock, onCommitted } = run;
  const field = operation.byteSlotId;
  const controls = new DeclaredTransferControls(run);
  let last: SidecarTransferStatus | undefined;
  let transferredBytes = 0;
  try {
    jobs.report(transfer, { state: 'preparing', phase: 'verifying-source' });
    binding.verify();
    last = await controls.begin(await creditServer.exposeDownload(binding.id, field));
    for (;;) {
      // A binding that has ended meanwhile counts nothing.
      transferredBytes = Math.max(transferredBytes, broker.sinkProgress(binding.id, field));
      const { total: totalBytes } = last;
      const length = totalBytes !== undefined && { totalBytes };
      jobs.report(transfer, { state: 'transferring', phase: 'remote-transfer', transferredBytes, ...length });
      controls.deadline.observe(transferredBytes);
      if (isFinalStatus(last)) break;
      controls.assertBound();
      await pause(signal, clock);
      last = await controls.status();
    }
    if (last.status !== 'done') throw broker.reasonOf(binding.id) ?? transferFault('transfer_failed');
    if (signal.aborted) throw transferFault('revoked');
    jobs.report(transfer, { state: 'committing', phase: 'local-commit' });
    const { location, achievedDurability } = broker.commitDeclaredDownload(binding.id, field, last.total, DURABILITY);
    onCommitted(location);
    jobs.setOutput(transfer, { location, achievedDurability });
  } catch (error) {
    // Before the sidecar is asked to end, so that nothing of it is written any more.
    broker.settle(binding.id, signal.aborted ? 'cancelled' : 'failed');
    if (!last || !isFinalStatus(last)) await controls.cancel();
    throw error;
  }
}
