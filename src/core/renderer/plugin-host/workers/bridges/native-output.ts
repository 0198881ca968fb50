/** A tool's projected output on its way to a plugin, which gets refs for the entities and the protected texts in it. */
import { nativeEntityLabel } from '#contracts/plugin-api/agents/native-entity-names.ts';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { isNativeEntityRef, type NativeEntityRef } from '#contracts/plugin-api/native/entities.ts';
import type { NativeExecResult, NativeProjection, NativeRunResult } from '#contracts/plugin-api/native/results.ts';
import { isRecord, isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  pluginNativeOutputProjector,
  type PluginNativeOutputRow,
} from '#core/shared/plugin-api/native/output-catalogue.ts';
import type { PluginNativeProjector } from '#core/shared/plugin-api/native/projectors/descriptor.ts';
import type { PluginRefRecord, PluginRefRegistry } from '../../api/ref-registry.ts';
import { type OutputReservation, publishProtectedTexts } from './protected-texts.ts';

export interface LiveViews {
  ownsLiveView(viewId: string): boolean;
}

/**
 * The registry keeps this beside the ref, and the dto that `projectNativeEntities` builds leaves
 * it out. `resolveNativeEntityBindings` reads it back when the plugin hands the ref in again.
 */
interface EntityPayload {
  readonly projector: string;
  readonly hidden: Readonly<Record<string, string>>;
}

export interface NativeEntitySource extends Pick<NativeEntityRef, 'localDependencyId' | 'entityKind' | 'displayName'> {
  readonly payload: EntityPayload;
}

/** One ref for each protected set. */
export function pluginNativeProjectorFanOut(projector: PluginNativeProjector): number {
  return Object.keys(projector.protected).length;
}

/** Asked before the run, and again after it: a ref of a view that has closed meanwhile would never be swept. */
export function assertOutputView(viewId: string | undefined, views: LiveViews | undefined): asserts viewId is string {
  // Missing views, a missing id and a view that is not a live own one all end in the same error.
  if (viewId !== undefined && views?.ownsLiveView(viewId)) return;
  throw new Error('sensitive_text_view_required: a projected output with protected leaves needs a live own view');
}

/**
 * Books one text ref for each protected set that the projector declares, so three sets reserve
 * three. Without an operation, a catalogue row or a protected set it answers null, and no view is
 * needed. A reservation has to go on to `publishNativeOutput` or `publishSignedNativeOutput`,
 * since these cancel it at the end.
 */
export function reserveNativeOutput(
  registry: PluginRefRegistry,
  pluginId: string,
  operation: string | undefined,
  viewId: string | undefined,
  views: LiveViews | undefined,
  catalogue: readonly PluginNativeOutputRow[] = [],
): OutputReservation | null {
  const row = operation === undefined ? null : pluginNativeOutputProjector(pluginId, operation, catalogue);
  const fanOut = row ? pluginNativeProjectorFanOut(row.projector) : 0;
  if (fanOut === 0) return null;
  assertOutputView(viewId, views);
  return { reservation: registry.reserve('SensitiveTextRef', fanOut), viewId };
}

/**
 * Publishes one ref for each source, in the order of the sources. `withEntities` relies on that
 * order, because a marker in the tree names its entity by position.
 */
export function projectNativeEntities(
  registry: PluginRefRegistry,
  sources: readonly NativeEntitySource[],
): PluginRefRecord<EntityPayload, NativeEntityRef>[] {
  if (sources.length === 0) return [];
  const reservation = registry.reserve('NativeEntityRef', sources.length);
  try {
    return reservation.publish((handle, revision, index) => {
      const { localDependencyId, entityKind, displayName, payload } = sources[index]!;
      const dto: unknown = {
        handle,
        localDependencyId,
        entityKind,
        displayName: nativeEntityLabel(displayName),
        revision,
      };
      // The guard tests the finished dto, after the label was made, so one unfit source makes the
      // whole call throw.
      if (isNativeEntityRef(dto)) return { dto, payload };
      throw new TypeError(`a native entity cannot be projected: ${localDependencyId}/${entityKind}`);
    });
  } finally {
    // Runs after success as well as after a throw, so no path leaves without ending the
    // reservation.
    reservation.cancel();
  }
}

/** A copy of the tree in which `replace` has had its say on every record. */
function rewritten(
  value: unknown,
  replace: (record: Readonly<Record<string, unknown>>) => object | undefined,
): unknown {
  if (Array.isArray(value)) return value.map((item) => rewritten(item, replace));
  if (!isRecord(value)) return value;
  // An answer from `replace` is final: it goes in as it is and is not searched for further
  // records. Only where `replace` gives undefined are the members walked.
  return (
    replace(value) ?? Object.fromEntries(Object.entries(value).map(([key, item]) => [key, rewritten(item, replace)]))
  );
}

/**
 * The record must have `entity` as its single key. `{ entity: 0, note: 'x' }` is no slot and
 * counts as ordinary data.
 */
function isEntitySlot(value: unknown): value is { readonly entity: unknown } {
  return isRecord(value) && Object.keys(value).length === 1 && Object.hasOwn(value, 'entity');
}

