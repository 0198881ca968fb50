/** What an image may be that goes to an agent. */
export const AGENT_IMAGE_CONTENT_LIMITS = Object.freeze({
  /** Encoded. */
  bytes: 16 * 1024 * 1024,
  pixels: 16 * 1024 * 1024,
  frames: 1,
  /** Four bytes for each pixel. */
  decodedBytes: 64 * 1024 * 1024,
});
export type AgentImageContentLimits = typeof AGENT_IMAGE_CONTENT_LIMITS;

/** The formats that agents' models take. */
export const AGENT_IMAGE_MEDIA_TYPES: readonly string[] = Object.freeze([
  'image/png',
  'image/jpeg',
  'image/gif',
  'image/webp',
]);
