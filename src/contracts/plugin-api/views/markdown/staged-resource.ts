/** One image that a rule has generated for the preview. */
import { decodedBase64Size } from '../../../shared/json/text-steps.ts';
import { PLUGIN_MARKDOWN_STAGING_LIMITS } from './limits.ts';

export const PLUGIN_MARKDOWN_STAGED_MIME_TYPES = Object.freeze([
  'image/png',
  'image/jpeg',
  'image/gif',
  'image/webp',
  'image/svg+xml',
] as const);

/** The decoded size; null for what is empty or not padded standard base64. */
export function pluginMarkdownBase64Bytes(base64: unknown): number | null {
  try {
    return typeof base64 === 'string' && base64 !== '' ? decodedBase64Size(base64) : null;
  } catch {
    return null;
  }
}

export function pluginMarkdownStagedResourceIssue(
  mime: unknown,
  base64: unknown,
  limits: { readonly bytes: number } = PLUGIN_MARKDOWN_STAGING_LIMITS,
): string | null {
  if (!PLUGIN_MARKDOWN_STAGED_MIME_TYPES.some((known) => known === mime)) {
    return `a staged resource is one of ${PLUGIN_MARKDOWN_STAGED_MIME_TYPES.join(', ')}`;
  }
  const bytes = pluginMarkdownBase64Bytes(base64);
  if (bytes === null) return 'a staged resource is base64';
  return bytes > limits.bytes ? `a staged resource is at most ${limits.bytes} bytes` : null;
}
