/** How the planners of sensitive refs answer. Callers put a refusal's code on the wire unchanged. */
import { isWholeNumber, membersOf } from '../workers/argument-primitives/primitives.ts';

/**
 * Planners pick a refusal by its key, and only the value leaves the host. A key can be renamed
 * freely with its uses, but changing a value changes what callers receive. The const assertion
 * keeps the values as literals, from which the union of codes below is derived.
 */
export const PLUGIN_SENSITIVE_REF_REFUSALS = Object.freeze({
  capacity: 'ref_capacity_exhausted',
  sensitiveTextTooLarge: 'sensitive_text_too_large',
  sensitiveTextClassUnknown: 'sensitive_text_class_unknown',
  sensitiveTextSourceUnsupported: 'sensitive_text_source_unsupported',
  sensitiveTextViewRequired: 'sensitive_text_view_required',
  invalidSensitiveTextRef: 'invalid_sensitive_text_ref',
  secretSlotUnknown: 'secret_slot_unknown',
  secretSelectorInvalid: 'secret_selector_invalid',
  secretScopeMismatch: 'secret_scope_mismatch',
  secretKindMismatch: 'secret_kind_mismatch',
  secretRevisionConflict: 'secret_revision_conflict',
  secretEmpty: 'secret_empty',
  secretSlotCapacity: 'secret_slot_capacity',
  secretStoreUnavailable: 'secret_store_unavailable',
  secretWriteUnsupported: 'secret_write_unsupported',
  invalidSecretRef: 'invalid_secret_ref',
  captureNotDeclared: 'response_capture_not_declared',
  captureDuplicate: 'response_capture_duplicate',
  captureMethodMismatch: 'response_capture_method_mismatch',
  captureInvalid: 'response_secret_capture_invalid',
  captureRedirect: 'redirect_requires_new_call',
  capturedTargetNotAllowed: 'captured_secret_target_not_allowed',
  capturedUseUnsupported: 'captured_secret_use_unsupported',
  capturedExpired: 'captured_secret_expired',
  invalidCapturedSecretRef: 'invalid_captured_secret_ref',
  transferVariantUnsupported: 'transfer_variant_unsupported',
  transferMethodUnsupported: 'transfer_method_unsupported',
  transferTargetInvalid: 'transfer_target_invalid',
  transferByteCap: 'transfer_byte_cap',
  transferStartRejectsOptions: 'transfer_start_rejects_options',
  transferRevisionConflict: 'transfer_revision_conflict',
  transferSnapshotInvalid: 'transfer_snapshot_invalid',
  transferAlreadyTerminal: 'transfer_already_terminal',
  transferNotTerminal: 'transfer_not_terminal',
  transferNotSuccessful: 'transfer_not_successful',
  transferAlreadyClaimed: 'transfer_already_claimed',
  transferClaimExpired: 'transfer_claim_expired',
  transferClaimForbidden: 'transfer_claim_forbidden',
  invalidHttpTransferRef: 'invalid_http_transfer_ref',
} as const);

/**
 * Makes a misspelled key in a call to refuse a type error.
 */
type RefusalKey = keyof typeof PLUGIN_SENSITIVE_REF_REFUSALS;
export type PluginSensitiveRefusalCode = (typeof PLUGIN_SENSITIVE_REF_REFUSALS)[RefusalKey];

export interface PluginSensitiveRefusal {
  readonly ok: false;
  readonly refusal: PluginSensitiveRefusalCode;
}

/**
 * Testing ok tells the two halves apart: the plan's members can be read only after it is known to
 * be true, and the refusal only when it is false.
 */
export type Planned<Members> = ({ readonly ok: true } & Readonly<Members>) | PluginSensitiveRefusal;

/** What the caller has counted. An absent count is 0. */
export type Held<Name extends string> = Readonly<Partial<Record<Name, number>>>;

export function refuse(key: RefusalKey): PluginSensitiveRefusal {
  return Object.freeze({ ok: false, refusal: PLUGIN_SENSITIVE_REF_REFUSALS[key] });
}

/**
 * The members are spread after ok, so none of them may bear that name. The const parameter keeps a
 * literal such as 'set' from widening to string. Freezing is shallow, which is why
 * planPluginSecretWrite freezes the ref it passes in.
 */
export function planned<const Members extends object>(members: Members): Planned<Members> {
  return Object.freeze({ ok: true, ...members });
}

/** Whether each amount asked for fits under its ceiling beside the held count of that name. */
export function hasRoom<Name extends string>(
  held: Held<Name> | undefined,
  asks: Readonly<Record<Name, readonly [amount: number, ceiling: number]>>,
): boolean {
  // The ceiling itself may be reached: with a maximum of 2 records, one held and one asked for
  // fit, while two held and one asked for don't.
  return Object.entries<readonly [number, number]>(asks).every(([name, [amount, ceiling]]) => {
    // Only names that are asked for are read, so a whole context can be passed as the held counts.
    const count = membersOf(held)[name] ?? 0;
    // A count that isn't a whole number leaves no room instead of slipping through the comparison.
    // The amount isn't checked here, so callers test it first.
    return isWholeNumber(count) && count + amount <= ceiling;
  });
}
