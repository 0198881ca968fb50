/** The utility worker's operations. It keeps nothing from one task to the next. */
import { probeImage } from '#contracts/plugin-api/media/image-probes.ts';
import {
  checkUtilityRequest,
  failureReply,
  NO_BYTES,
  successReply,
  type CheckedRequest,
} from '#contracts/plugin-api/utility/program.ts';
import {
  PLUGIN_IMAGE_PROBE_OPERATION,
  type UtilityAnswer,
  type UtilityReply,
} from '#contracts/plugin-api/utility/protocol.ts';

/**
 * The keys are also the list of operations that the request check is given, so a new operation
 * needs only an entry here.
 */
const OPERATIONS: Readonly<Record<string, (bytes: Uint8Array) => UtilityAnswer>> = {
  [PLUGIN_IMAGE_PROBE_OPERATION](bytes) {
    const probe = probeImage(bytes);
    if (!probe) throw new Error('The bytes have no image header that states a size');
    // Only the facts go back, without the image's bytes.
    return { facts: { ...probe }, bytes: NO_BYTES };
  },
};

export function validateRequest(request: unknown): CheckedRequest {
  return checkUtilityRequest(request, Object.keys(OPERATIONS));
}

export function handleUtilityTask(request: unknown): UtilityReply {
  try {
    const { operation, bytes } = validateRequest(request);
    // The lookup relies on the check before it to admit only listed operations.
    return successReply(request, OPERATIONS[operation]!(bytes));
  } catch (error) {
    // A refused request and a failed operation both end here, as a reply instead of a throw.
    return failureReply(request, error);
  }
}
