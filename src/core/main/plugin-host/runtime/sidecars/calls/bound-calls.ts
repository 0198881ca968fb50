/** A plugin's call of its sidecar: what it binds is filled in, and what then stands in it is judged. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { readJsonPointer } from '#contracts/plugin-api/secrets/json-pointer.ts';
import type { SidecarResponse } from '#contracts/plugin-api/sidecars/answers.ts';
import type { PluginSidecarSink } from '#contracts/plugin-api/sidecars/call-operations.ts';
import {
  admittedPluginSidecarById,
  admittedPluginSidecarCallById,
} from '#contracts/plugin-api/sidecars/declarations.ts';
import { parseJsonObject } from '#contracts/plugin-api/sidecars/json-object.ts';
import { PLUGIN_SIDECAR_CALL_LIMITS } from '#contracts/plugin-api/sidecars/limits.ts';
import { fillSidecarNetworkEndpoints, type SidecarEndpoint } from '#contracts/plugin-api/sidecars/network-endpoints.ts';
import { isPrivateSidecarOperation } from '#contracts/plugin-api/sidecars/private-controls.ts';
import { sidecarRequestEffect } from '#contracts/plugin-api/sidecars/read-calls.ts';
import type { SidecarRequest } from '#contracts/plugin-api/sidecars/requests.ts';
import type { PluginSidecarSecretLanesWire } from '#contracts/plugin-api/sidecars/secret-lanes.ts';
import type { NativeNetworkSidecarRow } from '#core/shared/plugin-api/native/network-catalogues.ts';
import { assertNativeSidecarNetwork } from '#core/shared/plugin-api/native/target-admission.ts';
import type { PackageRootBinding } from '../../../packages/leases/package-authority.ts';
import type { LeasedPackage } from '../../../packages/leases/package-leases.ts';
import { fillSidecarPackageRoots } from '../../../packages/leases/sidecar-package-roots.ts';
import type { ServiceCaller, ServiceRecord } from '../contract.ts';
import type { ServiceProcessManager } from '../manager.ts';
import { sidecarError } from './proxy.ts';
import { fillSidecarSecrets, type ResolveSidecarBinding } from './secret-slots.ts';

/** All for the calling plugin in its window. */
export interface SidecarCallPorts {
  readonly services: ServiceProcessManager;
  readonly manifest: unknown;
  readonly networkCatalogue: readonly NativeNetworkSidecarRow[];
  readonly resolvePackage: (lease: unknown, binding: PackageRootBinding) => LeasedPackage;
  readonly resolveBinding: ResolveSidecarBinding;
  /** Absent where the window fills in the endpoints of tunnels itself. */
  readonly resolveEndpoint: ((handle: PluginRef) => Promise<SidecarEndpoint>) | undefined;
  /**
   * Called as the last step of filling, just before the request is sent, so it also counts a call
   * whose sending then fails.
   */
  readonly onDispatchedEffect: () => void;
}

export interface SidecarCall {
  readonly id: string;
  readonly path: string;
  readonly request: SidecarRequest;
  readonly requestId: string;
  readonly lanes: Partial<PluginSidecarSecretLanesWire>;
}

/** What each sidecar has open that keeps a call's secrets, by `sinkName`. */
const openSinks = new WeakMap<ServiceRecord, Set<string>>();

/**
 * The NUL ends the id, so a search for `log\0` does not find the sinks of `log2`. The key is kept
 * as JSON, which tells the text "1" from the number 1; a missing key counts as null.
 */
function sinkName({ id, keyPointer }: PluginSidecarSink, payload: unknown): string {
  return `${id}\0${JSON.stringify(readJsonPointer(payload, keyPointer) ?? null)}`;
}

function noEndpoints(): never {
  throw new Error('sidecar_endpoint_binding_invalid: no service handles here');
}

/**
 * Runs one call in three stages: it looks up the record and the declared operation, hands `fill`
 * to the proxy, and settles the sinks from the answer. The proxy runs `fill` once the request is
 * registered and the sidecar is ready, so a cancel can take effect while bindings are being
 * resolved.
 */
