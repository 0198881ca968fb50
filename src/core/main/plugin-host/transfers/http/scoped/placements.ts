/** Puts the plugin's secrets into its request, where the manifest says and nowhere else. Never into the address. */
import type { PluginSecretPlacement } from '#contracts/plugin-api/http/placements.ts';
import type { PluginHttpOriginScope, PluginRequestSecretSlot } from '#contracts/plugin-api/http/scopes.ts';
import type { PluginSecretBindingWire, SecretBindingMap } from '#contracts/plugin-api/secrets/binding-wires.ts';
import { isJsonRecord, pointerSegments } from '#contracts/plugin-api/secrets/json-pointer.ts';
import type { PluginSecretKind } from '#contracts/plugin-api/secrets/slots.ts';
import { parseJsonKeepingNumbers } from '#contracts/shared/json/kept-numbers.ts';
import { validateHeaderValue } from '../../../../platform/http.ts';
import { ScopedHttpError } from '../errors.ts';
import type { ClientCertificate } from '../network/pinned-transport.ts';

/** The text behind a binding, for one request slot; bytes come as base64. */
export type ResolveSecretBinding = (
  binding: PluginSecretBindingWire,
  sink: { readonly kind: PluginSecretKind; readonly http: { originScopeId: string; slotId: string } },
) => string;

/**
 * Request slot ids on one side, and on the other a single binding, a list of items or members by
 * name.
 */
export type ScopedBindings = SecretBindingMap<PluginSecretBindingWire>;

/**
 * What placeSecrets hands on to be sent. The body is undefined if none was given as text, and the
 * certificate is absent unless a slot supplied one.
 */
export interface PlacedSecrets {
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string | undefined;
  readonly clientCertificate?: ClientCertificate;
  /** Every text that an answer must not hold, in each form in which it was sent. */
  readonly values: readonly string[];
}

/**
 * Messages name the rule that was broken and never the secret or the text around it.
 */
function invalid(message: string): ScopedHttpError {
  return new ScopedHttpError('http_placement_invalid', message);
}

/** Adds to `echoes` what else the answer must not hold. */
export function credentialHeader(scheme: string, value: string, echoes: string[]): string {
  // Needs no further echo: "Bearer x" contains x, which the caller has already put among the
  // values.
  if (scheme === 'bearer') return `Bearer ${value}`;
  if (scheme !== 'basic') return value;
  // A colon must part the name from the password, so "no colon" is refused. The control characters
  // have to be looked for here, because base64 would hide them from the header check that comes
  // later.
  if (!value.includes(':') || /[\r\n\0]/.test(value)) {
    throw invalid('Basic credentials must contain username:password');
  }
  const encoded = Buffer.from(value).toString('base64');
  const header = `Basic ${encoded}`;
  // The encoded form no longer contains the plain text, so both it and the whole header are added
  // to what the answer is searched for.
  echoes.push(encoded, header);
  return header;
}

function setMember(parent: object, name: string, value: unknown): void {
  // A plain assignment would take "__proto__" for something else.
  Object.defineProperty(parent, name, { value, enumerable: true, writable: true, configurable: true });
}

/** The request's JSON, read when the first secret goes into it. Its numbers stay as the plugin wrote them. */
class JsonBody {
  /**
   * The body as given. It is returned untouched if no secret goes into it, so a body that is not
   * JSON does no harm then.
   */
  readonly #text: string | undefined;
  /**
   * Set at the first placement and then changed in place, so that several slots add to the same
   * object.
   */
  #root: Record<string, unknown> | undefined;

  constructor(text: string | undefined) {
    this.#text = text;
  }

  get text(): string | undefined {
    return this.#root === undefined ? this.#text : JSON.stringify(this.#root);
  }

  /** The object that holds the pointer's last member, and the name of that. */
  place(pointer: string): { readonly parent: Record<string, unknown>; readonly name: string } {
    // For "/login/password" the name is "password" and the walk goes through "login" to the object
    // that holds it. The last member itself need not exist yet.
    const segments = pointerSegments(pointer);
    const name = segments.pop()!;
    let parent: unknown = this.#read();
    for (const segment of segments) {
      // Only own members are followed, so a segment such as "constructor" finds nothing inherited.
      // An array or a missing step gives undefined, stays undefined to the end and is refused
      // below.
      parent = isJsonRecord(parent) && Object.hasOwn(parent, segment) ? parent[segment] : undefined;
    }
    if (!isJsonRecord(parent)) throw invalid('the parent of a JSON placement must be an object');
    return { parent, name };
  }

