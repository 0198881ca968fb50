import { type Check, record, text } from '../channels/checks.ts';
import { workspaceRelativePath } from './workspace-relative-path.ts';

/** Above the formatter's own bound, so that a large document gets that answer and not a refused call. */
export const MAX_QUALITY_FORMAT_CONTENT_CHARS = 8 * 1024 * 1024;
/** Prettier takes most of a minute for more. */
export const PRETTIER_MAX_INPUT_BYTES = 4 * 1024 * 1024;
const MAX_ROOT_CHARS = 4096;

export const FORMAT_FAILURE_CODES = [
  'format_provider_unavailable',
  'format_edits_invalid',
  'format_timeout',
  'format_cancelled',
  'format_document_stale',
] as const;

export type FormatFailureCode = (typeof FORMAT_FAILURE_CODES)[number];

/** "applicable": the project configures Prettier for the file. "fallback": Prettier knows the file's type. */
export type FormatApplicability = 'applicable' | 'fallback' | 'inapplicable';

export interface QualityFacts {
  readonly applicability: FormatApplicability;
}

export interface QualityFormatRequest {
  readonly workspaceRoot: string;
  /** Relative to the root. */
  readonly path: string;
  readonly content: string;
}

const FAILURE_CODES = {
  'no-workspace': 'format_provider_unavailable',
  'unauthorized-path': 'format_provider_unavailable',
  'inapplicable-document': 'format_provider_unavailable',
  'provider-failed': 'format_provider_unavailable',
  'plugin-unavailable': 'format_provider_unavailable',
  'project-code': 'format_provider_unavailable',
  'config-invalid': 'format_provider_unavailable',
  'document-too-large': 'format_edits_invalid',
  'output-too-large': 'format_edits_invalid',
  'syntax-error': 'format_edits_invalid',
  timeout: 'format_timeout',
  cancelled: 'format_cancelled',
} as const satisfies Record<string, FormatFailureCode>;

export type FormatFailureReason = keyof typeof FAILURE_CODES;

export interface QualityFormatFailure {
  readonly ok: false;
  readonly failureCode: FormatFailureCode;
  readonly reason: FormatFailureReason;
  /** The configuration file that is at fault, relative to the root. */
  readonly file?: string;
}

export type QualityFormatAnswer =
  | { readonly ok: true; readonly formatted: string; readonly changed: boolean }
  | QualityFormatFailure;

export function formatFailure(reason: FormatFailureReason): QualityFormatFailure {
  return { ok: false, failureCode: FAILURE_CODES[reason], reason };
}

export const qualityRoot: Check<string> = text({ min: 1, max: MAX_ROOT_CHARS });
export const qualityFormatRequest: Check<QualityFormatRequest> = record({
  workspaceRoot: qualityRoot,
  path: workspaceRelativePath,
  content: text({ max: MAX_QUALITY_FORMAT_CONTENT_CHARS }),
});
