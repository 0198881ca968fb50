/**
 * A response capture takes a credential out of an HTTP answer before the plugin gets the body. The plugin holds a ref
 * in its place, and can use it only where its manifest says, and only for a while.
 */
import { utf8Length } from '../../shared/json/utf8.ts';
import { ownRow } from '../contracts/own.ts';
import { isPluginRefHandle } from '../contracts/refs.ts';
import { manifestValues } from '../packages/manifest-reading.ts';
import { isRecord, isWholeNumber, membersOf } from '../workers/argument-primitives/primitives.ts';
import { dropJsonPointer, isJsonRecord, readJsonPointer } from './json-pointer.ts';
import { PLUGIN_SENSITIVE_REF_LIMITS } from './limits.ts';
import { isCapturedSecretRef, type CapturedSecretRef } from './refs.ts';
import { hasRoom, planned, refuse, type Held, type Planned } from './refusals.ts';

/**
 * A use of 'http-binding' is held against the declaration's `allowedHttpBindings`, one of
 * 'secret-slot' against its `allowedSecretSlots`.
 */
export const PLUGIN_CAPTURED_SECRET_USES = Object.freeze(['http-binding', 'secret-slot'] as const);

const LIMITS = PLUGIN_SENSITIVE_REF_LIMITS.captured;
/**
 * Has no "g" flag, so `test` keeps no position between leaves. One line break in a leaf is enough
 * to refuse the whole capture.
 */
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;

export interface PlannedCapture {
  readonly id: string;
  /** The manifest's own record. */
  readonly declaration: Readonly<Record<string, unknown>>;
}

/** Before the request is sent. It has `requestedIds`, `redirectScopeIds`, the scope's `declarations` and `method`. */
export function planPluginSecretCapture(
  request: unknown,
  held?: Held<'refs' | 'bytes' | 'applicationRefs' | 'applicationBytes'>,
): Planned<{ captures: readonly PlannedCapture[]; reservedBytes: number }> {
  if (!isRecord(request)) return refuse('captureNotDeclared');
  const ids = manifestValues(request['requestedIds']);
  const declarations = manifestValues(request['declarations']);
  if (ids.length > LIMITS.perCall) return refuse('capacity');
  // Redirect scopes rule out captures only: a request that asks for none may still have them.
  if (ids.length > 0 && manifestValues(request['redirectScopeIds']).length > 0) return refuse('captureRedirect');
  if (declarations.length > LIMITS.declarationsPerScope) return refuse('captureNotDeclared');

  const captures: PlannedCapture[] = [];
  let reservedBytes = 0;
  for (const id of ids) {
    // A repeated id is refused, not merged, so that each planned capture has an id of its own to
    // look up its handle by.
    if (captures.some((capture) => capture.id === id)) return refuse('captureDuplicate');
    const declaration = declarations.filter(isRecord).find((declared) => declared['id'] === id);
    if (!declaration || typeof id !== 'string') return refuse('captureNotDeclared');
    if (!names(declaration['methods'], request['method'])) return refuse('captureMethodMismatch');
    if (!isWholeNumber(declaration['maxBytes'], 1, LIMITS.leafBytes)) return refuse('captureNotDeclared');
    // The real size is unknown before the answer, so the declared maximum is reserved. Two
    // captures with `maxBytes` 100 and 200 reserve 300, even if their texts turn out to take 90.
    reservedBytes += declaration['maxBytes'];
    captures.push(Object.freeze({ id, declaration }));
  }
  // Each pair is what this plan would add, then the limit it must fit under.
  const fits = hasRoom(held, {
    refs: [captures.length, LIMITS.refsPerInstallation],
    bytes: [reservedBytes, LIMITS.bytesPerInstallation],
    applicationRefs: [captures.length, LIMITS.refsPerApplication],
    applicationBytes: [reservedBytes, LIMITS.bytesPerApplication],
  });
  return fits ? planned({ captures: Object.freeze(captures), reservedBytes }) : refuse('capacity');
}

export interface PluginCaptureAnswer {
  readonly plan: { readonly captures: readonly PlannedCapture[] };
  readonly redirected?: boolean;
  readonly status: number;
  /** Without its parameters. */
  readonly contentType: string;
  /** Parsed; it may hold kept numbers. */
  readonly body: unknown;
  /** By capture id. */
  readonly handles: Readonly<Record<string, string>>;
  readonly revision: string;
  /**
   * Gets the secret in clear. The result carries neither the text nor its pointer, so this call is
   * the one chance to keep it.
   */
  readonly retain?: (id: string, text: string) => void;
}

export type PluginCaptureResult = Planned<{
  captures: readonly { readonly id: string; readonly ref: CapturedSecretRef }[];
  /** A copy without the captured leaves. */
  body: unknown;
  /**
   * The UTF-8 size of the texts really taken, not the sum that was reserved for them.
   */
  protectedBytes: number;
}>;

