/*
 * Turns the codes with which assistants and their checks fail into sentences for the person. Two
 * tables map codes to message keys, one for failed tasks and one for checks that did not pass, and
 * several codes may share a sentence. The functions differ in what they do with an unknown code: a
 * check's is returned bare, a task's is put into a general sentence.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';

/**
 * The whole message has to be a code: one of the four prefixes and at least one more part, in
 * lower case letters. "task_not_known_here" fits; "ide" alone, a digit or a space does not.
 */
const CODE = /^(?:ide|task|provider|agent)(?:_[a-z]+)+$/;

const STALE = 'ai.failures.stale';
/**
 * More than a wording: `isProviderLoss` compares with this key, so a code mapped to it also counts
 * as the loss of the plugin.
 */
const NO_ANSWER = 'ai.failures.noAnswer';
const BAD_REPORT = 'ai.intelligence.badReport';
const CANCELLED = 'ai.failures.cancelled';
const UNCONFIRMED = 'ai.failures.unconfirmed';

const SENTENCES: Readonly<Record<string, MessageKey | undefined>> = {
  ide_action_source_stale: STALE,
  ide_testing_source_stale: STALE,
  ide_refactoring_source_stale: STALE,
  ide_action_unavailable: NO_ANSWER,
  task_execution_unavailable: NO_ANSWER,
  provider_unavailable: NO_ANSWER,
  provider_call_failed: NO_ANSWER,
  provider_generation_stale: NO_ANSWER,
  task_execution_ambiguous: 'ai.failures.ambiguous',
  ide_action_report_invalid: BAD_REPORT,
  ide_action_report_missing: BAD_REPORT,
  ide_action_result_invalid: BAD_REPORT,
  ide_action_path_invalid: BAD_REPORT,
  ide_refactoring_invalid: BAD_REPORT,
  ide_refactoring_result_invalid: BAD_REPORT,
  ide_debug_regression_report_mismatch: BAD_REPORT,
  ide_action_cancelled: CANCELLED,
  ide_test_run_cancelled: CANCELLED,
  ide_debug_regression_unverified: UNCONFIRMED,
  ide_generated_test_unverified: UNCONFIRMED,
  ide_benchmark_unavailable: UNCONFIRMED,
  ide_test_coverage_stale: 'ai.failures.coverage',
  ide_testing_source_unavailable: 'ai.failures.project',
  task_view_unavailable: 'ai.failures.view',
};

const REASONS: Readonly<Record<string, MessageKey | undefined>> = {
  ide_project_checks_incomplete: 'ai.checks.incomplete',
  ide_refactoring_checks_incomplete: 'ai.checks.incomplete',
  ide_project_checks_failed: 'ai.checks.failed',
  ide_refactoring_checks_failed: 'ai.checks.failed',
  ide_refactoring_artifact_mismatch: 'ai.checks.otherChange',
  ide_generated_test_artifact_mismatch: 'ai.checks.otherChange',
  ide_generated_test_refused: 'ai.checks.idleTest',
  ide_performance_not_improved: 'ai.checks.notFaster',
  ide_performance_tests_failed: 'ai.checks.testsFailed',
  ide_performance_tests_unverified: 'ai.checks.noTests',
  ide_debug_regression_passes_without_fix: 'ai.checks.passesAnyway',
  ide_debug_regression_fails_with_fix: 'ai.checks.failsAnyway',
  ide_debug_regression_checks_nothing: 'ai.checks.failsOtherwise',
};

/** Why a check has not passed, in words where the code is known. */
export function plainCheckReason(code: string): string {
  // Asks for own keys only, since a code such as "toString" would otherwise find a member that
  // every object inherits.
  const reason = Object.hasOwn(REASONS, code) && REASONS[code];
  return reason ? t(reason) : code;
}

/** What the person reads when an assistant has failed. A text that is no code of an assistant's stays as it is. */
export function plainAssistantFailure(message: string): string {
  // Text that is already meant for reading is returned untouched, before any lookup.
  if (!CODE.test(message)) return message;
  // The code goes along as a parameter in either case; the general sentence shows it.
  return t((Object.hasOwn(SENTENCES, message) && SENTENCES[message]) || 'ai.failures.other', { code: message });
}

/** Whether a task has failed because the plugin that ran it is gone or silent. */
export function isProviderLoss(message: string): boolean {
  // Goes by the table and not by the prefix: "ide_action_unavailable" counts as a loss, while
  // "provider_" with an unlisted ending does not.
  return Object.hasOwn(SENTENCES, message) && SENTENCES[message] === NO_ANSWER;
}
