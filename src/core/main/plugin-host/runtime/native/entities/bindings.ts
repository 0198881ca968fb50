/** Makes sure that a context or a project that goes onto a command line is still the one that was listed. */
import {
  isNativeEntityBindingPayload,
  nativeEntityTypeOfProjector,
  PLUGIN_NATIVE_ENTITY_TYPES as TYPES,
  pluginNativeEntityArgv,
  type NativeEntityBindingPayload as Entity,
  type PluginNativeEntityType as EntityType,
} from '#contracts/plugin-api/native/entities.ts';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginNativeBindingSlot as Slot } from '#contracts/plugin-api/native/operations/vocabulary.ts';
import type { NativeProjectedEntity } from '#contracts/plugin-api/native/results.ts';
import { manifestRows } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { shape } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import type { Environment } from '../../../../platform/process/environment.ts';
import { PluginNativeRunError, type NativeBindings } from '../contract.ts';
import { MAX_COMPOSE_LISTING_LENGTH } from '../limits.ts';
import { composeProjectGeneration, dockerContextGeneration, kubernetesContextGeneration } from './generations.ts';

/**
 * A subclass of its own lets a caller tell a refused binding from other run errors with
 * `instanceof`.
 */
export class NativeEntityBindingError extends PluginNativeRunError {}

/** By type, the name of the entity that a run was bound to. */
export type NativeEntityScope = Readonly<Partial<Record<EntityType, string>>>;

export const isNativeEntityBindingWire = shape({ entity: isNativeEntityBindingPayload });

/**
 * `invalid` is for a binding that doesn't fit its slot or its context, `stale` for one that fits
 * but whose subject has changed since it was listed.
 */
const invalid = (detail: string): Error => new NativeEntityBindingError('native_binding_invalid', detail);
const stale = (detail: string): Error => new NativeEntityBindingError('native_entity_stale', detail);

/**
 * A Compose project is digested from all its hidden fields, since its files matter too, while a
 * context needs only its name. A missing name becomes an empty one, for which both context digests
 * are null.
 */
function generationOf(type: EntityType, hidden: Entity['hidden'], env: Environment): string | null {
  const { source } = TYPES[type];
  if (source === 'docker-compose') return composeProjectGeneration(hidden);
  return (source === 'kubeconfig' ? kubernetesContextGeneration : dockerContextGeneration)(hidden['name'] ?? '', env);
}

/** A later slot of a type takes the place of an earlier one. */
function boundEntities(
  slots: readonly Slot[],
  bindings: NativeBindings,
): Map<EntityType, { slot: Slot; entity: Entity }> {
  const bound = new Map<EntityType, { slot: Slot; entity: Entity }>();
  for (const slot of slots) {
    const value = ownRow(bindings, slot.id);
    // A slot without a value, or with one of the wrong form, is passed over in silence here.
    // Turning that into an error is the work of `assertSlotTakes`.
    if (slot.entity && isNativeEntityBindingWire(value)) bound.set(slot.entity, { slot, entity: value.entity });
  }
  return bound;
}

/**
 * Gives `stampNativeEntities` and the context check in `renderNativeEntityBindings` the same view
 * of which context a call has chosen.
 */
export function nativeEntityScope(slots: readonly Slot[] = [], bindings: NativeBindings = {}): NativeEntityScope {
  return Object.fromEntries(
    Array.from(boundEntities(slots, bindings), ([type, { entity }]) => [type, entity.hidden['name']]),
  );
}

/**
 * Writes into each listed entity the digest that `renderNativeEntityBindings` later compares with
 * a fresh one. The input entities are left unchanged; stamped ones are copies.
 */
export function stampNativeEntities(
  projectorId: string,
  entities: readonly NativeProjectedEntity[],
  scope: NativeEntityScope,
  env: Environment,
): NativeProjectedEntity[] {
  return entities.map((entity) => {
    const type = nativeEntityTypeOfProjector(projectorId, entity.kind);
    // An entity that can't be bound to a slot needs no digest and passes through as it is.
    if (type === null) return entity;
    const { scopedBy } = TYPES[type];
    // The context must be in place before the digest is taken, because a Compose project's digest
    // includes it. It replaces a context that the entity already had.
    const hidden = { ...entity.hidden, ...(scopedBy && { context: scope[scopedBy] ?? '' }) };
    // A source that can't be read is stamped as an empty string. At render time the fresh value is
    // null or a digest, never "", so such an entity is refused as stale.
    return { ...entity, hidden: { ...hidden, generation: generationOf(type, hidden, env) ?? '' } };
  });
}

