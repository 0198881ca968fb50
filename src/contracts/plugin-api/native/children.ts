/** Native programs that the host starts for a sidecar, which must not start any itself. */
import { sha256Hex } from '../../shared/json/sha256.ts';
import { canonicalJson } from '../contracts/canonical-json.ts';
import { asText } from '../contracts/own.ts';
import { isRepeat } from '../packages/contributions/rows.ts';
import { manifestProperty, manifestRows } from '../packages/manifest-reading.ts';
import { isSidecarOperationId } from '../sidecars/call-operations.ts';
import { hasOnlyKeys, isRecord, isWholeNumber } from '../workers/argument-primitives/primitives.ts';
import { distinct, listOf, oneOf, textLike } from '../workers/argument-primitives/shapes.ts';
import { below, firstIssue, isListOfSize } from './checks.ts';
import { NATIVE_LOCAL_ID_RE } from './names.ts';

/**
 * The sizes hang together: 8 MiB of waiting bytes are room for 16 frames of the largest size, 512
 * KiB.
 */
export const PLUGIN_NATIVE_CHILD_LIMITS = Object.freeze({
  /** Of one list of a protocol. */
  methods: 64,
  /** Calls that wait for their answer at one time. */
  maxCalls: 256,
  slotsPerSidecar: 4,
  sidecarOperations: 16,
  helperClasses: 16,
  maxInstances: 8,
  /** Half a sidecar's frame, so that one fits with its envelope. */
  frameBytes: 512 * 1024,
  /** A Content-Length header block, before its end is found. */
  headerBytes: 4096,
  /** Judged in one direction and not yet delivered. */
  pendingBytes: 8 * 1024 * 1024,
});
const LIMITS = PLUGIN_NATIVE_CHILD_LIMITS;

export const PLUGIN_NATIVE_CHILD_LIFETIMES = Object.freeze(['sidecar', 'call'] as const);
export const PLUGIN_NATIVE_CHILD_FRAMINGS = Object.freeze(['json-lines-rpc', 'content-length-rpc'] as const);

export interface PluginNativeChildProtocol {
  readonly framing: (typeof PLUGIN_NATIVE_CHILD_FRAMINGS)[number];
  /** What the sidecar may send. */
  readonly requests: readonly string[];
  /** What the child may send unasked. */
  readonly events?: readonly string[];
  /** Requests that come first, in this order. */
  readonly handshake?: readonly string[];
  /**
   * From 1 to 256; what counts against it is a request without an answer, not the requests sent in
   * all.
   */
  readonly maxCalls: number;
}

export interface PluginNativeChildSlot {
  readonly id: string;
  readonly kind: 'native-child';
  readonly tool: string;
  readonly operation: string;
  readonly sidecarOperationIds: readonly string[];
  readonly helperClasses: readonly string[];
  readonly lifetime: (typeof PLUGIN_NATIVE_CHILD_LIFETIMES)[number];
  /**
   * Exactly 1 where the lifetime is 'sidecar', and 1 to 8 where it is 'call'.
   */
  readonly maxInstances: number;
  readonly protocol: PluginNativeChildProtocol;
  /**
   * Must equal the digest computed from `protocol`, so an edit of the protocol in a manifest has
   * to come with a new digest.
   */
  readonly protocolContractDigest: string;
}

/**
 * A key outside this list makes the protocol invalid. A new member belongs here and in the content
 * of the digest, or else a change to it would leave the digest as it was.
 */
const PROTOCOL_FIELDS = ['framing', 'requests', 'events', 'handshake', 'maxCalls'];
const SLOT_FIELDS = [
  'id',
  'kind',
  'tool',
  'operation',
  'sidecarOperationIds',
  'helperClasses',
  'lifetime',
  'maxInstances',
  'protocol',
  'protocolContractDigest',
];

const isChildId = textLike(NATIVE_LOCAL_ID_RE, 64);
const isFraming = oneOf(...PLUGIN_NATIVE_CHILD_FRAMINGS);
const isLifetime = oneOf(...PLUGIN_NATIVE_CHILD_LIFETIMES);
/**
 * Names such as `usage/read` pass, and a repeated name fails the whole list. An empty list passes
 * here, and `methodListIssue` decides whether that will do.
 */
const isMethodList = distinct(listOf(textLike(/^[A-Za-z$][\w$./-]*$/, 128), 0, LIMITS.methods));
const areOperationIds = distinct(listOf(isSidecarOperationId, 1, LIMITS.sidecarOperations));
const areHelperClasses = distinct(listOf(textLike(/^[a-z][a-z0-9-]*$/, 64), 1, LIMITS.helperClasses));

/**
 * Gives back `name` itself as the issue, so callers pass the path that the message should show.
 */
export function methodListIssue(value: unknown, name: string, { allowEmpty = false } = {}): string | null {
  return isMethodList(value) && (allowEmpty || value.length > 0) ? null : name;
}

