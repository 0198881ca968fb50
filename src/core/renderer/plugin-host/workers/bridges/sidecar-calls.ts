/** A call to a running sidecar. Its address and its token stay in the host. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { SidecarResponse } from '#contracts/plugin-api/sidecars/answers.ts';
import { admittedPluginSidecarTransferById } from '#contracts/plugin-api/sidecars/declarations.ts';
import {
  fillSidecarNetworkEndpoints,
  type SidecarEndpoint,
  type SidecarNetworkEndpointBindings,
} from '#contracts/plugin-api/sidecars/network-endpoints.ts';
import type { SidecarRequest } from '#contracts/plugin-api/sidecars/requests.ts';
import type { PluginMethodArguments } from '#contracts/plugin-api/workers/methods/table.ts';
import { endQuietly } from '../../api/facades/contract.ts';
import type { PluginRefRegistry } from '../../api/ref-registry.ts';
import { resolveBindings, type SecretDraftPorts } from './draft-bindings.ts';
import { assertOutputView, type LiveViews } from './native-output.ts';
import type { WorkerProcessBridge } from './process-bridge.ts';
import type { OutputReservation } from './protected-texts.ts';
import { adoptSensitiveSidecarAnswer, sidecarSensitiveRows } from './sidecar-replies.ts';
import { forwardSidecarTransferBindings, sidecarOperationOf, type ForwardedTransfers } from './transfer-slots.ts';

export type SidecarEndpointResolver = (handle: PluginRef) => Promise<SidecarEndpoint>;

/**
 * The part of a process ref's payload that these calls read. Without a sidecar id, a call is
 * neither refused as a transfer nor given sensitive rows.
 */
export interface ProcessPayload {
  readonly sidecarId: string | undefined;
}

export interface SidecarCallInput {
  readonly manifest: unknown;
  readonly registry: PluginRefRegistry;
  readonly processes: Pick<WorkerProcessBridge, 'sidecarCall' | 'sidecarCancel'>;
  readonly args: PluginMethodArguments<'process.sidecarCall'>;
  /**
   * Used only when the bindings name network endpoints and the host doesn't fill them. In that
   * case a missing resolver makes the call fail.
   */
  readonly endpoints?: SidecarEndpointResolver | undefined;
  /** The host fills the endpoints. */
  readonly mainEndpoints?: boolean | undefined;
  readonly secrets?: SecretDraftPorts | undefined;
  readonly views?: LiveViews | undefined;
  readonly signal?: AbortSignal | undefined;
  readonly closePicked: (picked: PluginRef) => unknown;
}

export async function fillSidecarNetworkEndpointBindings(
  request: SidecarRequest,
  bindings: { readonly networkEndpoints?: SidecarNetworkEndpointBindings | undefined } | undefined,
  endpoints: SidecarEndpointResolver | undefined,
): Promise<SidecarRequest> {
  // A request that binds no endpoints comes back as it is, so a caller without a resolver can
  // still make plain calls.
  if (!bindings?.networkEndpoints) return request;
  if (!endpoints) throw new Error('sidecar_endpoint_binding_invalid: no service handles here');
  return fillSidecarNetworkEndpoints(request, bindings.networkEndpoints, endpoints);
}

/** A declared transfer has a size limit and a journal, which only its job keeps. */
export function assertSidecarTransferUsesJob(
  manifest: unknown,
  sidecarId: string | undefined,
  body: string | undefined,
): void {
  // The operation is read from the request's JSON body. A body that is no JSON, or whose operation
  // is no string, names no declared transfer and passes.
  const operation = sidecarOperationOf(body);
  if (sidecarId === undefined || operation === undefined) return;
  if (admittedPluginSidecarTransferById(manifest, sidecarId, operation)) {
    throw new Error(`sidecar_transfer_job_required: ${operation} runs only as a transfer job`);
  }
}

/**
 * Everything that can refuse the call comes first: the transfer rule, the endpoints, the secrets
 * and the output view. Then the transfer sources are forwarded, the sidecar is called, and the
 * sensitive texts of its answer are replaced by refs. Whatever is held for the call is let go in
 * the finally block.
 */
export async function callWorkerSidecar(input: SidecarCallInput): Promise<SidecarResponse> {
  const { manifest, registry, processes, mainEndpoints, views, signal } = input;
  const [ref, path, given, requestId, bindings] = input.args;
  const { handle, payload } = registry.resolve<ProcessPayload>('ProcessRef', ref);
  const { sidecarId } = payload;
  assertSidecarTransferUsesJob(manifest, sidecarId, given.body);
  // When the host fills the endpoints, the request goes on unfilled and its endpoint bindings
  // travel beside it in the call's last argument.
  const request = mainEndpoints ? given : await fillSidecarNetworkEndpointBindings(given, bindings, input.endpoints);
  // Filling the endpoints can take time. A signal that was aborted meanwhile fires no further
  // event, so the listener added below would never hear of it.
  signal?.throwIfAborted();
  if (bindings?.secrets && !input.secrets) throw new Error('sidecar_secret_binding_undeclared');
  const secrets = input.secrets && resolveBindings(input.secrets, bindings?.secrets);
  const rows = sidecarSensitiveRows(manifest, sidecarId, sidecarOperationOf(request.body));
  let output: OutputReservation | undefined;
  // One ref is reserved for each sensitive row before the sidecar is asked: three matching rows
  // reserve three. With no such row, no output view is needed.
  if (rows.length > 0) {
    const viewId = bindings?.outputView;
    assertOutputView(viewId, views);
    output = { viewId, reservation: registry.reserve('SensitiveTextRef', rows.length) };
  }
  // An abort asks the host to cancel by request id. The call itself is still awaited, so the
  // cleanup below runs only once it has settled.
  const cancel = (): void => void endQuietly(() => processes.sidecarCancel(handle, requestId));
  signal?.addEventListener('abort', cancel, { once: true });
  let forwarded: ForwardedTransfers | null = null;
  try {
    // This stands inside the try because it can throw, and the listener and the reservation must
    // then still be cleaned up. Nothing is spent in that case, as forwarded is still null.
    forwarded = forwardSidecarTransferBindings(registry, bindings, { sidecarId, body: request.body });
    const answer = await processes.sidecarCall(handle, path, request, requestId, {
      transfers: forwarded?.transfers,
      packageRoots: bindings?.packageRoots,
      secrets,
      networkEndpoints: mainEndpoints ? bindings?.networkEndpoints : undefined,
    });
    if (!output) return answer;
    // The view is checked a second time, since it may have gone while the sidecar was working.
    assertOutputView(output.viewId, views);
    return adoptSensitiveSidecarAnswer(rows, registry, output, answer);
  } finally {
    signal?.removeEventListener('abort', cancel);
    output?.reservation.cancel();
    // The sources are spent even when the sidecar call failed, so a source held by this window
    // serves one call.
    forwarded?.spend(input.closePicked);
  }
}
