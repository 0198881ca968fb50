/*
 * Builds the previews' errors from a code alone. The first matching pattern sets the category,
 * 'validation' if none matches: 'web_preview_operation_timeout' gives 'timeout', the one category
 * that is marked as retryable.
 */
import { type BoundaryCategory, BoundaryError, createBoundaryCorrelationId } from '#contracts/shared/boundary/index.ts';

const CATEGORIES: readonly (readonly [RegExp, BoundaryCategory])[] = [
  [/mismatch/, 'authorization'],
  [/timeout/, 'timeout'],
  [/closed|cancelled/, 'cancelled'],
  [/budget/, 'rate_limit'],
  [/stale/, 'conflict'],
];

export function webPreviewFailure(
  code: string,
  category = CATEGORIES.find(([words]) => words.test(code))?.[1] ?? 'validation',
): BoundaryError {
  return new BoundaryError({
    code,
    category,
    message: code,
    retryable: category === 'timeout',
    operationId: 'web.preview',
    correlationId: createBoundaryCorrelationId(),
  });
}