export async function callSidecar(
  ports: SidecarCallPorts,
  caller: ServiceCaller,
  call: SidecarCall,
): Promise<SidecarResponse> {
  const { services, manifest, resolveEndpoint } = ports;
  const { page, pluginId } = caller;
  const { id, path, requestId, lanes } = call;
  const record = services.owned(page, id, pluginId);
  if (!record) throw sidecarError('sidecar_unavailable');
  // Read from the body as the plugin sent it. Sink names thus come from the plugin's own payload,
  // and opening and releasing calls agree on them. Without a body there is no name, and so no
  // declared operation and no sink.
  const { operation: name, payload } = parseJsonObject(call.request.body) ?? {};
  if (isPrivateSidecarOperation(name)) throw sidecarError('sidecar_private_control');
  const sidecarId = record.declared?.sidecarId ?? '';
  const operation = typeof name === 'string' ? admittedPluginSidecarCallById(manifest, sidecarId, name) : undefined;
  // Calls that overlap on one record share this set, so each sees the sinks that the others have
  // opened.
  const sinks = openSinks.get(record) ?? new Set<string>();
  openSinks.set(record, sinks);
  // Set only when this call added the key. A refused call that named a sink already open must not
  // close it for the call that opened it.
  let opened: string | undefined;

  function openSink(sink: PluginSidecarSink, secrets: readonly string[]): void {
    const key = sinkName(sink, payload);
    // The call's own key is left out, so opening the same sink again takes no second place. With
    // `maxLive` 2 and sinks a and b open, b again finds one other and passes, while c finds two
    // and is refused.
    const live = [...sinks].filter((other) => other !== key && other.startsWith(`${sink.id}\0`));
    if (live.length >= (sink.maxLive ?? PLUGIN_SIDECAR_CALL_LIMITS.liveSinks))
      throw sidecarError('sidecar_sink_capacity');
    if (!sinks.has(key)) opened = key;
    sinks.add(key);
    record?.redaction.keep(key, secrets);
  }

  // Package roots come first, then endpoints, then secrets, each working on the body that the step
  // before it left.
  const fill = async (given: SidecarRequest, signal: AbortSignal): Promise<SidecarRequest> => {
    const resolve = ports.resolvePackage;
    let request = fillSidecarPackageRoots({
      bindings: lanes.packageRoots,
      request: given,
      sidecarId,
      manifest,
      resolve,
    });
    const isHostFilled = resolveEndpoint !== undefined;
    request = await fillSidecarNetworkEndpoints(
      request,
      lanes.networkEndpoints,
      resolveEndpoint ?? noEndpoints,
      isHostFilled,
    );
    const filled =
      lanes.secrets && (await fillSidecarSecrets(request.body, lanes.secrets, operation, ports.resolveBinding));
    if (filled) request = { ...request, body: filled.body };
    // Time has passed in the awaits above, so the caller is checked again. Nothing below awaits,
    // so what is checked here still holds when the request is returned.
    caller.assertCurrent();
    // A call that never leaves must not hold the place of a sink.
    signal.throwIfAborted();
    // Judges the filled body, with the endpoints in it. It stands before the redaction and the
    // sink, so a refused call leaves nothing in either.
    assertNativeSidecarNetwork(pluginId, sidecarId || null, record.profile, request.body, ports.networkCatalogue);
    // Must be done before the request leaves, since an answer may repeat a secret.
    for (const secret of filled?.secrets ?? []) record.redaction.add(secret);
    if (filled && operation?.sink) openSink(operation.sink, filled.secrets);
    const readCalls = admittedPluginSidecarById(manifest, sidecarId)?.readCalls;
    if (sidecarRequestEffect(readCalls, path, given) !== 'read') ports.onDispatchedEffect();
    return request;
  };

  // A call without an answer may have opened its sink all the same, so that stays until it is released.
  const response = await services.sidecarRequest(page, id, pluginId, path, call.request, requestId, fill);
  const released = operation?.releasesSink && sinkName(operation.releasesSink, payload);
  // A sidecar can refuse with a good status and `ok: false` in its body. A body that is no JSON
  // object counts as refused only by its status.
  const isRefused = (): boolean => !response.ok || parseJsonObject(response.body)?.['ok'] === false;
  // A releasing call closes its sink on any answer; an opening call closes its own only when it
  // was refused.
  const closed = released ?? (opened !== undefined && isRefused() ? opened : undefined);
  // `delete` is true only for a key that was still there, so the secrets of one sink are let go
  // once even when two releases overlap.
  if (closed !== undefined && sinks.delete(closed)) record.redaction.letGo(closed);
  return response;
}
