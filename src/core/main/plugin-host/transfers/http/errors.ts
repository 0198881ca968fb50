import { PLUGIN_SENSITIVE_REF_REFUSALS } from '#contracts/plugin-api/secrets/refusals.ts';
import { BrokerCallError } from '#contracts/plugin-api/workers/lanes/call-flights.ts';
import {
  BoundaryError,
  createBoundaryCorrelationId,
  legacyBoundaryCategory,
} from '#contracts/shared/boundary/index.ts';
import type { BoundaryCategory } from '#contracts/shared/boundary/envelope.ts';
import type { BoundaryDetails } from '#contracts/shared/boundary/details.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { PluginSecretError } from '../../secrets/errors.ts';

const FAILURE_CODES = Object.freeze([
  ...Object.values(PLUGIN_SENSITIVE_REF_REFUSALS),
  'agent_image_content_limit',
  'agent_image_decode_limit',
  'agent_image_decoder_unavailable',
  'agent_image_format_unsupported',
  'http_body_too_large',
  'http_origin_grants_unavailable',
  'http_origin_invalid',
  'http_origin_not_granted',
  'http_origin_scope_unknown',
  'http_placement_invalid',
  'http_transfer_journal_unreadable',
  'notebook_server_credential_changed',
  'notebook_server_url_invalid',
  'plugin_principal_denied',
  'resource_body_not_json',
  'resource_destination_not_loopback',
  'resource_placeholder_mismatch',
  'resource_placeholder_unknown',
  'resource_request_unavailable',
  'response_decompression_limit',
  'response_header_limit',
  'secret_draft_outside_action',
  'transfer_cancelled',
  'transfer_idle_timeout',
  'transfer_refused',
  'transfer_target_changed',
  'transfer_timeout',
] as const);
export type PluginHttpFailureCode = (typeof FAILURE_CODES)[number];

abstract class HttpFailure extends Error {
  readonly code: PluginHttpFailureCode;

  constructor(code: PluginHttpFailureCode, message: string, options?: ErrorOptions) {
    super(`${code}: ${message}`, options);
    this.code = code;
  }
}

/** Neither its code nor its text holds a secret, a path or an address that the plugin didn't name. */
export class ScopedHttpError extends HttpFailure {
  override readonly name = 'ScopedHttpError';
}

/** What a request is refused for before it is sent. */
export class HttpRequestError extends HttpFailure {
  override readonly name = 'HttpRequestError';
}

export class HttpTransferError extends HttpFailure {
  override readonly name = 'HttpTransferError';
}

/** The code by which a plugin may learn of a failed request or download; null for any other error. */
export function pluginHttpFailureCode(error: unknown): string | null {
  const isOwn = [HttpFailure, PluginSecretError, BrokerCallError].some((kind) => error instanceof kind);
  return isOwn ? (error as { readonly code: string }).code : null;
}

const CATEGORIES: Readonly<Record<string, BoundaryCategory>> = {
  secret_echo_detected: 'validation',
  process_capacity_exceeded: 'rate_limit',
};
const UNCERTAIN_OUTCOME = /^outcome_unknown: (?:timeout|cancelled)$/;

/** The failure as a window learns of it: its code, and no text but that of an uncertain outcome. */
export function pluginOperationBoundary(
  error: unknown,
  operationId: string,
  details: BoundaryDetails,
  retryable = false,
): BoundaryError {
  const code = errorCode(error) ?? 'internal_error';
  const text = error instanceof Error ? error.message : '';
  return new BoundaryError(
    {
      code,
      category: CATEGORIES[code] ?? legacyBoundaryCategory(code),
      message: code === 'outcome_unknown' && UNCERTAIN_OUTCOME.test(text) ? text : code,
      operationId,
      details,
      retryable,
      correlationId: createBoundaryCorrelationId(),
    },
    { cause: error },
  );
}
