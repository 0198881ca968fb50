/** Puts into a process what its plugin must not see or forge: secrets, snapshots, and the names of entities. */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import {
  PLUGIN_NATIVE_LIMITS,
  type PluginNativeBindingSlot as Slot,
  type PluginNativeOperation,
} from '#contracts/plugin-api/native/operations/vocabulary.ts';
import { isRecord, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { GATEWAY_TOKEN_ENV_VAR } from '../sidecars/limits.ts';
import { PluginNativeRunError, type NativeBindingPorts, type NativeBindings, type NativeRequest } from './contract.ts';

/**
 * An entry may return a promise, as the removal of a private file does.
 */
export type Cleanups = (() => unknown)[];

export interface MaterializedBindings {
  readonly secrets: string[];
  readonly env: Record<string, string>;
  /** By slot: the arguments of an entity, or the path of a private file. */
  readonly paths: Record<string, string | readonly string[]>;
  stdin?: Buffer;
}

export interface MaterializeOptions {
  /** Only for an agent session. */
  readonly readGatewayToken?: (() => Buffer) | undefined;
  /** In a terminal somebody is there to type a pass phrase. */
  readonly attended?: boolean;
}

const invalid = (detail: string): Error => new PluginNativeRunError('native_binding_invalid', detail);
const wrongKind = ({ id, kind }: Slot): Error => invalid(`slot ${id} accepts only a ${kind}`);
const entitySlots = ({ bindings = [] }: PluginNativeOperation): Slot[] =>
  bindings.filter(({ kind }) => kind === 'native-entity');

/**
 * Keeps the code for a stale entity, which callers can tell apart, and turns any other failure
 * into an invalid binding.
 */
function entityRefusal(error: unknown): Error {
  const isStale = error instanceof PluginNativeRunError && error.code === 'native_entity_stale';
  // The error's constructor puts the code in front again, so it is cut off here:
  // `native_entity_stale: gone` becomes `gone` and ends up with one prefix, not two.
  const detail = error instanceof Error ? error.message.replace(/^[a-z_]+:\s*/, '') : '';
  return new PluginNativeRunError(isStale ? 'native_entity_stale' : 'native_binding_invalid', detail);
}

/**
 * Checks shape only: each binding names a declared slot and has the one member that its kind calls
 * for, and no required slot is left out. Whether a secret or snapshot exists shows later.
 */
export function assertBindings({ bindings: slots = [] }: PluginNativeOperation, bindings: NativeBindings = {}): void {
  for (const [id, value] of Object.entries(bindings)) {
    const slot = slots.find((declared) => declared.id === id);
    if (!slot) throw invalid('a binding names an undeclared slot');
    // A value that is no record leaves `member` undefined and is refused as the wrong kind. So is
    // one with both `secret` and `resource`.
    const [member, ...others] = isRecord(value) ? Object.keys(value) : [];
    if (others.length > 0 || member !== (slot.kind === 'native-entity' ? 'entity' : slot.kind)) throw wrongKind(slot);
  }
  // A slot is required unless it says `false`, so leaving the field out means required.
  const missing = slots.find(({ id, required }) => required !== false && !Object.hasOwn(bindings, id));
  if (missing) throw invalid(`slot ${missing.id} is required`);
}

export function entityTokens(
  { renderEntities }: NativeBindingPorts,
  operation: PluginNativeOperation,
  bindings: NativeBindings = {},
): Record<string, readonly string[]> {
  const slots = entitySlots(operation);
  // An operation without entity slots needs no renderer, so this comes before the check for one.
  if (slots.length === 0) return {};
  if (!renderEntities) throw invalid('this host binds no native entities');
  try {
    return renderEntities(slots, bindings);
  } catch (error) {
    throw entityRefusal(error);
  }
}

export async function confirmEntities(
  ports: NativeBindingPorts,
  operation: PluginNativeOperation,
  bindings: NativeBindings = {},
): Promise<void> {
  const slots = entitySlots(operation);
  try {
    // A host without this port skips the confirmation.
    if (slots.length > 0) await ports.confirmEntities?.(slots, bindings);
  } catch (error) {
    throw entityRefusal(error);
  }
}

/**
 * Reads a stored secret after checking its name. The request has to be current both before the
 * secret is prepared and again before it is resolved.
 */
async function secretText(
  request: NativeRequest,
  { id }: Slot,
  secret: unknown,
  ports: NativeBindingPorts,
): Promise<string> {
  const { key, scope = 'project' } = membersOf(secret);
  if (typeof key !== 'string' || key === '' || (scope !== 'project' && scope !== 'machine')) {
    throw invalid(`slot ${id} names no secret`);
  }
  request.assertCurrent?.();
  // Without a `prepareSecret` port the secret counts as available, and `resolveSecret` decides.
  const isAvailable = (await ports.prepareSecret?.(request.pluginId, key)) ?? true;
  // Preparing may take a while, so cancellation is checked again before any secret text is
  // fetched.
  if (request.signal.aborted) throw new PluginNativeRunError('cancelled');
  request.assertCurrent?.();
  const text = isAvailable && (await ports.resolveSecret(request.pluginId, key, scope));
  // An unavailable secret, a null and an empty text all get the same refusal.
  if (!text) throw invalid(`slot ${id} has no stored secret`);
  return text;
}

/** The caller overwrites them after use. A secret's text is added to `secrets`. */
export async function nativeBindingBytes(
  request: NativeRequest,
  slot: Slot,
  value: unknown,
  secrets: string[],
  ports: NativeBindingPorts,
): Promise<Buffer> {
  const { secret, resource } = membersOf(value);
  if (slot.kind === 'secret' && secret !== undefined) {
    const text = await secretText(request, slot, secret, ports);
    secrets.push(text);
    return Buffer.from(text);
  }
  if (slot.kind !== 'resource' || resource === undefined) throw wrongKind(slot);
  // Any failure to read becomes null, so the refusal does not carry its cause.
  const bytes = await ports.resources.read(request.ownerId, resource, request.installationId).catch(() => null);
  if (!bytes) throw invalid(`slot ${slot.id} names no held snapshot`);
  // The size limit applies to every sink but a private file.
  if (slot.sink === 'private-file' || bytes.length <= PLUGIN_NATIVE_LIMITS.bindingBytes) return bytes;
  // The caller never receives these bytes and so can't overwrite them.
  bytes.fill(0);
  throw invalid(`slot ${slot.id} is too large for its sink`);
}

/**
 * Takes the token from the session's reader instead of the secret store, and only for a slot whose
 * kind, sink, variable, key and scope all match. The buffer returned is the reader's own, and
 * `materializeBindings` overwrites it.
 */
function gatewayTokenBytes(
  request: NativeRequest,
  slot: Slot,
  value: unknown,
  secrets: string[],
  read: () => Buffer,
): Buffer {
  const { key, scope = 'project' } = membersOf(membersOf(value)['secret']);
  const isDeclared = slot.kind === 'secret' && slot.sink === 'env' && slot.env === GATEWAY_TOKEN_ENV_VAR;
  if (!isDeclared || key !== 'vorn-session-gateway' || scope !== 'project') {
    throw invalid('session gateway sink differs from its signed declaration');
  }
  request.assertCurrent?.();
  // Typed as unknown so that the reader's answer is checked at run time.
  const token: unknown = read();
  if (Buffer.isBuffer(token) && token.length > 0 && token.length <= PLUGIN_NATIVE_LIMITS.bindingBytes) {
    secrets.push(token.toString());
    return token;
  }
  // A refused token is overwritten too, even if it is a plain byte array and not a Buffer.
  if (token instanceof Uint8Array) token.fill(0);
  throw invalid('session gateway credential unavailable');
}

/**
 * Passes when the slot has no format or the host has no inspector, since there is then no verdict.
 */
function assertUsableKey({ inspectSecretFile }: NativeBindingPorts, { id, format }: Slot, bytes: Buffer): void {
  const verdict = format && inspectSecretFile?.(format, bytes);
  if (verdict === 'invalid') throw invalid(`slot ${id} is not a supported key`);
  if (verdict === 'interaction-required') {
    throw new PluginNativeRunError('native_interaction_required', `slot ${id} needs a person to unlock it`);
  }
}

/** The removal of each private file joins `cleanups` as soon as the file is there. */
export async function materializeBindings(
  ports: NativeBindingPorts,
  request: NativeRequest,
  operation: PluginNativeOperation,
  cleanups: Cleanups,
  { readGatewayToken, attended = false }: MaterializeOptions = {},
): Promise<MaterializedBindings> {
  const { bindings = {} } = request;
  // Entities are rendered before any secret is read, so a bad one stops the run with nothing to
  // clean up.
  const result: MaterializedBindings = { secrets: [], env: {}, paths: { ...entityTokens(ports, operation, bindings) } };
  if (!attended) await confirmEntities(ports, operation, bindings);
  for (const slot of operation.bindings ?? []) {
    const value = ownRow(bindings, slot.id);
    // Entities already have their arguments in `paths`, and an optional slot may be unbound.
    if (slot.kind === 'native-entity' || value === undefined) continue;
    const bytes =
      readGatewayToken && slot.id === 'gatewayToken'
        ? gatewayTokenBytes(request, slot, value, result.secrets, readGatewayToken)
        : await nativeBindingBytes(request, slot, value, result.secrets, ports);
    try {
      if (slot.sink === 'stdin') {
        // The `finally` below overwrites `bytes`, so standard input needs its own copy, which
        // lasts until cleanup.
        const copy = Buffer.from(bytes);
        result.stdin = copy;
        cleanups.push(() => copy.fill(0));
      } else if (slot.sink === 'env' && slot.env) {
        // The system would refuse it with an error that quotes it.
        if (bytes.includes(0)) throw invalid(`slot ${slot.id} holds what no variable can`);
        // A string can't be overwritten, so this copy of the secret outlives the wiping of its
        // bytes.
        result.env[slot.env] = bytes.toString();
      } else {
        // A locked key is refused only when nobody is there to unlock it.
        if (!attended) assertUsableKey(ports, slot, bytes);
        const file = await ports.privateFiles.materialize(bytes, slot.id);
        result.paths[slot.id] = file.path;
        // An uncertain removal is thrown, so whoever runs the cleanups learns that the file may
        // still exist.
        cleanups.push(async () => {
          if ((await file.remove()) === 'uncertain') throw new PluginNativeRunError('private_file_cleanup_uncertain');
        });
      }
    } finally {
      // Runs on success and on failure, so a refused key or a failed file write leaves no bytes in
      // this buffer.
      bytes.fill(0);
    }
  }
  return result;
}