/**
 * Swaps each marker for a copy of the entity ref at that index: with two entities `{ entity: 1 }`
 * becomes the second, while `{ entity: 2 }` or `{ entity: -1 }` throws. A slot whose value is no
 * integer is left to the normal walk.
 */
export function withEntities(value: unknown, entities: readonly NativeEntityRef[]): unknown {
  return rewritten(value, (record) => {
    if (!isEntitySlot(record) || !Number.isInteger(record.entity)) return undefined;
    const entity = entities[Number(record.entity)];
    if (!entity) throw new Error('projection_reply_invalid: an entity marker names no projected entity');
    return { ...entity };
  });
}

/** A leaf stays a number. Its set's ref stands in `sets`, and in the place of the set's name where a leaf has one. */
function publishProjection(
  registry: PluginRefRegistry,
  output: OutputReservation | null,
  views: LiveViews | undefined,
  projection: Extract<NativeProjection, { ok: true }>,
): object {
  const { projector, localDependencyId, truncated } = projection;
  // Empty sets get no ref. A leaf that names one therefore finds no row in `refs` below and keeps
  // the name as it was.
  const sets = projection.sets.filter(({ values }) => values.length > 0);
  // A null `output` fails here too, as its view id is undefined. Past this line, sets that have
  // values also have a reservation.
  if (sets.length > 0) assertOutputView(output?.viewId, views);
  const minted: PluginRefRecord<unknown, object>[] = [];
  try {
    const entities = projectNativeEntities(
      registry,
      projection.entities.map(({ kind, displayName, hidden }) => ({
        localDependencyId,
        entityKind: kind,
        displayName,
        payload: { projector, hidden },
      })),
    );
    minted.push(...entities);
    const tree = withEntities(
      projection.dto,
      entities.map(({ dto }) => dto),
    );
    const texts = output && publishProtectedTexts(registry, output, 'native-projector', sets);
    // `texts` is read by the index of the filtered `sets`, so both must keep the same order and
    // length.
    const refs = Object.fromEntries(sets.map(({ name }, index) => [name, { ...texts?.[index]?.dto }]));
    // Runs after the entity markers were replaced. A record changes only when its `leaf` is a
    // whole number and its `sensitive` names a row of `refs`; each such leaf gets its own copy of
    // the ref.
    const dto = rewritten(tree, (record) => {
      const ref = isWholeNumber(record['leaf']) ? ownRow(refs, record['sensitive']) : undefined;
      return ref && { ...record, sensitive: { ...ref } };
    });
    return { projector, dto, sets: refs, truncated: { ...truncated } };
  } catch (error) {
    // The entity refs are live before the texts are published. If a later step throws, the plugin
    // never gets them, so they are closed here.
    for (const { kind, handle } of minted) registry.close(kind, handle);
    throw error;
  }
}

/** The result as its plugin may have it: without a projection when the host refused to make one. */
export function publishNativeOutput(
  registry: PluginRefRegistry,
  output: OutputReservation | null,
  views: LiveViews | undefined,
  { projection, ...carrier }: NativeExecResult,
): Omit<NativeExecResult, 'projection'> & { readonly projection?: object } {
  try {
    return projection?.ok
      ? { ...carrier, projection: publishProjection(registry, output, views, projection) }
      : carrier;
  } finally {
    // Covers the refused projection and the throw as well, where the reserved refs would otherwise
    // stay booked.
    output?.reservation.cancel();
  }
}

/**
 * Fits a signed run's result to `publishNativeOutput`, which wants a plain exec result. Only the
 * projection is taken from its answer; the other fields come from `result`, with `stdout` set to
 * null whenever a projection came, even a refused one.
 */
export function publishSignedNativeOutput(
  registry: PluginRefRegistry,
  output: OutputReservation | null,
  views: LiveViews | undefined,
  { projection, ...result }: NativeRunResult,
): object {
  if (!projection) {
    output?.reservation.cancel();
    return result;
  }
  // The code counts only after a normal exit: an exit with 3 gives 3, while an exit without a code
  // or any other ending gives -1.
  const code = result.terminationCode === 'exit' ? (result.exitCode ?? -1) : -1;
  const published = publishNativeOutput(registry, output, views, { code, stdout: '', stderr: '', projection });
  return { ...result, stdout: null, ...(published.projection && { projection: published.projection }) };
}

/** Puts its hidden coordinates in the place of each entity ref. The refs stay live. */
export function resolveNativeEntityBindings(
  registry: PluginRefRegistry,
  bindings: unknown,
): Record<string, unknown> | undefined {
  // Bindings that are no record give undefined. Inside a record, a value that is no entity slot
  // passes through unchanged.
  if (!isRecord(bindings)) return undefined;
  const resolved = Object.entries(bindings).map(([slot, binding]) => {
    if (!isEntitySlot(binding)) return [slot, binding] as const;
    // The projector and the hidden values come from the registry's payload, and the kind from its
    // stored dto, so nothing else that the plugin wrote into the ref is used.
    const { dto, payload } = registry.resolve<EntityPayload, NativeEntityRef>('NativeEntityRef', binding.entity);
    return [
      slot,
      { entity: { projector: payload.projector, kind: dto.entityKind, hidden: { ...payload.hidden } } },
    ] as const;
  });
  return Object.fromEntries(resolved);
}
