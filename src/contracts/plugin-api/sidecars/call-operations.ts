/** A declared call of a sidecar: where in its payload the host writes a secret, a resource or a package's root. */
import { isPluginId, isPluginLocalId } from '../contracts/identity.ts';
import { PLUGIN_VALUE_SCHEMA_PROPERTY_RE } from '../contracts/value-schema.ts';
import { pluginSecretPointerIssue } from '../http/placements.ts';
import { firstIssue, isListOfSize, strayMember } from '../native/checks.ts';
import { faultyField, isRepeat } from '../packages/contributions/rows.ts';
import {
  hasOnlyKeys,
  isNonEmptyString,
  isRecord,
  isWholeNumber,
  membersOf,
} from '../workers/argument-primitives/primitives.ts';
import { distinct, listOf, oneOf, optional, textLike, wholeNumber } from '../workers/argument-primitives/shapes.ts';
import { PLUGIN_SIDECAR_CALL_LIMITS as LIMITS, PLUGIN_SIDECAR_RESOURCE_SLOT_MAX_BYTES } from './limits.ts';

export const PLUGIN_SIDECAR_SECRET_SLOT_REF_KINDS = Object.freeze([
  'SecretRef',
  'SecretDraftRef',
  'CapturedSecretRef',
] as const);

export interface PluginSidecarSecretSlot {
  readonly kind: 'secret';
  readonly id: string;
  readonly pointer: string;
  readonly refKinds: readonly (typeof PLUGIN_SIDECAR_SECRET_SLOT_REF_KINDS)[number][];
  readonly secretKind: 'utf8-text' | 'opaque-bytes';
}

export interface PluginSidecarResourceSlot {
  readonly kind: 'resource';
  readonly id: string;
  readonly pointer: string;
  readonly refKinds: readonly ['ResourceRef'];
  readonly maxBytes: number;
}

export interface PluginSidecarPackageRootSlot {
  readonly kind: 'package-root';
  /** Also the member of the payload that gets the path. */
  readonly id: string;
  readonly package: string;
  readonly subpath?: string;
}

export type PluginSidecarBindingSlot =
  | PluginSidecarSecretSlot
  | PluginSidecarResourceSlot
  | PluginSidecarPackageRootSlot;

/** Something in the sidecar that keeps a call's secrets after the call, such as an open connection. */
export interface PluginSidecarSink {
  readonly id: string;
  /** The member of the payload that tells one of them from another. */
  readonly keyPointer: string;
  /** How many may be open at once. Never on a releasing operation. */
  readonly maxLive?: number;
}

export interface PluginSidecarCallOperation {
  readonly id: string;
  readonly mode: 'call';
  /** Absent only beside `releasesSink`. */
  readonly bindingSlots?: readonly PluginSidecarBindingSlot[];
  readonly sink?: PluginSidecarSink;
  readonly releasesSink?: PluginSidecarSink;
}

/** What a request carries as its `operation`; also the name of an event stream. */
export const isSidecarOperationId = textLike(/^[A-Za-z][A-Za-z0-9._:/-]*$/, 128);
export const isPayloadMemberName = textLike(PLUGIN_VALUE_SCHEMA_PROPERTY_RE, 64);

const CALL_FIELDS = ['id', 'mode', 'bindingSlots', 'sink', 'releasesSink'];
const TEXT_SLOT_FIELDS = ['kind', 'id', 'pointer', 'refKinds'];

const isSecretRefKinds = distinct(
  listOf(oneOf(...PLUGIN_SIDECAR_SECRET_SLOT_REF_KINDS), 1, PLUGIN_SIDECAR_SECRET_SLOT_REF_KINDS.length),
);
const isResourceRefKinds = listOf(oneOf('ResourceRef'), 1, 1);
const RELEASING_SINK = {
  id: isPluginLocalId,
  keyPointer: (value: unknown) => pluginSecretPointerIssue(value) === null,
};
const SINK = { ...RELEASING_SINK, maxLive: optional(wholeNumber(1, LIMITS.liveSinks)) };

/** Null, or the member at fault. */
export function sinkIssue(sink: unknown, releasing: boolean): string | null {
  return isRecord(sink) ? faultyField(sink, releasing ? RELEASING_SINK : SINK) : 'sink';
}

