/*
 * Reduces an adapter's answer to the capabilities that the program knows, so that later code can
 * rely on their types and sizes. Flags are copied only when boolean, and lists are filtered and
 * capped. Entries that don't fit are left out without an error.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import {
  DEBUG_FEATURE_CAPABILITY,
  GENERAL_DEBUG_CAPABILITIES,
  type DebugCapabilities,
  type DebugExceptionFilter,
} from '#contracts/shared/debug/features.ts';
import { MAX_DEBUG_FEATURE_ITEMS } from '#contracts/shared/debug/limits.ts';
import { isBoundedText } from '#contracts/shared/lsp/protocol.ts';
import { CAPABILITY_LIMITS } from '../limits.ts';
import { recordsIn, textIn, type DapRecord } from '../protocol/untrusted.ts';

/**
 * A feature mapped to null has no flag to look for, so it is taken out here.
 */
const FLAGS = [
  ...GENERAL_DEBUG_CAPABILITIES,
  ...Object.values(DEBUG_FEATURE_CAPABILITY).filter((flag) => flag !== null),
];

/** Copies what is known of an adapter's answer to "initialize", field by field, and nothing else. */
export function normalizeCapabilities(answer: unknown): DebugCapabilities {
  if (!isPlainRecord(answer)) return {};
  const { exceptionBreakpointFilters: filters, completionTriggerCharacters: triggers } = answer;
  // A missing list stays absent, but `supportsExceptionFilterOptions` is set either way: anything
  // except true becomes false. Triggers are filtered before they are capped, so unusable ones take
  // no places.
  return {
    ...Object.fromEntries(
      FLAGS.filter((flag) => typeof answer[flag] === 'boolean').map((flag) => [flag, answer[flag]]),
    ),
    supportsExceptionFilterOptions: answer.supportsExceptionFilterOptions === true,
    ...(Array.isArray(filters) && {
      exceptionBreakpointFilters: recordsIn(filters, MAX_DEBUG_FEATURE_ITEMS).flatMap(exceptionFilterOf),
    }),
    ...(Array.isArray(triggers) && {
      completionTriggerCharacters: triggers
        .filter((trigger) => isBoundedText(trigger, CAPABILITY_LIMITS.triggerChars))
        .slice(0, CAPABILITY_LIMITS.triggers),
    }),
  };
}

/**
 * Gives a list of one or none, which lets `flatMap` drop unusable entries.
 */
function exceptionFilterOf(entry: DapRecord): DebugExceptionFilter[] {
  const { filter, label, description, conditionDescription } = entry;
  const { nameChars, descriptionChars } = CAPABILITY_LIMITS;
  // The filter's id goes back to the adapter later, so an overlong one is refused and not
  // shortened.
  if (!isBoundedText(filter, nameChars) || !isBoundedText(label, nameChars)) return [];
  return [
    {
      filter,
      label,
      default: entry.default === true,
      supportsCondition: entry.supportsCondition === true,
      ...(typeof description === 'string' && { description: textIn(description, descriptionChars) }),
      ...(typeof conditionDescription === 'string' && {
        conditionDescription: textIn(conditionDescription, descriptionChars),
      }),
    },
  ];
}
