/** Why something of a visual is refused: a code, and a short detail such as an id, a field or a number. */
import { asText } from '../../contracts/own.ts';

export const PLUGIN_VISUAL_CODES = Object.freeze({
  declarationInvalid: 'visual_declaration_invalid',
  declarationLimit: 'visual_declaration_limit',
  declarationDuplicate: 'visual_declaration_duplicate',
  contractMalformed: 'visual_contract_malformed',
  modelSchemaInvalid: 'visual_model_schema_invalid',
  resourceSlotInvalid: 'visual_resource_slot_invalid',
  eventInvalid: 'visual_event_invalid',
  eventSlotsInvalid: 'visual_event_slots_invalid',
  renderOperationInvalid: 'visual_render_operation_invalid',
  modelTooLarge: 'visual_model_too_large',
  modelNotData: 'visual_model_not_data',
  modelMismatch: 'visual_model_mismatch',
  resourceMalformed: 'visual_resource_malformed',
  resourceUndeclared: 'visual_resource_undeclared',
  nodeInvalid: 'visual_node_invalid',
  modelRevisionExhausted: 'visual_model_revision_exhausted',
  modelRevisionStale: 'visual_model_revision_stale',
  eventMalformed: 'visual_event_malformed',
  eventUnknown: 'visual_event_unknown',
  eventStale: 'visual_event_stale',
  eventPayloadInvalid: 'visual_event_payload_invalid',
  markerMalformed: 'visual_marker_malformed',
  markerSpent: 'visual_marker_spent',
  markerForeign: 'visual_marker_foreign',
  markerNotVisible: 'visual_marker_not_visible',
  markerStale: 'visual_marker_stale',
  renderUnknown: 'visual_render_unknown',
  renderInputInvalid: 'visual_render_input_invalid',
  renderIncomplete: 'visual_render_incomplete',
  renderMediaMismatch: 'visual_render_media_mismatch',
  renderTooLarge: 'visual_render_too_large',
  renderTooManyPixels: 'visual_render_too_many_pixels',
  renderDeadlineExceeded: 'visual_render_deadline_exceeded',
});

/** Filling a resource slot. */
export const PLUGIN_VISUAL_RESOURCE_CODES = Object.freeze({
  tooLarge: 'visual_resource_too_large',
  unavailable: 'visual_resource_unavailable',
  mediaMismatch: 'visual_resource_media_mismatch',
});

/** Finding the contract of a visual that is asked for. */
export const PLUGIN_VISUAL_GATE_CODES = Object.freeze({ absent: 'visual_absent', undeclared: 'visual_undeclared' });

/** Proving that a render is what it claims to be. */
export const PLUGIN_VISUAL_RENDER_CODES = Object.freeze({ unverified: 'visual_render_unverified' });

export interface PluginVisualRefusal {
  readonly code: string;
  readonly detail: string;
}

/** A detail may be whatever a page sent. */
const MAX_DETAIL_LENGTH = 256;

export function visualRefusal(code: string, detail: unknown): PluginVisualRefusal {
  return Object.freeze({ code, detail: asText(detail).slice(0, MAX_DETAIL_LENGTH) });
}

export const NOT_COMPILED = visualRefusal(PLUGIN_VISUAL_CODES.contractMalformed, 'contract');
