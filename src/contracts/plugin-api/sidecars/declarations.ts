/** The manifest's "sidecars": long-running processes that a plugin starts beside its worker, and their look-ups. */
import { freezeTree } from '../contracts/freeze-tree.ts';
import { asText } from '../contracts/own.ts';
import type { PluginNativeChildSlot } from '../native/children.ts';
import type { PluginSidecarPlatformEntry } from '../packages/artifacts/sidecar-entries.ts';
import {
  manifestProperty,
  manifestRows,
  manifestValues,
  type PluginManifestRecord,
} from '../packages/manifest-reading.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';
import { pluginSidecarCallOperationIssue, type PluginSidecarCallOperation } from './call-operations.ts';
import type { PluginSidecarClassificationRow } from './classification.ts';
import type { PluginSidecarReadCall } from './read-calls.ts';
import { pluginSidecarTransferOperationIssue, type PluginSidecarTransferOperation } from './transfer-operations.ts';

/** Requests to a loopback listener; one JSON object a line, judged by the host; or streams that it doesn't read. */
export const PLUGIN_SIDECAR_TRANSPORTS = Object.freeze(['loopback-http', 'framed-stdio', 'stdio'] as const);

export const PLUGIN_SIDECAR_LISTS = Object.freeze([
  'operations',
  'platformEntries',
  'classification',
  'nativeChildren',
  'readCalls',
]);

export type PluginSidecarOperation = PluginSidecarCallOperation | PluginSidecarTransferOperation;

export interface PluginSidecar {
  readonly id: string;
  /** The script, as a path in the package. */
  readonly entry: string;
  readonly transport: (typeof PLUGIN_SIDECAR_TRANSPORTS)[number];
  readonly operations?: readonly PluginSidecarOperation[];
  readonly platformEntries?: readonly PluginSidecarPlatformEntry[];
  readonly classification?: readonly PluginSidecarClassificationRow[];
  readonly nativeChildren?: readonly PluginNativeChildSlot[];
  readonly readCalls?: readonly PluginSidecarReadCall[];
}

export function isFramedPluginSidecar(sidecar: { readonly transport?: unknown }): boolean {
  return sidecar.transport === 'framed-stdio';
}

/** A copy that shares nothing with the value and can't be changed. */
export function frozenSidecarCopy<Value>(value: Value): Value {
  return freezeTree(structuredClone(value));
}

function sidecarRows(manifest: unknown): PluginManifestRecord[] {
  return manifestRows(manifestProperty(manifest, 'sidecars')).filter(
    ({ id, entry }) => typeof id === 'string' && typeof entry === 'string',
  );
}

function projected(row: PluginManifestRecord): PluginSidecar {
  const lists = PLUGIN_SIDECAR_LISTS.filter((name) => Array.isArray(row[name])).map((name) => [name, row[name]]);
  return frozenSidecarCopy({
    id: row['id'],
    entry: row['entry'],
    transport: asText(row['transport']),
    ...Object.fromEntries(lists),
  });
}

/** Copies that no later change of the manifest reaches. Their type holds for a manifest that has passed its rules. */
export function pluginSidecars(manifest: unknown): readonly PluginSidecar[] {
  return Object.freeze(sidecarRows(manifest).map(projected));
}

/** The row as it is written. */
export function pluginSidecarById(manifest: unknown, sidecarId: string): PluginManifestRecord | undefined {
  return sidecarRows(manifest).find(({ id }) => id === sidecarId);
}

export function admittedPluginSidecarById(manifest: unknown, sidecarId: string): PluginSidecar | undefined {
  const row = pluginSidecarById(manifest, sidecarId);
  return row && projected(row);
}

/** The operation as it is written, unchecked. */
export function rawSidecarOperationById(
  manifest: unknown,
  sidecarId: string,
  operationId: string,
): PluginManifestRecord | undefined {
  for (const operation of manifestValues(pluginSidecarById(manifest, sidecarId)?.['operations'])) {
    if (operation === null || operation === undefined) throw new Error('A sidecar operation must carry an id');
    if (isRecord(operation) && operation['id'] === operationId) return operation;
  }
  return undefined;
}

export function admittedPluginSidecarCallById(
  manifest: unknown,
  sidecarId: string,
  operationId: string,
): PluginSidecarCallOperation | undefined {
  const operation: unknown = rawSidecarOperationById(manifest, sidecarId, operationId);
  return pluginSidecarCallOperationIssue(operation) === null
    ? frozenSidecarCopy(operation as PluginSidecarCallOperation)
    : undefined;
}

export function admittedPluginSidecarTransferById(
  manifest: unknown,
  sidecarId: string,
  operationId: string,
): PluginSidecarTransferOperation | undefined {
  const operation: unknown = rawSidecarOperationById(manifest, sidecarId, operationId);
  return pluginSidecarTransferOperationIssue(operation) === null
    ? frozenSidecarCopy(operation as PluginSidecarTransferOperation)
    : undefined;
}
