/** What a person reads instead of the host's codes. */
import type { ProfileArtifactAction, ProfileRunOutcome } from '#contracts/shared/developer/profiling/answers.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { ProfileRunResult } from './profiling-controller.ts';

/**
 * A code that has no entry here reads as the general 'insights.operationFailed', so a new host
 * code shows that text until it gets a row. Not each row is a failure: 'profile_selection_saved'
 * passes through the same lookup as good news.
 */
const MESSAGES = new Map<string, MessageKey>([
  ['coverage_no_workspace', 'insights.noWorkspace'],
  ['coverage_not_authorized', 'insights.coverageOutsideWorkspace'],
  ['coverage_report_too_large', 'insights.coverageTooLarge'],
  ['coverage_report_unreadable', 'insights.coverageUnreadable'],
  ['coverage_report_invalid', 'insights.coverageInvalid'],
  ['coverage_import_busy', 'insights.coverageBusy'],
  ['profile_selection_unavailable', 'insights.pySpySelectionUnavailable'],
  ['profile_selection_invalid', 'insights.pySpySelectionInvalid'],
  ['profile_selection_persist_failed', 'insights.pySpySelectionPersistFailed'],
  ['profile_selection_saved', 'insights.pySpySelectionSaved'],
  ['profile_reveal_timeout', 'insights.profileRevealTimedOut'],
  ['profile_open_timeout', 'insights.profileOpenTimedOut'],
  ['profile_reveal_unavailable', 'insights.profileArtifactUnavailable'],
  ['profile_open_unavailable', 'insights.profileArtifactUnavailable'],
  ['profile_open_external_unavailable', 'insights.profileOpenExternalUnavailable'],
]);

/**
 * 'completed' and 'failed' have no entry, so a run with either is told apart further on by its
 * exit code and its artifact.
 */
const OUTCOMES: { readonly [Outcome in ProfileRunOutcome]?: MessageKey } = {
  cancelled: 'insights.profileCancelled',
  'timed-out': 'insights.profileTimedOut',
  'start-failed': 'insights.profileStartFailed',
  'tool-missing': 'insights.profileToolMissing',
  'artifact-missing': 'insights.profileArtifactMissing',
  'artifact-invalid': 'insights.profileArtifactInvalid',
};

export function localizedInsightsMessage(code: string): string {
  return t(MESSAGES.get(code) ?? 'insights.operationFailed');
}

/** Null where the person has gone on to another project. */
export function profileArtifactActionFailureMessage(
  action: ProfileArtifactAction,
  { failureCode }: { readonly failureCode: string },
): string | null {
  // The code must carry the same action: 'profile_open_stale' is silent for 'open', while for
  // 'reveal' it would read as a general failure.
  return failureCode === `profile_${action}_stale` ? null : localizedInsightsMessage(failureCode);
}

/** For a run that did not end well, whether or not it left a profile to show. */
export function profileRunFailureMessage({
  outcome,
  failureCode,
  exitCode,
  unread,
  artifactPath,
}: ProfileRunResult): string {
  // Comes before the outcomes, because a stale plan reaches this point as 'start-failed' and would
  // otherwise get that vaguer text.
  if (failureCode === 'profile_plan_stale') return t('insights.profilePlanStale');
  // The spread hands the fields of `unread` to the translation as its placeholders.
  if (unread) return t('insights.profileUnread', { ...unread });
  const key = OUTCOMES[outcome];
  if (key) return t(key);
  // Both 0 and null pass on to the last line; an exit code of 3 is named in the text.
  if (exitCode) return t('insights.profileExited', { code: exitCode });
  return t(artifactPath ? 'insights.profileCrashed' : 'insights.profileFailed');
}
