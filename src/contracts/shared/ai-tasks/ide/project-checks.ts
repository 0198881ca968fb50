/** What the project's own checks said of an agent's change. */
import { isBoolean } from '../../records/members.ts';
import { distinct, having, listOf, shape, type Tested } from '../../records/shapes.ts';
import { validateAgentActionGraph } from '../graph.ts';
import { IDE_REFACTORING_LIMITS } from '../refactoring/limits.ts';
import { isProjectRelativePath, verification } from '../refactoring/values.ts';
import { isAgentSourceId, isSha256Digest } from '../values.ts';
import { isGenerationProof } from './generation-proof.ts';

const RECORD_BYTES = 32_768;
/** Its change must also be free of the problem that it was asked to fix. */
export const IDE_FIX_DIAGNOSTIC_ACTION = 'builtin/ide-fix-diagnostic';

const hasReceiptForm = having(
  shape({
    actionId: isAgentSourceId,
    /** The changed ones. */
    files: distinct(listOf(isProjectRelativePath, 1, IDE_REFACTORING_LIMITS.files)),
    diagnosticsRequired: isBoolean,
    verification,
    changeSetDigest: isSha256Digest,
    generationProofs: listOf(isGenerationProof, 1, 1),
  }),
  ({ actionId, diagnosticsRequired }) => diagnosticsRequired === (actionId === IDE_FIX_DIAGNOSTIC_ACTION),
);
export type IdeProjectChecksReceipt = Tested<typeof hasReceiptForm>;

export function isIdeProjectChecksReceipt(value: unknown): value is IdeProjectChecksReceipt {
  return validateAgentActionGraph(value, RECORD_BYTES) && hasReceiptForm(value);
}
