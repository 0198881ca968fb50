/** How a plugin names where a secret goes. It binds what it holds; a draft becomes its wire form just before use. */
import { isPluginLocalId } from '../contracts/identity.ts';
import { isPluginOpaqueRef, isPluginRefHandle, isRootRefValue } from '../contracts/refs.ts';
import { isPluginHttpObjectMemberKey } from '../http/placements.ts';
import { isSecretDraftHandle, PLUGIN_SECRET_DRAFT_LIMITS } from './drafts.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';
import {
  distinct,
  either,
  listOf,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  wholeNumber,
  type AnyTest,
  type Test,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';
import {
  PLUGIN_SECRET_BINDING_ITEM_INDEX_MAX,
  PLUGIN_SECRET_BINDING_ITEMS_MAX,
  PLUGIN_SECRET_BINDING_SLOTS_MAX,
  PLUGIN_SENSITIVE_REF_LIMITS,
} from './limits.ts';
import { isCapturedSecretRef, isPluginSecretScope, isSecretRef } from './refs.ts';

const MAX_URL_LENGTH = 8192;

const stored = shape({ secret: isSecretRef });
const captured = shape({ captured: isCapturedSecretRef });
const resource = shape({ resource: isPluginOpaqueRef });

/** A draft as a plugin names it. */
export const isSecretDraftValue = shape({ draft: isSecretDraftHandle });
/** A draft as the host gets it: what the person typed, or the host's handle of what was imported. */
export const isSecretDraftWire = either(
  shape({ text: text(0, PLUGIN_SECRET_DRAFT_LIMITS.valueLength) }),
  shape({ imported: isPluginRefHandle }),
);

/** One binding of an HTTP request, as a plugin writes it and as the host gets it. */
export const isWorkerHttpSecretBinding = either(stored, captured, isSecretDraftValue);
export const isPluginSecretBindingWire = either(stored, captured, isSecretDraftWire);
export type PluginSecretBindingWire = Tested<typeof isPluginSecretBindingWire>;

/** The same of a sidecar call, which takes a resource and no captured secret. */
export const isWorkerSidecarSecretBinding = either(stored, resource, isSecretDraftValue);
export const isPluginSidecarSecretBindingWire = either(stored, resource, isSecretDraftWire);
export type PluginSidecarSecretBindingWire = Tested<typeof isPluginSidecarSecretBindingWire>;

export type SecretBindingMap<One> = Readonly<
  Record<
    string,
    | One
    | { readonly items: readonly { readonly index: number; readonly binding: One }[] }
    | { readonly members: readonly { readonly key: string; readonly binding: One }[] }
  >
>;

/** Binds the elements of a list by position. */
export function pluginSecretBindingItemsOk(value: unknown, one: AnyTest): boolean {
  const item = shape({ index: wholeNumber(0, PLUGIN_SECRET_BINDING_ITEM_INDEX_MAX), binding: present(one) });
  return shape({ items: distinct(listOf(item, 1, PLUGIN_SECRET_BINDING_ITEMS_MAX), ({ index }) => index) })(value);
}

/** Binds the members of a record by name. */
export function pluginSecretBindingMembersOk(value: unknown, one: AnyTest): boolean {
  const member = shape({ key: isPluginHttpObjectMemberKey, binding: present(one) });
  return shape({ members: distinct(listOf(member, 1, PLUGIN_SECRET_BINDING_ITEMS_MAX), ({ key }) => key) })(value);
}

function present(test: AnyTest): AnyTest {
  return (value) => value !== undefined && test(value);
}

/** By slot id: one binding, an item list or a member list. It may be empty. */
export function bindingMapOf<One extends AnyTest>(one: One): Test<SecretBindingMap<Tested<One>>> {
  const isEntry = (entry: unknown) =>
    one(entry) || pluginSecretBindingItemsOk(entry, one) || pluginSecretBindingMembersOk(entry, one);
  return recordOf(isPluginLocalId, isEntry, PLUGIN_SECRET_BINDING_SLOTS_MAX) as Test<SecretBindingMap<Tested<One>>>;
}

/** The `secrets` of a sidecar call, as a plugin writes them. */
export const isWorkerSidecarSecretLane = bindingMapOf(isWorkerSidecarSecretBinding);

/** The form alone; `pluginSecretSelectorIssue` holds it against its slot. */
export const isSecretSelectorWire = shape({
  recordId: optional(text(1, PLUGIN_SENSITIVE_REF_LIMITS.secret.recordIdBytes)),
  root: optional(isRootRefValue),
});

/** What the slot must hold for a change to apply. */
export const isSecretExpectation = either(oneOf('absent'), isSecretRef);

/** The check of a slot's change, around that of a new value: `isSecretDraftValue` or `isSecretDraftWire`. */
export function secretChangeOf<NewValue extends AnyTest>(newValue: NewValue) {
  return shape({
    slotId: isPluginLocalId,
    selector: isSecretSelectorWire,
    expected: isSecretExpectation,
    value: either(shape({ clear: oneOf(true) }), (value: unknown): value is Tested<NewValue> => {
      const keys = isRecord(value) ? Object.keys(value) : [];
      return keys.length === 1 && keys[0] !== 'clear' && newValue(value);
    }),
  });
}

/** Where a credential from before the secret slots lay, and what it was for. */
export const isLegacyAdoption = shape({
  legacyScope: optional(isPluginSecretScope),
  originScopeId: optional(isPluginLocalId),
  url: optional(text(1, MAX_URL_LENGTH)),
});
