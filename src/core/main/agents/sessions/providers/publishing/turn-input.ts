/** What every protocol checks before it writes a turn. */
import { inspectAiTaskGraph } from '#contracts/shared/ai-tasks/graph.ts';
import { AI_GATEWAY_SESSION_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import { AGENT_IMAGE_MEDIA_TYPES } from '#contracts/shared/ai-tasks/session-models.ts';
import { hasExactKeys, isRecord } from '#contracts/shared/records/members.ts';
import type { TurnImage, TurnSelection } from '../contract.ts';
import { MAX_TURN_IMAGES } from '../limits.ts';
import { isProviderIdentifier } from '../records.ts';

/**
 * Needs at least one character before the padding, so an empty image fails. Lengths that are no
 * multiple of four still match here.
 */
const BASE64 = /^[A-Za-z0-9+/]+={0,2}$/;

/**
 * The round trip catches what the pattern lets through, as `Buffer.from` is lenient: "QQ" and
 * "QR==" both decode to one byte, which encodes as "QQ==", so neither is accepted.
 */
function isTurnImage(value: unknown): value is TurnImage {
  if (!isRecord(value) || !hasExactKeys(value, ['mediaType', 'base64'])) return false;
  const { mediaType, base64 } = value;
  return (
    AGENT_IMAGE_MEDIA_TYPES.some((type) => type === mediaType) &&
    typeof base64 === 'string' &&
    BASE64.test(base64) &&
    Buffer.from(base64, 'base64').toString('base64') === base64
  );
}

/**
 * The cheap checks of type and count come first, then the size, and only then is each image
 * decoded. An empty list passes.
 */
export function validateTurnImages(images: unknown): void {
  const isValid =
    Array.isArray(images) &&
    images.length <= MAX_TURN_IMAGES &&
    inspectAiTaskGraph(images, AI_GATEWAY_SESSION_LIMITS.eventBytes).ok &&
    images.every(isTurnImage);
  if (!isValid) throw new Error('agent_image_transport_limit');
}

/** The permission mode is for each protocol to hold against its own catalogue. */
export function validateTurnSelection(
  selection: TurnSelection,
  { models = [], efforts = [] }: { readonly models?: readonly string[]; readonly efforts?: readonly string[] },
): void {
  // A selection that is no record gives undefined for both. An effort may also be null, a model
  // may not; with no list declared, naming either one is refused.
  const { model, effort } = isRecord(selection) ? selection : {};
  const isValid =
    inspectAiTaskGraph(selection).ok &&
    (model === undefined || (isProviderIdentifier(model) && models.includes(model))) &&
    (effort === undefined || effort === null || (isProviderIdentifier(effort) && efforts.includes(effort)));
  if (!isValid) throw new Error('Selection is not declared by the structured transport profile');
}
