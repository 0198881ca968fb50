/*
 * Turns the host's word that a folder can't be watched into a journal entry and a notice. The
 * journal hears of each event, while the notice comes once per folder for as long as this
 * subscription's `told` lives.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { EnvironmentJournal } from '../ui/views/environment/journal.ts';

export interface WatchNoticePorts {
  readonly hostApi: Pick<HostApi, 'onWatchUnavailable'>;
  readonly journal: EnvironmentJournal;
  readonly notify: (message: string) => void;
  readonly refreshTree: () => void;
}

const DETAILS = {
  'too-many-roots': 'journal.watchTooManyRoots',
  'too-many-documents': 'journal.watchTooManyDocuments',
  unsupported: 'journal.watchUnsupported',
} as const;

/** Tells once of each folder whose changes the window can't see, and keeps it in the journal. */
export function noticeUnwatchedFolders({ hostApi, journal, notify, refreshTree }: WatchNoticePorts): () => void {
  const told = new Set<string>();
  // Answers what the host's subscription answers, for the caller to end it.
  return hostApi.onWatchUnavailable(({ path, reason }) => {
    const detail = t(DETAILS[reason], { folder: path });
    journal.report({
      id: `fs:watch-unavailable:${path}`,
      severity: 'degraded',
      title: t('journal.watchUnavailable'),
      detail,
      action: { label: t('journal.refreshTree'), run: refreshTree },
    });
    // Only the path counts: a second event with another reason reaches the journal, but raises no
    // new notice.
    if (!told.has(path)) notify(detail);
    told.add(path);
  });
}
