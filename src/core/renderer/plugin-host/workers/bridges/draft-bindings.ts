/** Where the name of a secret draft becomes its value, on the way to the host and only while the person acts. */
import type { SecretBindingMap } from '#contracts/plugin-api/secrets/binding-wires.ts';

/**
 * Both readers of drafts are optional. Without `draftImported` a draft is taken as text, and
 * without `draftValue` that fails with `NO_SECRET_DRAFTS`.
 */
export interface SecretDraftPorts {
  acting(): boolean;
  draftValue?(handle: string): string;
  draftImported?(handle: string): string | null;
}

export type DraftWire = { readonly text: string } | { readonly imported: string };
type Draft = { readonly draft: string };

export const NO_SECRET_DRAFTS = 'invalid_secret_draft_ref: this plugin holds no secret drafts';

function assertActing(ports: SecretDraftPorts): void {
  if (ports.acting()) return;
  throw new Error('secret_draft_outside_action: a draft is bound only inside the action that submits it');
}

/**
 * Refuses an empty field here, so the host never gets an empty text as a credential.
 */
export function draftText(ports: SecretDraftPorts, handle: string): string {
  assertActing(ports);
  if (!ports.draftValue) throw new Error(NO_SECRET_DRAFTS);
  const value = ports.draftValue(handle);
  if (value === '') throw new Error('secret_empty: an empty field is not a credential');
  return value;
}

/**
 * An import is tried first. Null, undefined or an empty string falls through to the typed text,
 * with its own checks.
 */
export function draftWire(ports: SecretDraftPorts, handle: string): DraftWire {
  assertActing(ports);
  const imported = ports.draftImported?.(handle);
  return imported ? { imported } : { text: draftText(ports, handle) };
}

type Resolved<One> = Exclude<One, Draft> | DraftWire;
/**
 * Slots that hold a list are left out, so that only single bindings are resolved by type.
 */
type Binding<Map> =
  Map extends Readonly<Record<string, infer Slot>> ? Exclude<Slot, { items: unknown } | { members: unknown }> : never;

export function resolveBindings<Map extends SecretBindingMap<object>>(
  ports: SecretDraftPorts,
  bindings: Map | undefined,
): SecretBindingMap<Resolved<Binding<Map>>> | undefined {
  if (!bindings) return undefined;
  // A binding that names no draft passes unchanged, as the same object.
  const resolve = (binding: object): object =>
    'draft' in binding ? draftWire(ports, (binding as Draft).draft) : binding;
  // Copies each entry, so the caller's lists keep their draft names.
  const each = (list: unknown): object[] =>
    (list as readonly { readonly binding: object }[]).map((entry) => ({ ...entry, binding: resolve(entry.binding) }));
  // One draft that can't be resolved throws and ends the whole map. A typed draft turns `{ a: {
  // draft: 'd' } }` into `{ a: { text: … } }`.
  const slots = Object.entries<object>(bindings).map(([id, slot]) => {
    if ('items' in slot) return [id, { items: each(slot.items) }];
    return [id, 'members' in slot ? { members: each(slot.members) } : resolve(slot)];
  });
  return Object.fromEntries(slots);
}