export function pluginNativeChildProtocolIssue(protocol: unknown): string | null {
  if (!isRecord(protocol) || !hasOnlyKeys(protocol, PROTOCOL_FIELDS)) return 'protocol';
  // Absent events and handshake are judged as empty lists. The defaults don't stand in for null,
  // which fails as no list.
  const { framing, requests, events = [], handshake = [], maxCalls } = protocol;
  if (!isFraming(framing)) return 'protocol.framing';
  const issue =
    methodListIssue(requests, 'protocol.requests') ??
    methodListIssue(events, 'protocol.events', { allowEmpty: true }) ??
    methodListIssue(handshake, 'protocol.handshake', { allowEmpty: true });
  if (issue !== null) return issue;
  // The casts hold because both lists have passed by now. A handshake of `login` fails where the
  // requests are `initialize` and `usage/read`, since the sidecar could not send it.
  if (!(handshake as string[]).every((method) => (requests as string[]).includes(method))) return 'protocol.handshake';
  return isWholeNumber(maxCalls, 1, LIMITS.maxCalls) ? null : 'protocol.maxCalls';
}

/** Of a valid protocol. The order of its handshake counts, that of its other lists doesn't. */
export function pluginNativeChildProtocolDigest({
  framing,
  requests,
  events = [],
  handshake = [],
  maxCalls,
}: PluginNativeChildProtocol): string {
  // Sorted copies let two protocols that differ just in the order of requests or events share a
  // digest, and leave the given lists untouched. Absent events and an empty list give the same
  // digest too. Any change to this shape or to the format tag changes the digests that manifests
  // already carry.
  const content = {
    format: 'vorn-native-child-protocol@1',
    framing,
    requests: requests.toSorted(),
    events: events.toSorted(),
    handshake,
    maxCalls,
  };
  return `sha256:${sha256Hex(canonicalJson(content))}`;
}

/** Null, or the path of the member at fault. `operationIds` are the sidecar's own, where they are known. */
export function pluginSidecarNativeChildrenIssue(
  value: unknown,
  operationIds: ReadonlySet<string> | null = null,
): string | null {
  // A sidecar without children leaves the member out; an empty list is refused by the next check.
  if (value === undefined) return null;
  if (!isListOfSize(value, 1, LIMITS.slotsPerSidecar)) return 'nativeChildren';
  // Both sets live across all slots of the sidecar, since an id or a program may occur once in the
  // whole list.
  const ids = new Set<string>();
  const programs = new Set<string>();
  const issue = firstIssue(value, (slot) => {
    if (!isRecord(slot) || !hasOnlyKeys(slot, SLOT_FIELDS)) return 'slot';
    const { id, kind, tool, operation, sidecarOperationIds: served, lifetime, protocol } = slot;
    if (!isChildId(id) || isRepeat(ids, id)) return 'id';
    if (kind !== 'native-child') return 'kind';
    if (!isChildId(tool)) return 'tool';
    // The pair is the key, so one tool may serve two slots through different operations. Neither
    // id can hold a slash, so `a/b` stands for one pair alone.
    if (!isChildId(operation) || isRepeat(programs, `${tool}/${operation}`)) return 'operation';
    // Where the sidecar's operations aren't known, `?.` gives undefined, which is not false, so
    // the names are then judged by their form alone.
    if (!areOperationIds(served) || served.some((name) => operationIds?.has(name) === false))
      return 'sidecarOperationIds';
    if (!areHelperClasses(slot['helperClasses'])) return 'helperClasses';
    if (!isLifetime(lifetime)) return 'lifetime';
    if (!isWholeNumber(slot['maxInstances'], 1, lifetime === 'sidecar' ? 1 : LIMITS.maxInstances))
      return 'maxInstances';
    // This has to come before the digest, which sorts the lists and would throw on a protocol
    // whose requests are no list.
    const malformed = pluginNativeChildProtocolIssue(protocol);
    if (malformed !== null) return malformed;
    return slot['protocolContractDigest'] === pluginNativeChildProtocolDigest(protocol as PluginNativeChildProtocol)
      ? null
      : 'protocolContractDigest';
  });
  return below('nativeChildren', issue);
}

/** Null, or a sentence about the first slot without its child operation, or child operation without a slot. */
export function pluginNativeChildrenCatalogueIssue(manifest: unknown): string | null {
  const operations = manifestProperty(manifestProperty(manifest, 'nativeOperations'), 'operations');
  // Rows of other kinds are left out, so a slot that names an ordinary operation of the same tool
  // counts as having no child operation.
  const children = manifestRows(operations).filter(({ kind }) => kind === 'child');
  const slots = manifestRows(manifestProperty(manifest, 'sidecars')).flatMap(({ nativeChildren }) =>
    manifestRows(nativeChildren),
  );
  // The slot's `operation` is compared with the child's `id`: a slot with tool `t` and operation
  // `serve` needs the child row with tool `t` and id `serve`.
  const hosts = (slot: (typeof slots)[number], child: (typeof children)[number]) =>
    slot['tool'] === child['tool'] && slot['operation'] === child['id'];
  // Slots are judged first, so a manifest with faults on both sides reports the slot.
  const empty = slots.find((slot) => !children.some((child) => hosts(slot, child)));
  if (empty)
    return `native-child ${asText(empty['id'])}: no child operation ${asText(empty['tool'])}/${asText(empty['operation'])}`;
  const orphan = children.find((child) => !slots.some((slot) => hosts(slot, child)));
  return orphan ? `operation ${asText(orphan['id'])}: a child operation no sidecar slot hosts` : null;
}
