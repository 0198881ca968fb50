import { isPath, isRecord } from './primitives.ts';
import { argumentList, listOf } from './shapes.ts';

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
