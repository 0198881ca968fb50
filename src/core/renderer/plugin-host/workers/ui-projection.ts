/*
 * Gathers a worker's runtime, control and authority objects into one frozen view. The fixed parts
 * are copied as references at capture, while the turn and the deadline are looked up at each read.
 */
import type { PluginWorkerAuthority, PluginWorkerPorts } from './request.ts';

export interface PluginWorkerUiProjection<Runtime, Control, Turn> extends Pick<
  PluginWorkerAuthority,
  'actions' | 'scopes' | 'refs'
> {
  readonly runtime: Runtime;
  readonly control: Control;
  readonly delegatedTunnels: PluginWorkerPorts['delegatedTunnels'];
  readonly lifecycleTurn: Turn | undefined;
  readonly activationDeadlineAt: number;
}

/** What a request of the host's sees of one running worker. Turn and deadline follow the worker's phase. */
export function capturePluginWorkerUiProjection<
  Runtime extends { readonly activationDeadlineAt?: number | undefined },
  Control,
  Turn,
>(
  runtime: Runtime,
  control: Control,
  { actions, scopes, refs, delegatedTunnels }: PluginWorkerAuthority & PluginWorkerPorts,
  phase: { readonly turn?: Turn | undefined; readonly readyDeadlineAt?: number | undefined },
): PluginWorkerUiProjection<Runtime, Control, Turn> {
  return Object.freeze({
    runtime,
    control,
    actions,
    scopes,
    refs,
    delegatedTunnels,
    // A getter, because freezing fixes the properties but not what a getter returns; a plain
    // property would keep the turn of the moment of capture.
    get lifecycleTurn() {
      return phase.turn;
    },
    get activationDeadlineAt() {
      // The phase's deadline wins, then the runtime's. With neither, Infinity means no limit, so
      // callers can compare without a check for undefined.
      return phase.readyDeadlineAt ?? runtime.activationDeadlineAt ?? Infinity;
    },
  });
}
