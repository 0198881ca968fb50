/** Ties an apply to the review records that change with it, so that a crash between the two can be judged. */
import { TASK_LEDGER_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import { isAgentTaskId, isAgentToken, isSha256, isSha256Digest } from '#contracts/shared/ai-tasks/values.ts';
import { hasExactKeys, isRecord } from '#contracts/shared/records/members.ts';
import { distinct, either, having, listOf, oneOf, shape, type Tested } from '#contracts/shared/records/shapes.ts';

export const APPLY_PUBLICATION_FORMAT = 'agent-review-publication@1';

const isDigest = either(isSha256, isSha256Digest);

const hasForm = shape({
  format: oneOf(APPLY_PUBLICATION_FORMAT),
  ownerId: isAgentToken,
  projectKey: isAgentToken,
  taskId: isAgentTaskId,
  entries: distinct(
    listOf(
      having(shape({ id: isAgentToken, before: isDigest, after: isDigest }), ({ before, after }) => before !== after),
      1,
      TASK_LEDGER_LIMITS.graph.maxArrayItems,
    ),
    ({ id }) => id,
  ),
});

/** The digests of review records before and after the change. */
export type ApplyPublication = Tested<typeof hasForm>;

export function validateApplyPublication(value: unknown): value is ApplyPublication {
  return (
    isRecord(value) && hasExactKeys(value, ['format', 'ownerId', 'projectKey', 'taskId', 'entries']) && hasForm(value)
  );
}
