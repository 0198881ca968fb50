import { endProcessTree, waitForChildExit } from '../../../../platform/process/child-end.ts';
import { STOP_CONFIRM_MS } from '../limits.ts';
import { postJson } from '../relay/requests.ts';
import type { OwnedIncarnation } from './owner-launch.ts';

export type ReportGateway = (failure: {
  readonly code: string;
  readonly message: string;
  readonly error?: unknown;
}) => void;

/** Asks the child to end, then makes it. Answers whether it is gone. */
export async function stopMachineGatewayChild(
  { child, binding, port, relayToken, bound }: OwnedIncarnation,
  stopGraceMs: number,
  report: ReportGateway,
): Promise<boolean> {
  const { routes, bounds } = binding.asset;
  if (bound) {
    // Without the binding: a package that has changed must still be able to end.
    await postJson(port, routes.exit, relayToken, {}, bounds.exitMs).catch(() => {});
    await waitForChildExit(child, stopGraceMs);
  }
  const graceMs = bound ? 0 : stopGraceMs;
  if (await endProcessTree(child, { graceMs, confirmMs: STOP_CONFIRM_MS, label: 'machine gateway' })) return true;
  const waitedMs = stopGraceMs + STOP_CONFIRM_MS;
  report({
    code: 'machine_gateway_stop_timeout',
    message: `The machine gateway (pid ${child.pid ?? '?'}) did not exit within ${waitedMs} ms`,
  });
  return false;
}
