import { REDACTED } from '#contracts/shared/boundary/index.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';

/** A sidecar's answer, or null for a text that is none. */
export function sidecarEnvelopeOf(body: string): Readonly<Record<string, unknown>> | null {
  try {
    const envelope: unknown = JSON.parse(body);
    return isRecord(envelope) ? envelope : null;
  } catch {
    return null;
  }
}

/** The secret part of a URL is its path, which no spelling of the rest can hide. */
export function withoutCreditUrls(body: string, urls: Iterable<string>): string {
  let text = body;
  for (const url of urls) {
    const token = url.slice(url.lastIndexOf('/') + 1);
    if (text.includes(token)) text = text.replaceAll(url, REDACTED).replaceAll(token, REDACTED);
  }
  return text;
}
