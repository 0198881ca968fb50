/** How the failure of a provider, or of the road to it, is told to a consumer. */
import {
  isPluginServiceDeclaredFailureCode,
  PluginMainServiceDeclaredFailure,
  pluginMainServiceRefused,
} from '#contracts/plugin-api/services/service-error.ts';

/** The provider may or may not have done its work. */
const INDEFINITE: ReadonlySet<unknown> = new Set([
  'service_operation_timeout',
  'service_call_timeout',
  'service_provider_unavailable',
  'service_operation_cancelled',
  'service_call_cancelled',
  'provider_protocol_error',
  'plugin_revoked',
  'outcome_unknown',
]);

export function isIndefiniteServiceFailure(error: unknown): boolean {
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  return typeof code !== 'string' || INDEFINITE.has(code);
}

/**
 * A provider's worker says that it failed with a text. If that begins with a code that the contract lists, the consumer
 * gets the code. Anything else says nothing that a consumer could rely on, and may hold what it mustn't see.
 */
export function providerServiceFailure(text: string, declared: readonly string[]): Error {
  const [code = ''] = text.split(':', 1);
  if (isPluginServiceDeclaredFailureCode(code) && declared.includes(code)) {
    return new PluginMainServiceDeclaredFailure(code);
  }
  return pluginMainServiceRefused('provider_protocol_error', 'The service provider failed without a declared failure');
}

export interface EndedServiceCall {
  readonly dispatched: boolean;
  readonly idempotencyKey?: string | undefined;
  readonly effect?: 'read' | 'mutating' | 'external' | undefined;
}

/** What the consumer is told when its call has failed for good. */
export function terminalWireError(error: unknown, { dispatched, idempotencyKey, effect }: EndedServiceCall): Error {
  const changes = effect === 'mutating' || effect === 'external';
  if (dispatched && idempotencyKey !== undefined && changes && isIndefiniteServiceFailure(error)) {
    return pluginMainServiceRefused('outcome_unknown', 'The service call ended without a definite outcome');
  }
  return error instanceof Error ? error : new Error(String(error));
}
