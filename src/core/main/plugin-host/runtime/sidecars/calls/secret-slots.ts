/** Writes secrets and resources into one call of a sidecar, at the places that its manifest declares. */
import type { PluginSidecarSecretBindingWire } from '#contracts/plugin-api/secrets/binding-wires.ts';
import { isJsonRecord, pointerSegments } from '#contracts/plugin-api/secrets/json-pointer.ts';
import type {
  PluginSidecarCallOperation,
  PluginSidecarResourceSlot,
  PluginSidecarSecretSlot,
} from '#contracts/plugin-api/sidecars/call-operations.ts';
import type { PluginSidecarSecretLanesWire } from '#contracts/plugin-api/sidecars/secret-lanes.ts';
import { parseJsonKeepingNumbers } from '#contracts/shared/json/kept-numbers.ts';
import { codedError } from '../../../services/contract.ts';

type TextSlot = PluginSidecarSecretSlot | PluginSidecarResourceSlot;
type Binding = PluginSidecarSecretBindingWire;
type Lane = PluginSidecarSecretLanesWire['secrets'];

/** The text behind whatever the host holds for the plugin: a stored secret, an imported draft, a resource. */
export type ResolveSidecarBinding = (binding: Exclude<Binding, { text: string }>) => Promise<string>;

function invalid(detail: string): Error {
  return codedError('sidecar_secret_binding_invalid', `sidecar_secret_binding_invalid: ${detail}`);
}

/**
 * `payload` is the very object inside `envelope`, so what `put` writes into it shows up when the
 * envelope is turned back into text.
 */
function envelopeOf(body: string | undefined) {
  if (body === undefined) throw invalid('no JSON body');
  let envelope: unknown;
  try {
    envelope = parseJsonKeepingNumbers(body);
  } catch {
    // The parser's own error is not passed on, nor anything it might quote from the body.
    throw invalid('the request body is not JSON');
  }
  if (!isJsonRecord(envelope)) throw invalid('the request envelope is not an object');
  const { payload } = envelope;
  if (!isJsonRecord(payload)) throw invalid('the request payload is not an object');
  return { envelope, payload };
}

/**
 * A binding with neither a resource nor a stored secret counts as a draft, which covers typed
 * `text` as well as an imported one.
 */
function refKindOf(binding: Binding): string {
  if ('resource' in binding) return 'ResourceRef';
  return 'secret' in binding ? 'SecretRef' : 'SecretDraftRef';
}

/** Each binding of a slot with its path in the payload; a number is a place in a list. */
function placesOf({ pointer }: TextSlot, entry: Lane[string]): [path: (string | number)[], binding: Binding][] {
  // For the pointer `/env`, an item with index 2 gives `['env', 2]` and a member with key `TOKEN`
  // gives `['env', 'TOKEN']`. A plain binding goes to the pointer itself.
  const path = pointerSegments(pointer);
  if ('items' in entry) return entry.items.map(({ index, binding }) => [[...path, index], binding]);
  if ('members' in entry) return entry.members.map(({ key, binding }) => [[...path, key], binding]);
  return [[path, entry]];
}

/** Never over a value of the plugin's own; null holds a place free. */
function put(container: unknown, [name, ...rest]: readonly (string | number)[], text: string, slotId: string): void {
  // A number needs a list and a name needs an object. A plugin's text halfway along the path
  // therefore ends in an error here, as the next step finds no container.
  const fits = typeof name === 'number' ? Array.isArray(container) : isJsonRecord(container);
  if (name === undefined || !fits) throw invalid(`the payload has no place for ${slotId}`);
  // Looks at own properties only, so a member called `constructor` does not seem to be taken
  // already.
  const present: unknown = Object.getOwnPropertyDescriptor(container, name)?.value ?? null;
  if (rest.length === 0 && present !== null) throw invalid(`the payload already contains ${slotId}`);
  // Missing containers are made on the way, of the kind the next step needs. For `['env',
  // 'TOKEN']` in an empty payload, `env` becomes `{}` and then receives the text.
  const value = rest.length === 0 ? text : (present ?? (typeof rest[0] === 'number' ? [] : {}));
  // Defined rather than assigned, because assigning to `__proto__` would change the prototype and
  // leave nothing in the JSON.
  Object.defineProperty(container, name, { value, enumerable: true, writable: true, configurable: true });
  if (rest.length > 0) put(value, rest, text, slotId);
}

/** The filled body, and the secrets that are in it now. */
export async function fillSidecarSecrets(
  body: string | undefined,
  lane: Lane,
  operation: PluginSidecarCallOperation | undefined,
  resolve: ResolveSidecarBinding,
): Promise<{ body: string; secrets: string[] }> {
  const { envelope, payload } = envelopeOf(body);
  const secrets: string[] = [];
  for (const [slotId, entry] of Object.entries(lane)) {
    // Without a declared operation no slot is found, so any binding in the lane is refused.
    // Package roots have a lane of their own and are not accepted in this one.
    const slot = operation?.bindingSlots?.find(({ id }) => id === slotId);
    if (!slot || slot.kind === 'package-root') {
      const code = 'sidecar_secret_binding_undeclared';
      throw codedError(code, `${code}: this operation declares no slot ${slotId}`);
    }
    for (const [path, binding] of placesOf(slot, entry)) {
      // Only a stored secret carries a kind that can be compared with the slot; a draft is judged
      // by its reference kind alone.
      const isOtherKind = 'secret' in binding && slot.kind === 'secret' && binding.secret.kind !== slot.secretKind;
      if (isOtherKind || !(slot.refKinds as readonly string[]).includes(refKindOf(binding))) {
        throw invalid(`slot ${slotId} does not take that kind of value`);
      }
      const text = 'text' in binding ? binding.text : await resolve(binding);
      // Only secrets go back to the caller for redaction. A resource is measured in UTF-8 bytes,
      // not characters.
      if (slot.kind === 'secret') secrets.push(text);
      else if (Buffer.byteLength(text) > slot.maxBytes) throw invalid(`the resource for ${slotId} is too large`);
      put(payload, path, text, slotId);
    }
  }
  // The text is made only after every slot is filled, so an error on the way gives the caller no
  // half-filled body.
  return { body: JSON.stringify(envelope), secrets };
}
