/** Whether a runtime that was captured for a plugin's container still stands. Asked at every call of the plugin. */
import { observationTurn, recordWatchedObservations } from '../../../../../platform/paths/observations.ts';
import type { FenceObserver } from '../contract.ts';

/** Beside the cache's own reasons, a verdict has others. */
type Observer<Reason extends string> = FenceObserver<Reason | 'installation-mismatch'>;

export interface CapturedRuntimeIdentity<Reason extends string> {
  /** The held generation's directory, or null once it is no longer held. */
  currentDirectory(observer?: Observer<Reason>): string | null;
}

export interface PackageCurrencyPorts<Captured, Reason extends string> {
  readonly installation: (id: string) => string | null | undefined;
  readonly verdict: (
    id: string,
    captured: Captured,
  ) => { readonly runtime: unknown; readonly fenceReason?: Reason | null | undefined };
}

export function capturedPluginRuntimeCurrent<Captured, Reason extends string>(
  id: string,
  captured: Captured,
  installationId: string,
  ports: PackageCurrencyPorts<Captured, Reason>,
  observer?: Observer<Reason>,
): boolean {
  if (ports.installation(id) !== installationId) {
    observer?.('installation-mismatch');
    return false;
  }
  const { runtime, fenceReason } = ports.verdict(id, captured);
  if (runtime) return true;
  if (fenceReason) observer?.(fenceReason);
  return false;
}

/** The same check, answered from memory within a turn, and later while all that it looked at is unchanged. */
export function createCapturedPluginRuntimeCurrent<
  Captured extends CapturedRuntimeIdentity<Reason>,
  Reason extends string = string,
>(
  ports: PackageCurrencyPorts<Captured, Reason>,
): (id: string, captured: Captured, installationId: string, observer?: Observer<Reason>) => boolean {
  const memos = new WeakMap<Captured, { turn: number; installationId: string; stands: () => boolean }>();
  return (id, captured, installationId, observer) => {
    const turn = observationTurn();
    const memo = memos.get(captured);
    if (memo?.installationId === installationId && ports.installation(id) === installationId) {
      if (memo.turn === turn) return true;
      if (memo.stands() && captured.currentDirectory(observer) !== null) {
        memo.turn = turn;
        return true;
      }
    }
    memos.delete(captured);
    const { value, stands } = recordWatchedObservations(() =>
      capturedPluginRuntimeCurrent(id, captured, installationId, ports, observer),
    );
    if (value) memos.set(captured, { turn, installationId, stands });
    return value;
  };
}
