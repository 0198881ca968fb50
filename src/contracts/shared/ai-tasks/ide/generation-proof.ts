import { oneOf, shape } from '../../records/shapes.ts';
import { isAgentSourceId, isSha256Digest } from '../values.ts';

/** Which copy of the project a run was made on. A candidate has the agent's change, a baseline lacks it. */
export const isGenerationProof = shape({
  generationId: isAgentSourceId,
  digest: isSha256Digest,
  treeDigest: isSha256Digest,
  subject: oneOf('baseline', 'candidate'),
});
