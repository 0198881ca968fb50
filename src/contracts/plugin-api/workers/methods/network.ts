/*
 * Declares the broker rows for HTTP requests, stored grants of an origin, transfers and network
 * tunnels. Each row joins an argument test to a policy and a deadline; no call is carried out
 * here. Shared policy parts are spread into the rows, and a property written later replaces an
 * earlier one. A transfer is created from a scope and an address, and the calls after that name it
 * by its ref, some with a revision as well.
 */
import { isPluginLocalId } from '../../contracts/identity.ts';
import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { httpTransferOptionsOf, scopedHttpOptionsOf } from '../../http/request-options.ts';
import { isPluginHttpResourcePartList, type PluginHttpResourcePart } from '../../http/resource-parts.ts';
import { isWorkerHttpSecretBinding } from '../../secrets/binding-wires.ts';
import { isHttpTransferRef } from '../../secrets/refs.ts';
import { isHttpRequestOptions, MAX_HTTP_URL_LENGTH, MAX_TIMEOUT_MS } from '../argument-primitives/http.ts';
import { isIdentifier } from '../argument-primitives/primitives.ts';
import { argumentList, optional, text, wholeNumber } from '../argument-primitives/shapes.ts';
import { TRANSFER_TUNNEL_ARGUMENTS as ARGUMENTS } from '../argument-primitives/transfers.ts';
import { DIALOG_DEADLINE_MS } from './dialogs.ts';
import { DEFAULT_BROKER_DEADLINE_MS, method } from './row.ts';

/** For a call that waits until something has changed. */
export const WATCH_DEADLINE_MS = 120_000;

/**
 * http.grantOrigin writes its policy out instead of spreading this, and so is not detachable: it
 * needs an ActionContext.
 */
const http = { capability: 'http', detachable: true } as const;
/**
 * The broker waits 30_000 ms longer than the longest time-out a request may have, so that the
 * request can end by its own time-out before the broker gives up on it.
 */
const request = { ...http, deadlineMs: MAX_TIMEOUT_MS + DEFAULT_BROKER_DEADLINE_MS };
/**
 * tunnels.start does not spread this, since it needs a gesture, takes further refs and waits for a
 * person.
 */
const tunnel = { capability: 'network-tunnel', refs: ['NetworkTunnelRef'], detachable: true } as const;
/**
 * Optional for a plain request, but http.cancel requires an identifier, so a request that is to be
 * cancelled must be sent with one. Streams must have theirs from the start.
 */
const requestId = optional(isIdentifier);

/** An origin scope of the manifest, and an address in it. */
const SCOPED = [isPluginLocalId, text(1, MAX_HTTP_URL_LENGTH)] as const;
/**
 * Has no deadline of its own, so http.scopedRequest can spread it after `request` and keep the
 * longer one. Rows that need more kinds of ref repeat `bound.refs`, because a new list replaces
 * the old one whole.
 */
const bound = { ...http, refs: ['SecretRef', 'CapturedSecretRef', 'SecretDraftRef'] } as const;
const transfer = { ...http, refs: ['HttpTransferRef'] } as const;
const transferOptions = optional(httpTransferOptionsOf(isWorkerHttpSecretBinding));
/**
 * Sent with start, claim and watch; snapshot, cancel and close take the ref alone.
 */
const revision = wholeNumber();

/**
 * Fixes the ref test as the second argument, which leaves a guard of one value that argumentList
 * can apply.
 */
function isResourceParts(value: unknown): value is readonly PluginHttpResourcePart[] {
  return isPluginHttpResourcePartList(value, isPluginOpaqueRef);
}

export const network = {
  'http.request': method({ ...request, args: argumentList(isHttpRequestOptions, requestId) }),
  'http.requestResources': method({
    ...request,
    args: argumentList(isHttpRequestOptions, isResourceParts, requestId),
    refs: ['ResourceRef'],
  }),
  'http.cancel': method({ ...http, args: argumentList(isIdentifier) }),
  'http.streamStart': method({ ...http, args: argumentList(isIdentifier, isHttpRequestOptions) }),
  'http.streamCancel': method({ ...http, args: argumentList(isIdentifier) }),

  /** The host puts the plugin's secrets where the manifest says, and takes declared ones out of the answer. */
  'http.scopedRequest': method({
    ...request,
    ...bound,
    args: argumentList(...SCOPED, optional(scopedHttpOptionsOf(isWorkerHttpSecretBinding)), requestId),
  }),
  /** The person is asked first. */
  'http.grantOrigin': method({
    capability: 'http',
    refs: ['ActionContext'],
    args: argumentList(...SCOPED),
    deadlineMs: DIALOG_DEADLINE_MS,
  }),
  'http.revokeOrigin': method({ ...http, args: argumentList(...SCOPED) }),
  /** A download that becomes a resource. It begins with "http.transfer.start", as one to a save target does. */
  'http.download': method({
    ...bound,
    refs: [...bound.refs, 'HttpTransferRef'],
    args: argumentList(...SCOPED, transferOptions),
  }),
  'http.transfer.create': method({
    ...bound,
    refs: [...bound.refs, 'SaveTargetRef', 'HttpTransferRef'],
    args: argumentList(...SCOPED, isPluginOpaqueRef, transferOptions),
  }),
  'http.transfer.start': method({ ...transfer, args: argumentList(isHttpTransferRef, revision) }),
  'http.transfer.claim': method({
    ...transfer,
    refs: ['HttpTransferRef', 'ResourceRef'],
    args: argumentList(isHttpTransferRef, revision),
  }),
  'http.transfer.snapshot': method({ ...transfer, args: argumentList(isHttpTransferRef) }),
  'http.transfer.watch': method({
    ...transfer,
    args: argumentList(isHttpTransferRef, revision),
    deadlineMs: WATCH_DEADLINE_MS,
  }),
  'http.transfer.cancel': method({ ...transfer, args: argumentList(isHttpTransferRef) }),
  'http.transfer.close': method({ ...transfer, args: argumentList(isHttpTransferRef) }),

  /** The person is asked first. */
  'tunnels.start': method({
    args: ARGUMENTS['tunnels.start'],
    capability: 'network-tunnel',
    refs: ['ActionContext', 'NativeEntityRef', 'NetworkTunnelRef'],
    deadlineMs: DIALOG_DEADLINE_MS,
  }),
  'tunnels.watch': method({ ...tunnel, args: ARGUMENTS['tunnels.watch'], deadlineMs: WATCH_DEADLINE_MS }),
  'tunnels.snapshot': method({ ...tunnel, args: ARGUMENTS['tunnels.snapshot'] }),
  'tunnels.stop': method({ ...tunnel, args: ARGUMENTS['tunnels.stop'] }),
  'tunnels.close': method({ ...tunnel, args: ARGUMENTS['tunnels.close'] }),
};
