/**
 * Codes with which a sidecar transfer is refused, looked up by a short key; the object is frozen,
 * so they cannot be reassigned at run time.
 */
export const PLUGIN_SIDECAR_TRANSFER_REFUSALS = Object.freeze({
  invalid: 'transfer_invalid',
  fieldTaken: 'transfer_field_taken',
  closed: 'transfer_closed',
  started: 'transfer_already_started',
  capacity: 'transfer_capacity',
  sizeLimit: 'transfer_size_limit',
  slotMismatch: 'transfer_source_slot_mismatch',
  spent: 'transfer_source_spent',
  sourceUnknown: 'transfer_source_unknown',
  sourceChanged: 'transfer_source_changed',
  targetUnknown: 'transfer_target_unknown',
  targetChanged: 'transfer_target_changed',
} as const);
