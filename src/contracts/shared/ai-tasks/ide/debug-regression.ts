import { distinct, having, listOf, oneOf, shape, type Tested } from '../../records/shapes.ts';
import { validateAgentActionGraph } from '../graph.ts';
import { IDE_REFACTORING_LIMITS } from '../refactoring/limits.ts';
import { isProjectRelativePath } from '../refactoring/values.ts';
import { isAgentSourceId, isSha256Digest } from '../values.ts';
import { isGenerationProof } from './generation-proof.ts';

const RECORD_BYTES = 32_768;

const hasReceiptForm = having(
  shape({
    /** The hypothesis of the debug report that the test confirms. */
    hypothesisId: isAgentSourceId,
    testPath: isProjectRelativePath,
    beforeRunId: isAgentSourceId,
    afterRunId: isAgentSourceId,
    /** A test that passed without the fix, or fails with it, proves nothing. */
    before: oneOf('failed'),
    after: oneOf('passed'),
    fixFiles: distinct(listOf(isProjectRelativePath, 1, IDE_REFACTORING_LIMITS.files)),
    changeSetDigest: isSha256Digest,
    fixArtifactId: isSha256Digest,
    generationProofs: listOf(isGenerationProof, 2, 2),
  }),
  ({ testPath, beforeRunId, afterRunId, fixFiles, changeSetDigest, fixArtifactId, generationProofs }) => {
    const [baseline, candidate] = generationProofs;
    return (
      beforeRunId !== afterRunId &&
      fixArtifactId === changeSetDigest &&
      !fixFiles.includes(testPath) &&
      baseline?.subject === 'baseline' &&
      candidate?.subject === 'candidate' &&
      baseline.generationId !== candidate.generationId
    );
  },
);
export type IdeDebugRegressionReceipt = Tested<typeof hasReceiptForm>;

/** The host's proof that a regression test fails without a fix and passes with it. */
export function isIdeDebugRegressionReceipt(value: unknown): value is IdeDebugRegressionReceipt {
  return validateAgentActionGraph(value, RECORD_BYTES) && hasReceiptForm(value);
}
