import type { TaskContentRow } from '#contracts/shared/ai-tasks/content.ts';
import type { TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import type { AgentReviewGroup } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import type { AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';

type Session = AgentSessionRecord | null;
type Reviews = readonly AgentReviewGroup[];

/** What the host itself made of a task: the parts of its transcript, and the changes of its turns. */
function derivedRows(session: Session, reviews: Reviews): TaskContentRow[] {
  const segments = (session?.transcript ?? []).map(({ blobId, digest, bytes, mediaType, displayName }) => ({
    blobId,
    digest,
    bytes,
    mediaType,
    displayName,
    slot: 'transcript',
    trust: 'derived' as const,
  }));
  const changes = reviews.flatMap((group) =>
    group.changes
      ? {
          ...group.changes,
          mediaType: 'application/json',
          displayName: null,
          slot: 'turn-changes',
          trust: 'derived' as const,
        }
      : [],
  );
  return [...segments, ...changes];
}

/** The content of a task once its session or reviews are these. What its plugin attached stays. */
export function contentFor(entry: TaskLedgerRecord, session: Session, reviews: Reviews): readonly TaskContentRow[] {
  const old = new Set(derivedRows(entry.session, entry.reviews).map(({ blobId }) => blobId));
  const rows = new Map(entry.content.filter(({ blobId }) => !old.has(blobId)).map((row) => [row.blobId, row]));
  const attached = [
    ...(session?.attachments ?? []),
    ...(session?.promptQueue ?? []).flatMap((each) => each.attachments),
  ];
  for (const row of [...derivedRows(session, reviews), ...attached]) rows.set(row.blobId, row);
  return [...rows.values()];
}