/** True for anything but a path of plain names below a root. */
export function literalSubpathIssue(value: unknown): boolean {
  if (!isNonEmptyString(value, LIMITS.subpathLength) || /^[A-Za-z]:/.test(value)) return true;
  return value.split(/[\\/]/).some((segment) => ['', '.', '..'].includes(segment));
}

/** Of a slot of the kind "secret" or "resource". */
export function textSlotIssue(value: unknown): string | null {
  const slot = membersOf(value);
  const { kind, id, pointer, refKinds, secretKind, maxBytes } = slot;
  if (kind === 'secret') {
    if (!hasOnlyKeys(slot, [...TEXT_SLOT_FIELDS, 'secretKind'])) return 'bindingSlots';
    if (!isSecretRefKinds(refKinds)) return 'bindingSlots.refKinds';
    if (secretKind !== 'utf8-text' && secretKind !== 'opaque-bytes') return 'bindingSlots.secretKind';
  } else {
    if (kind !== 'resource' || !hasOnlyKeys(slot, [...TEXT_SLOT_FIELDS, 'maxBytes'])) return 'bindingSlots';
    if (!isResourceRefKinds(refKinds)) return 'bindingSlots.refKinds';
    if (!isWholeNumber(maxBytes, 1, PLUGIN_SIDECAR_RESOURCE_SLOT_MAX_BYTES)) return 'bindingSlots.maxBytes';
  }
  if (!isPayloadMemberName(id)) return 'bindingSlots';
  return pluginSecretPointerIssue(pointer) === null ? null : 'bindingSlots.pointer';
}

/** Null, or the path of the member at fault. */
export function pluginSidecarCallOperationIssue(operation: unknown): string | null {
  if (!isRecord(operation)) return 'operation';
  const stray = strayMember(operation, CALL_FIELDS);
  if (stray !== null) return stray;
  const { id, mode, bindingSlots, sink, releasesSink } = operation;
  if (!isSidecarOperationId(id)) return 'id';
  if (mode !== 'call') return 'mode';
  if (releasesSink !== undefined) {
    return sinkIssue(releasesSink, true) === null && bindingSlots === undefined && sink === undefined
      ? null
      : 'releasesSink';
  }
  if (!isListOfSize(bindingSlots, 1, LIMITS.slots)) return 'bindingSlots';
  const issue = slotsIssue(bindingSlots);
  if (issue !== null || sink === undefined) return issue;
  const holdsText = bindingSlots.some((slot) => membersOf(slot)['kind'] !== 'package-root');
  return sinkIssue(sink, false) === null && holdsText ? null : 'sink';
}

function slotsIssue(slots: readonly unknown[]): string | null {
  const ids = new Set<unknown>();
  const pointers: string[] = [];
  const roots = new Set<unknown>();
  const issue = firstIssue(slots, (value) => {
    const slot = membersOf(value);
    const { kind, id, subpath } = slot;
    if (kind === 'secret' || kind === 'resource') {
      const malformed = textSlotIssue(slot) ?? (isRepeat(ids, id) ? 'bindingSlots' : null);
      if (malformed !== null) return malformed;
      const pointer = `${slot['pointer'] as string}/`;
      if (pointers.some((other) => other.startsWith(pointer) || pointer.startsWith(other)))
        return 'bindingSlots.pointer';
      pointers.push(pointer);
      return null;
    }
    const isWhole = kind === 'package-root' && hasOnlyKeys(slot, ['kind', 'id', 'package', 'subpath']);
    if (!isWhole || !isPayloadMemberName(id) || isRepeat(ids, id)) return 'bindingSlots';
    roots.add(id);
    if (!isPluginId(slot['package'])) return 'bindingSlots.package';
    return subpath !== undefined && literalSubpathIssue(subpath) ? 'bindingSlots.subpath' : null;
  });
  return issue ?? (pointers.some((pointer) => roots.has(pointer.split('/')[1])) ? 'bindingSlots.pointer' : null);
}

/** The managed package that a "package-root" slot names; null for any other slot. */
export function pluginSidecarPackageRootPackage(slot: unknown): string | null {
  const { kind, package: name } = membersOf(slot);
  return kind === 'package-root' && typeof name === 'string' ? name : null;
}
