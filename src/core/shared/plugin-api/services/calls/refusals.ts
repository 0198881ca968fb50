/** What a plugin may learn of a failed service call: a code of this list, or one that the provider's contract names. */
import {
  isPluginServiceDeclaredFailureCode,
  PluginMainServiceDeclaredFailure,
  PluginMainServiceError,
  pluginMainServiceRefused,
} from '#contracts/plugin-api/services/service-error.ts';
import { PLUGIN_SERVICE_CONTROL_CODES } from '#contracts/plugin-api/services/control.ts';
import { PLUGIN_SERVICE_DELEGATION_REFUSALS } from '#contracts/plugin-api/services/delegation.ts';
import { PLUGIN_SERVICE_REF_REFUSALS } from '#contracts/plugin-api/services/ref-delegation.ts';
import { PLUGIN_LANE_CODES } from '#contracts/plugin-api/workers/lanes/limits.ts';
import { BoundaryError } from '#contracts/shared/boundary/envelope.ts';

/** Diagnostics may name these too. */
export const PLUGIN_SERVICE_MAIN_REFUSALS: ReadonlySet<string> = new Set([
  ...PLUGIN_SERVICE_CONTROL_CODES,
  ...Object.values(PLUGIN_SERVICE_DELEGATION_REFUSALS),
  ...Object.values(PLUGIN_SERVICE_REF_REFUSALS),
  'outcome_unknown',
  'provider_protocol_error',
  'service_binding_unavailable',
  'service_builtin_product_required',
  'service_call_depth_exceeded',
  'service_call_parent_invalid',
  'service_cancellation_invalid',
  'service_event_backpressure',
  'service_event_invalid',
  'service_event_limit_exceeded',
  'service_event_undeclared',
  'service_handle_invalid',
  'service_idempotency_answer_gone',
  'service_idempotency_key_invalid',
  'service_idempotency_key_required',
  'service_idempotency_key_reused',
  'service_idempotency_key_unexpected',
  'service_operation_cancelled',
  'service_operation_timeout',
  'service_operation_undeclared',
  'service_provider_ambiguous',
  'service_provider_selection_required',
  'service_publication_refused',
  'service_request_invalid',
  'service_request_limit_exceeded',
  'service_requirement_ambiguous',
  'service_response_invalid',
  'service_revision_invalid',
  'service_selection_not_user',
  'service_selection_stale',
  'service_wire_adapter_mismatch',
]);

/** A provider's worker answered with a failure, in its own words. */
export class ProviderAnsweredFailure extends Error {}

/** The same failure in a form that its consumer may see. No text of a provider passes. */
export function asServiceRefusal(error: unknown): Error {
  if (error instanceof PluginMainServiceError || error instanceof PluginMainServiceDeclaredFailure) return error;
  const known =
    error instanceof BoundaryError ? error.envelope : (error as { code?: unknown; message?: unknown } | null);
  const { code, message } = known ?? {};
  if (typeof code === 'string' && PLUGIN_SERVICE_MAIN_REFUSALS.has(code)) {
    const refusal = pluginMainServiceRefused(code, typeof message === 'string' ? message : code);
    refusal.cause = error;
    return refusal;
  }
  const failure = pluginMainServiceRefused('service_operation_failed', 'Service operation failed');
  failure.cause = error;
  return failure;
}

/** `declared` are the codes of the contract file; a service of the product's own may answer any code of the form. */
export function providerFailure(
  { message: code }: ProviderAnsweredFailure,
  declared: readonly string[] | undefined,
  dispatched: boolean,
): Error {
  if (code === PLUGIN_LANE_CODES.queueExhausted && !dispatched) {
    return pluginMainServiceRefused('service_call_capacity_exceeded', 'The provider has no room for another call');
  }
  if (isPluginServiceDeclaredFailureCode(code)) {
    if (declared?.includes(code) ?? true) return new PluginMainServiceDeclaredFailure(code);
    return pluginMainServiceRefused('provider_protocol_error', 'The provider answered with an undeclared failure');
  }
  return pluginMainServiceRefused('service_operation_failed', 'Service operation failed');
}

/** After these nobody knows whether the provider has done the work. */
const INDEFINITE: ReadonlySet<string> = new Set([
  'service_operation_timeout',
  'service_provider_unavailable',
  'service_operation_cancelled',
  'service_call_cancelled',
  'provider_protocol_error',
  'plugin_revoked',
]);

/** A keyed write whose end nobody saw is never made again for its key. */
export function isOutcomeUnknown(
  error: Error,
  call: { readonly dispatched: boolean; readonly readOnly: boolean; readonly keyed: boolean },
): boolean {
  const { code } = error as { readonly code?: unknown };
  const isIndefinite = typeof code !== 'string' || INDEFINITE.has(code);
  return call.dispatched && !call.readOnly && call.keyed && isIndefinite;
}