  #read(): Record<string, unknown> {
    // A second read would parse the original text again and lose the secrets placed so far.
    if (this.#root) return this.#root;
    let root: unknown;
    try {
      // A missing body is read as an empty text, which is no JSON and is refused like any other
      // broken one. A body of bytes arrives here as a missing one.
      root = parseJsonKeepingNumbers(this.#text ?? '');
    } catch {
      throw invalid('a JSON placement needs a JSON body');
    }
    if (!isJsonRecord(root)) throw invalid('a JSON placement needs a JSON object body');
    this.#root = root;
    return root;
  }
}

/**
 * Decodes the base64 in which bytes come and tells the two formats apart by their content. For PEM
 * the same bytes serve as key and as certificate.
 */
function certificateOf(base64: string): ClientCertificate {
  const bytes = Buffer.from(base64, 'base64');
  // A PEM file holds the key beside its certificates; anything else is a PKCS #12 archive.
  return bytes.includes('-----BEGIN ') ? { key: bytes, cert: bytes } : { pfx: bytes };
}

type Bound = ScopedBindings[string];

/** `body` is a text, or nothing when the request has none or one of bytes. */
export function placeSecrets(
  { id: originScopeId, requestSecretSlots = [] }: PluginHttpOriginScope,
  bindings: ScopedBindings,
  given: { readonly headers: Readonly<Record<string, string>>; readonly body: string | undefined },
  resolve: ResolveSecretBinding,
): PlacedSecrets {
  // Gathers each text as it is resolved, and further forms from credentialHeader. The lease for
  // the answer is opened on this list, so a form that is missing here is not searched for.
  const values: string[] = [];
  const body = new JsonBody(given.body);
  let { headers } = given;
  let clientCertificate: ClientCertificate | undefined;

  function valueOf({ id: slotId, kind }: PluginRequestSecretSlot, binding: Bound): string {
    // A list or a map of members is turned away before anything is resolved. The helpers for those
    // two shapes pass their single bindings in one by one.
    if ('items' in binding || 'members' in binding) throw invalid('that request slot takes one secret');
    const value = resolve(binding, { kind, http: { originScopeId, slotId } });
    values.push(value);
    return value;
  }

  // The name must come in lower case, since only the other names are lowered for the comparison. A
  // header of the plugin's own such as "Authorization" is thereby replaced, not sent beside the
  // secret.
  function placeHeader(name: string, value: string): void {
    try {
      // A secret with a line break, such as "a\r\nHost: inner", could otherwise start a header of
      // its own.
      validateHeaderValue(name, value);
    } catch {
      throw invalid('that secret cannot stand in a header');
    }
    const others = Object.entries(headers).filter(([other]) => other.toLowerCase() !== name);
    // Builds a new object, so the headers that the caller passed in stay as they were.
    headers = { ...Object.fromEntries(others), [name]: value };
  }

  function placeItems(
    slot: PluginRequestSecretSlot,
    { pointer, member, maxItems }: Extract<PluginSecretPlacement, { type: 'json-string-items' }>,
    binding: Bound,
  ): void {
    // An empty list passes, but place below still needs a JSON body for it.
    if (!('items' in binding) || binding.items.length > maxItems) throw invalid('that request slot takes a list');
    const { parent, name } = body.place(pointer);
    const list = Object.hasOwn(parent, name) ? parent[name] : undefined;
    for (const { index, binding: one } of binding.items) {
      // An index counts in the plugin's own list, which is never made longer: index 1 needs a list
      // of two whose second item is an object. A value that is no list fails for the first item.
      const item: unknown = Array.isArray(list) ? list[index] : undefined;
      if (!isJsonRecord(item)) throw invalid('a JSON placement names an item that the body lacks');
      setMember(item, member, valueOf(slot, one));
    }
  }

  // Unlike a list, the target object may be missing. It is then made, so "/map" with the member
  // "a" turns {} into {"map":{"a":"..."}}. The object above it must exist.
  function placeMembers(
    slot: PluginRequestSecretSlot,
    { pointer, maxItems }: Extract<PluginSecretPlacement, { type: 'json-object-members' }>,
    binding: Bound,
  ): void {
    if (!('members' in binding) || binding.members.length > maxItems) {
      throw invalid('that request slot takes members by name');
    }
    const { parent, name } = body.place(pointer);
    if (!Object.hasOwn(parent, name)) setMember(parent, name, {});
    // Read back from the parent, so a new and an existing object are filled in the same way. An
    // existing member of the same name is overwritten.
    const target = parent[name];
    if (!isJsonRecord(target)) throw invalid('the parent of a JSON placement must be an object');
    for (const { key, binding: one } of binding.members) setMember(target, key, valueOf(slot, one));
  }

  // Slots are filled in the order of the bindings. If two of them write the same header, member or
  // certificate, the later one stays.
  for (const [slotId, binding] of Object.entries(bindings)) {
    const slot = requestSecretSlots.find(({ id }) => id === slotId);
    if (!slot) throw new ScopedHttpError('secret_slot_unknown', 'that request slot is not declared');
    const { placement } = slot;
    switch (placement.type) {
      case 'header':
        // The inner calls run first: valueOf records the plain text, then credentialHeader adds
        // the encoded forms to the same list, and at last the finished header is checked and set.
        placeHeader(placement.name, credentialHeader(placement.scheme, valueOf(slot, binding), values));
        break;
      case 'json-string': {
        const { parent, name } = body.place(placement.pointer);
        setMember(parent, name, valueOf(slot, binding));
        break;
      }
      case 'json-string-items':
        placeItems(slot, placement, binding);
        break;
      case 'json-object-members':
        placeMembers(slot, placement, binding);
        break;
      case 'client-private-key':
        clientCertificate = certificateOf(valueOf(slot, binding));
        break;
    }
  }
  // The text getter is read after the loop, once all placements are in. The certificate key is
  // left out if there is none, instead of being set to undefined.
  return { headers, body: body.text, values, ...(clientCertificate && { clientCertificate }) };
}
