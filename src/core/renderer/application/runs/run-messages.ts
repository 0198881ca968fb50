/*
 * Turns the failure codes of runs and project files into translated sentences, looking each code
 * up as part of a catalogue key and falling back where the catalogue has none.
 */
import { isMessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { RunSnapshot } from '../../model/developer/runs/contract.ts';

/** Names a project file that can't be used, and why. */
export function fileProblemMessage(file: string, fault: string): string {
  const key = `run.fileFault.${fault}`;
  const reason = isMessageKey(key) ? t(key) : fault;
  return file === '' ? reason : t('run.fileProblem', { file, reason });
}

export function runFailureMessage({
  failureCode,
  exitCode,
  envFile,
}: Omit<RunSnapshot, 'generation' | 'status'>): string {
  if (envFile) return fileProblemMessage(envFile.file, envFile.code);
  const key = `run.failure.${failureCode}`;
  // An unlisted failure code gets the general start message, and an exit code of null or undefined
  // shows as a dash.
  return t(isMessageKey(key) ? key : 'run.failure.run_start_failed', { code: String(exitCode ?? '—') });
}