/**
 * The entity type is checked first, so a slot with an unknown type fails even when it is optional
 * and empty. Only an explicit `required: false` makes a slot optional; leaving it out means
 * required.
 */
function assertSlotTakes({ id, entity: typeName, required }: Slot, value: unknown): void {
  const type = ownRow(TYPES, typeName);
  if (!type) throw invalid(`slot ${id} names no entity type`);
  if (value === undefined && required === false) return;
  if (value === undefined) throw invalid(`slot ${id} is required`);
  if (!isNativeEntityBindingWire(value)) throw invalid(`slot ${id} accepts only a native entity`);
  const { kind, projector } = value.entity;
  if (kind !== type.kind || !type.projectors.includes(projector))
    throw invalid(`slot ${id} accepts only a ${typeName}`);
}

/** The arguments of each bound slot. */
export function renderNativeEntityBindings(
  slots: readonly Slot[],
  bindings: NativeBindings,
  env: Environment,
): Record<string, readonly string[]> {
  // This pass has to run before the entities are collected, because collecting skips a malformed
  // value and its arguments would then be missing without an error.
  for (const slot of slots) if (slot.kind === 'native-entity') assertSlotTakes(slot, ownRow(bindings, slot.id));
  const scope = nativeEntityScope(slots, bindings);
  const tokens = Array.from(boundEntities(slots, bindings), ([type, { slot, entity }]) => {
    const { hidden } = entity;
    const { scopedBy } = TYPES[type];
    // An entity that lives in a context must be used with that same context. A project listed in
    // "prod" is refused when the call binds "staging", and also when it binds no context, since
    // "prod" differs from "".
    if (scopedBy && (hidden['context'] ?? '') !== (scope[scopedBy] ?? ''))
      throw invalid(`slot ${slot.id} belongs to another context`);
    // A null digest can't equal a stored string or a missing field, so a source that has
    // disappeared is refused too.
    if (generationOf(type, hidden, env) !== hidden['generation'])
      throw stale(`slot ${slot.id} no longer names what it named`);
    const argv = pluginNativeEntityArgv(type, hidden);
    if (!argv) throw invalid(`slot ${slot.id} cannot be spelled`);
    return [slot.id, argv] as const;
  });
  return Object.fromEntries(tokens);
}

/** Asks the tool itself whether a Compose project still has its files. */
export async function confirmNativeEntityBindings(
  slots: readonly Slot[],
  bindings: NativeBindings,
  {
    composeConfigFiles,
  }: { readonly composeConfigFiles?: (context: string, project: string) => Promise<string | null> },
): Promise<void> {
  // The digest check looks at the files on disk; this one looks at what the tool reports. With no
  // Compose project bound there is nothing to ask.
  const project = boundEntities(slots, bindings).get('docker.compose-project')?.entity;
  if (!project) return;
  if (!composeConfigFiles) throw invalid('this host cannot confirm a Compose project');
  const { context = '', name = '', configFiles = '' } = project.hidden;
  // `Promise.try` turns a synchronous throw into a rejection, and the `catch` turns each failure
  // into null. As `configFiles` is at least an empty string, a failed query counts as stale and
  // never as a match.
  if ((await Promise.try(composeConfigFiles, context, name).catch(() => null)) !== configFiles) {
    throw stale('the Compose project no longer has the files it was listed with');
  }
}

/** A project's files, as "docker compose ls" lists them. */
export function composeConfigFilesOf(stdout: string, project: string): string | null {
  // The length is checked before parsing, so an oversized listing costs no parse. Its null makes
  // the caller's comparison fail.
  if (stdout.length > MAX_COMPOSE_LISTING_LENGTH) return null;
  try {
    const files = manifestRows(JSON.parse(stdout)).find((row) => row['Name'] === project)?.['ConfigFiles'];
    return typeof files === 'string' ? files : null;
  } catch {
    return null;
  }
}
