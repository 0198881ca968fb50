import { isDocumentRefValue } from '../../contracts/refs.ts';
import { isNumber, isPath, isRecord } from './primitives.ts';
import { argumentList, either, listOf, oneOf, optional, shape, text, wholeNumber } from './shapes.ts';

/** Of one call from a worker. */
export const PLUGIN_WORKER_PROBLEM_LIMITS = Object.freeze({ path: 4096, diagnostics: 100, message: 4000, code: 128 });
const MAX_SOURCE_LENGTH = 128;

export const isDiagnosticPosition = shape({ line: wholeNumber(), character: wholeNumber() });

export const isWorkerDiagnostic = shape({
  range: shape({ start: isDiagnosticPosition, end: isDiagnosticPosition }),
  message: text(0, PLUGIN_WORKER_PROBLEM_LIMITS.message),
  severity: optional(oneOf(1, 2, 3, 4)),
  code: optional(either(text(0, PLUGIN_WORKER_PROBLEM_LIMITS.code), isNumber)),
  source: optional(text(0, MAX_SOURCE_LENGTH)),
});

/** A file, all its problems, and the document that they were found in. */
export const isPublishProblemsArgs = argumentList(
  text(1, PLUGIN_WORKER_PROBLEM_LIMITS.path),
  listOf(isWorkerDiagnostic, 0, PLUGIN_WORKER_PROBLEM_LIMITS.diagnostics),
  optional(isDocumentRefValue),
);

export const PLUGIN_PROBLEM_LIMITS = Object.freeze({
  code: 128,
  message: 4000,
  /** Of one file. */
  problems: 1000,
  /** Files with problems of one plugin. */
  paths: 10_000,
});

/** A file and its problems. The window gives each record its shape. */
export const isPublishableProblemList = argumentList(isPath, listOf(isRecord, 0, PLUGIN_PROBLEM_LIMITS.problems));
