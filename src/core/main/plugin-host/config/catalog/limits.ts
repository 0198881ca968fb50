import { PLUGIN_CONFIG_APPLY_LIMITS } from '#contracts/plugin-api/configuration/apply-many.ts';
import { MAX_PLUGIN_CONFIG_TARGET_OPERATIONS } from '#contracts/plugin-api/packages/dependencies/configuration.ts';

export const PLUGIN_CONFIG_TARGET_CATALOGUE_LIMITS = Object.freeze({
  entries: 256,
  /** What a plugin may declare, it may also ask for. */
  operations: MAX_PLUGIN_CONFIG_TARGET_OPERATIONS,
  facts: 16,
});

export const PLUGIN_CONFIG_OPERATION_LIMITS = Object.freeze({
  /** Records and lists in a contract or in parameters. */
  graphItems: 2048,
  /** Of a contract as JSON. */
  bytes: 64 * 1024,
  /** Slots of a contract, and host sources in all. */
  bindings: PLUGIN_CONFIG_APPLY_LIMITS.bindings,
});

/** A selector may name a place in any product's own format. */
export const MAX_CONFIG_SELECTOR_SEGMENTS = 32;
export const MAX_CONFIG_FILE_SEGMENTS = 16;

/** Each has one text at a time. Their queue is short, and everybody who inspects a target shares it. */
export const MAX_CONFIG_PARSER_PROCESSES = 2;