/** Takes all planned leaves or none: `retain` is called only once every one of them has passed. */
export function capturePluginSecrets(answer: PluginCaptureAnswer): PluginCaptureResult {
  const { plan, redirected, status, contentType, body, handles, revision, retain } = membersOf(answer);
  if (!isRecord(plan)) return refuse('captureInvalid');
  if (redirected === true) return refuse('captureRedirect');
  // The content type is compared whole, so "application/json; charset=utf-8" would be refused
  // here.
  if (!isWholeNumber(status, 200, 299) || contentType !== 'application/json' || !isJsonRecord(body)) {
    return refuse('captureInvalid');
  }

  const leaves: { id: string; pointer: unknown; text: string; ref: CapturedSecretRef }[] = [];
  for (const capture of manifestValues(plan['captures'])) {
    const { id, declaration } = membersOf(capture);
    const { jsonPointer: pointer, maxBytes } = membersOf(declaration);
    // Reads from the untouched body. Nothing is dropped until the loop is done, so one capture
    // can't hide a leaf from the next.
    const text = readJsonPointer(body, pointer);
    if (typeof id !== 'string' || typeof text !== 'string' || text === '') return refuse('captureInvalid');
    // The text's byte length is the lower bound for `maxBytes`. "ééé" is 3 characters but 6 bytes:
    // a maximum of 6 passes, 5 is refused.
    if (CONTROL_CHARACTER.test(text) || !isWholeNumber(maxBytes, utf8Length(text))) return refuse('captureInvalid');
    const handle = ownRow(membersOf(handles), id);
    // All refs of one answer share its `revision`; the handle is what tells them apart.
    if (!isPluginRefHandle(handle) || !isPluginRefHandle(revision)) return refuse('invalidCapturedSecretRef');
    leaves.push({ id, pointer, text, ref: Object.freeze({ handle, revision }) });
  }

  // The leaves are dropped from a copy, so the caller's `body` stays as it was parsed.
  const cleaned = copyOf(body);
  for (const { id, pointer, text } of leaves) {
    dropJsonPointer(cleaned, pointer);
    if (typeof retain === 'function') retain(id, text);
  }
  return planned({
    captures: Object.freeze(leaves.map(({ id, ref }) => Object.freeze({ id, ref }))),
    body: cleaned,
    protectedBytes: leaves.reduce((sum, { text }) => sum + utf8Length(text), 0),
  });
}

/** Without recursion, since a server chooses the depth; a member named "__proto__" stays a member. */
function copyOf(root: unknown): unknown {
  // Both the record of what is copied and the queue of what is still to fill. An object met twice
  // gets one copy.
  const copies = new Map<object, object>();
  const copy = (value: unknown) =>
    Array.isArray(value) || isJsonRecord(value)
      ? (copies.get(value) ?? copies.set(value, Array.isArray(value) ? [] : {}).get(value))
      : value;
  // Enters the root as an empty shell. For {a: {b: 1}} the loop fills the root, which enters a
  // shell for `a`, then visits that and sets `b`.
  const result = copy(root);
  // The loop also visits what is added to the map meanwhile.
  for (const [original, target] of copies) {
    for (const [key, member] of Object.entries(original)) {
      // Plain assignment to "__proto__" would set the prototype instead. The flags default to
      // false, and a member that isn't configurable couldn't be deleted from the copy.
      Object.defineProperty(target, key, { value: copy(member), enumerable: true, writable: true, configurable: true });
    }
  }
  return result;
}

/** One use of a captured text: `use`, `ref`, its `declaration`, `issuedAt`, `now`, `target`, and for a slot `mode`. */
export function planPluginCapturedSecretUse(request: unknown): Planned<{ outcome: 'bound' | 'set' | 'staged-set' }> {
  const { use, ref, declaration, issuedAt, now, target, mode } = membersOf(request);
  if (!names(PLUGIN_CAPTURED_SECRET_USES, use)) return refuse('capturedUseUnsupported');
  if (!isCapturedSecretRef(ref)) return refuse('invalidCapturedSecretRef');
  // The last millisecond counts: with a lifetime of 1000, a ref issued at 5000 passes at 6000 and
  // is refused at 6001.
  if (isWholeNumber(now) && isWholeNumber(issuedAt) && now - issuedAt > LIMITS.lifetimeMs) {
    return refuse('capturedExpired');
  }
  const { allowedHttpBindings, allowedSecretSlots } = membersOf(declaration);
  if (use === 'http-binding') {
    const { originScopeId, slotId } = membersOf(target);
    // Scope and slot must match within one entry; a scope from one and a slot from another allow
    // nothing.
    const allowed = manifestValues(allowedHttpBindings)
      .filter(isRecord)
      .some((binding) => binding['originScopeId'] === originScopeId && binding['slotId'] === slotId);
    return allowed ? planned({ outcome: 'bound' }) : refuse('capturedTargetNotAllowed');
  }
  // Only 'secret-slot' gets here, and its `target` is the slot's id itself, not a record as for a
  // binding.
  if (!names(allowedSecretSlots, target)) return refuse('capturedTargetNotAllowed');
  if (mode === 'direct') return planned({ outcome: 'set' });
  return mode === 'tx' ? planned({ outcome: 'staged-set' }) : refuse('capturedUseUnsupported');
}

function names(list: unknown, name: unknown): boolean {
  // A `name` that isn't a string never matches, even if the list holds the same value.
  return typeof name === 'string' && manifestValues(list).includes(name);
}
