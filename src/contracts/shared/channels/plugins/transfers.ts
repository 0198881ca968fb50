/** Files that a plugin's sidecar reads or writes through the host, and what a crash left of them elsewhere. */
import type { SidecarResponse } from '../../../plugin-api/sidecars/answers.ts';
import type { SidecarNetworkEndpointBindings } from '../../../plugin-api/sidecars/network-endpoints.ts';
import { isSidecarRequest, type SidecarRequest } from '../../../plugin-api/sidecars/requests.ts';
import { isPluginSidecarSecretLanesWire } from '../../../plugin-api/sidecars/secret-lanes.ts';
import type {
  RemoteStagingLeaving,
  RemoteStagingReconciliation,
  RemoteStagingRetry,
  RemoteStagingRow,
  SidecarTransferSnapshot,
} from '../../../plugin-api/sidecars/transfer-jobs.ts';
import { isIdentifier } from '../../../plugin-api/workers/argument-primitives/primitives.ts';
import {
  isPluginSidecarTransferWireSlots,
  type PluginSidecarTransferWireSlots,
} from '../../../plugin-api/workers/sidecar-transfer.ts';
import { isPluginWorkerRpcValue } from '../../../plugin-api/workers/values.ts';
import { request } from '../channel.ts';
import {
  having,
  isPlainRecord,
  oneOf,
  optional,
  parsedLater,
  text,
  textLike,
  wholeNumber,
  type Check,
} from '../checks.ts';
import { pluginPrincipal as principal, type PluginPrincipal } from '../principal.ts';

const id = text({ min: 1, max: 512 });
const name = having(text(), isIdentifier, 'must be an identifier');
const transfer = textLike(/^[0-9a-f]{48}$/, 'a transfer', 48);
const revision = wholeNumber({ min: 0 });
const slots: Check<PluginSidecarTransferWireSlots> = (value, field) =>
  isPluginSidecarTransferWireSlots(value) ? null : `${field} must be transfer slots`;
const sidecarRequest: Check<SidecarRequest> = (value, field) =>
  isSidecarRequest(value) ? null : `${field} must be a sidecar request`;
const endpoints: Check<SidecarNetworkEndpointBindings> = (value, field) =>
  isPluginSidecarSecretLanesWire({ secrets: {}, networkEndpoints: value })
    ? null
    : `${field} must be endpoints by field`;
const input = having(
  parsedLater<object>(),
  (value) => isPlainRecord(value) && isPluginWorkerRpcValue(value),
  'must be a record of plain data',
);
/** What ends something must work also when the window has just left its project. */
const ending = { binding: 'window' } as const;

type OnTransfer = (transfer: string, principal: PluginPrincipal) => SidecarTransferSnapshot;

export const sidecarTransferChannels = {
  /** One request, with credit URLs in the bound fields of its payload. */
  serviceSidecarTransferCall: request<
    (
      id: string,
      path: string,
      request: SidecarRequest,
      requestId: string,
      transfers: PluginSidecarTransferWireSlots,
      principal: PluginPrincipal,
      networkEndpoints?: SidecarNetworkEndpointBindings,
    ) => SidecarResponse
  >('service:sidecar-transfer-call', [
    id,
    text({ max: 256 }),
    sidecarRequest,
    id,
    slots,
    principal,
    optional(endpoints),
  ]),
  /** A transfer that the manifest declares. It runs once it is started. */
  serviceSidecarTransferCreate: request<
    (
      id: string,
      sidecarId: string,
      operationId: string,
      input: object,
      transfers: PluginSidecarTransferWireSlots,
      principal: PluginPrincipal,
    ) => { readonly transfer: string; readonly revision: number }
  >('service:sidecar-transfer-create', [id, name, name, input, slots, principal]),
  serviceSidecarTransferStart: request<
    (transfer: string, revision: 0, principal: PluginPrincipal) => SidecarTransferSnapshot
  >('service:sidecar-transfer-start', [transfer, oneOf(0), principal]),
  serviceSidecarTransferSnapshot: request<OnTransfer>('service:sidecar-transfer-snapshot', [transfer, principal]),
  /** At once for a revision that is past, else at the next change or after ten seconds. */
  serviceSidecarTransferWatch: request<
    (transfer: string, observedRevision: number, principal: PluginPrincipal) => SidecarTransferSnapshot
  >('service:sidecar-transfer-watch', [transfer, revision, principal]),
  serviceSidecarTransferCancel: request<OnTransfer>('service:sidecar-transfer-cancel', [transfer, principal], ending),
  serviceSidecarTransferClose: request<(transfer: string, principal: PluginPrincipal) => void>(
    'service:sidecar-transfer-close',
    [transfer, principal],
    ending,
  ),
};

/** Uploads that were left unfinished on a storage service. The person settles them; none belongs to a project. */
export const remoteStagingChannels = {
  remoteStagingList: request<() => readonly RemoteStagingRow[]>('core:remote-staging-list', [], ending),
  /** Aborts exactly that upload. */
  remoteStagingRetry: request<(transfer: string) => RemoteStagingRetry>(
    'core:remote-staging-retry',
    [transfer],
    ending,
  ),
  /** Only looks what has become of it. */
  remoteStagingReconcile: request<(transfer: string) => RemoteStagingReconciliation>(
    'core:remote-staging-reconcile',
    [transfer],
    ending,
  ),
  /** The window has asked the person twice: the last argument says so. */
  remoteStagingLeave: request<(transfer: string, confirmation: 'confirmed') => RemoteStagingLeaving>(
    'core:remote-staging-leave',
    [transfer, oneOf('confirmed')],
    ending,
  ),
};
