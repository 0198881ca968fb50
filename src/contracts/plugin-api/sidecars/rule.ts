/** The whole rule of "sidecars". */
import { isPluginLocalId } from '../contracts/identity.ts';
import { asText } from '../contracts/own.ts';
import { firstIssue, isListOfSize, strayMember } from '../native/checks.ts';
import { pluginSidecarNativeChildrenIssue } from '../native/children.ts';
import {
  isPluginSidecarEntry,
  pluginSidecarEntries,
  pluginSidecarPlatformEntriesIssue,
} from '../packages/artifacts/sidecar-entries.ts';
import { isRepeat } from '../packages/contributions/rows.ts';
import { manifestIssue, type PluginManifestIssue } from '../packages/manifest-issue.ts';
import { manifestIds, manifestProperty, manifestValues } from '../packages/manifest-reading.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';
import { oneOf } from '../workers/argument-primitives/shapes.ts';
import { pluginSidecarCallOperationIssue } from './call-operations.ts';
import { pluginSidecarClassificationIssue } from './classification.ts';
import { isFramedPluginSidecar, PLUGIN_SIDECAR_LISTS, PLUGIN_SIDECAR_TRANSPORTS } from './declarations.ts';
import { PLUGIN_SIDECAR_LIMITS as LIMITS } from './limits.ts';
import { isPrivateSidecarOperation } from './private-controls.ts';
import { pluginSidecarReadCallsIssue } from './read-calls.ts';
import { pluginSidecarTransferOperationIssue } from './transfer-operations.ts';

/**
 * A member outside this list makes the sidecar invalid, and the issue then names that member.
 */
const SIDECAR_FIELDS = ['id', 'entry', 'transport', ...PLUGIN_SIDECAR_LISTS];
const isTransport = oneOf(...PLUGIN_SIDECAR_TRANSPORTS);

/** Without `entryExists`, every script counts as there. */
export function pluginSidecarsIssue(
  sidecars: unknown,
  entryExists?: (entry: string) => boolean,
): PluginManifestIssue | null {
  // Leaving "sidecars" out is valid, but an empty list is not: the size must be from 1 to 16.
  if (sidecars === undefined) return null;
  if (!isListOfSize(sidecars, 1, LIMITS.sidecars)) return manifestIssue('sidecars', { max: LIMITS.sidecars });
  // Shared by all rounds below, so that a repeated id is noticed across sidecars.
  const ids = new Set<string>();
  return firstIssue(sidecars, (sidecar) => {
    // Read before anything is checked, so that an issue can name the sidecar even when another
    // member is at fault.
    const id = asText(manifestProperty(sidecar, 'id') ?? '');
    const field = sidecarIssue(sidecar);
    if (field !== null) return manifestIssue('sidecarField', { id, field });
    if (isRepeat(ids, id)) return manifestIssue('sidecarDuplicate', { id });
    // Compared with false and not merely falsy: without `entryExists` the optional call gives
    // undefined, which must not count as missing. The cast relies on `sidecarIssue` having
    // accepted the entries above.
    const path = pluginSidecarEntries(sidecar).find((entry) => entryExists?.(entry as string) === false);
    if (path !== undefined) return manifestIssue('sidecarEntryMissing', { id, path });
    return operationsIssue(id, manifestValues(manifestProperty(sidecar, 'operations')));
  });
}

/**
 * Gives the name of the first member at fault, or null. A sidecar that is no record at all is
 * reported under "id".
 */
function sidecarIssue(sidecar: unknown): string | null {
  if (!isRecord(sidecar)) return 'id';
  const stray = strayMember(sidecar, SIDECAR_FIELDS);
  if (stray !== null) return stray;
  const { id, entry, transport, operations, platformEntries, classification, nativeChildren, readCalls } = sidecar;
  if (!isPluginLocalId(id)) return 'id';
  if (!isPluginSidecarEntry(entry)) return 'entry';
  // Envelopes for native children travel as frames.
  if (!isTransport(transport) || (nativeChildren !== undefined && !isFramedPluginSidecar({ transport })))
    return 'transport';
  // Unlike the list of sidecars, this one may be empty. Null and an empty list of ids then differ
  // for the check of native children.
  if (operations !== undefined && !isListOfSize(operations, 0, LIMITS.operations)) return 'operations';
  // Only a call that binds something is listed, so a sidecar that lists none has not said which calls it has.
  const operationIds = operations === undefined ? null : manifestIds(operations);
  // The first check that gives a field decides, so of several faults only one is reported. The
  // check of the read calls gives a boolean, which is turned into a field name here.
  return (
    pluginSidecarPlatformEntriesIssue(platformEntries) ??
    pluginSidecarClassificationIssue(classification) ??
    pluginSidecarNativeChildrenIssue(nativeChildren, operationIds) ??
    (pluginSidecarReadCallsIssue(readCalls) ? 'readCalls' : null)
  );
}

/**
 * Runs only once `sidecarIssue` has passed, so the number of operations is already bounded.
 */
function operationsIssue(id: string, operations: readonly unknown[]): PluginManifestIssue | null {
  const sinkOf = (operation: unknown, member: string) => manifestProperty(manifestProperty(operation, member), 'id');
  // Gathered from the whole list beforehand, so an operation may release a sink that a later one
  // declares. Operations without a sink add undefined, which does no harm, as an absent
  // `releasesSink` is accepted anyway.
  const sinks = new Set(operations.map((operation) => sinkOf(operation, 'sink')));
  const names = new Set<unknown>();
  return firstIssue(operations, (operation) => {
    const name = manifestProperty(operation, 'id');
    const released = sinkOf(operation, 'releasesSink');
    const isTransfer = manifestProperty(operation, 'mode') === 'transfer';
    // The operation's own form comes first, then its name, then the sink. A name such as
    // "vorn.host.transfer-status" is refused as "id", because that prefix is kept for the host.
    // With only sink "a" declared, releasing "b" gives "releasesSink".
    const field =
      (isTransfer ? pluginSidecarTransferOperationIssue(operation) : pluginSidecarCallOperationIssue(operation)) ??
      (isRepeat(names, name) || isPrivateSidecarOperation(name) ? 'id' : null) ??
      (released === undefined || sinks.has(released) ? null : 'releasesSink');
    // A malformed operation may have no id, and the issue then carries an empty name.
    return field === null ? null : manifestIssue('sidecarOperation', { id, operation: name ?? '', field });
  });
}
