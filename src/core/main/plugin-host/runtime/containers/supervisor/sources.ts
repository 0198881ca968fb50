/** The modules that the host hands a container's loader. */
import type { PluginContainerMainToLoader } from '#contracts/plugin-api/workers/container-messages.ts';
import { PLUGIN_CONTAINER_FRAME_LIMITS } from '#contracts/plugin-api/workers/container.ts';
import { pluginContainerSourceViolation } from '#contracts/plugin-api/workers/linkage/sources.ts';
import { digestOf } from '../assets/pinned-reads.ts';
import type { PluginContainerDomain, PluginContainerSession } from './contract.ts';
import { containerRefusalText, OpenRefusal } from './refusal.ts';

/** Throws for a module that is too large, or that links to another. */
export function sealPluginSource(
  source: string,
  builtinStd?: string,
): { bytes: Uint8Array; length: number; digest: string } {
  const bytes = new TextEncoder().encode(source);
  // The limit is on UTF-8 bytes, not on string length: é is one character and two bytes.
  if (bytes.length > PLUGIN_CONTAINER_FRAME_LIMITS.sourceBytes) {
    throw new OpenRefusal('sourceRefused', 'the plugin module is too large');
  }
  const violation = pluginContainerSourceViolation(source, builtinStd);
  if (violation) throw new OpenRefusal('sourceRefused', `the plugin module may not link to others (${violation})`);
  return { bytes, length: bytes.length, digest: digestOf(bytes) };
}

/**
 * Callers get no sign of a failed post, so nothing may depend on the message having arrived.
 */
export function postToLoader(domain: PluginContainerDomain, message: PluginContainerMainToLoader): void {
  try {
    domain.process.post(message);
  } catch {
    // The page is gone, and says so itself.
  }
}

/**
 * Answers one request for a compute module, with the sealed bytes or with an error under the same
 * request id. A failed read, a missing module and a refused source all end in the catch, so the
 * loader hears of them too.
 */
export async function answerPluginContainerCompute(
  session: PluginContainerSession,
  { requestId, name }: { readonly requestId: string; readonly name: string },
): Promise<void> {
  const { sessionId, request, domain } = session;
  const answer = { type: 'compute-source', sessionId, requestId, name } as const;
  try {
    const source = await request.readComputeSource(name);
    // Null and an empty source count alike as missing.
    if (!source) throw new Error(`compute worker artifact is unavailable: ${name}`);
    // The session may have ended during the read, and then nobody is left to answer.
    if (!session.ended) postToLoader(domain, { ...answer, ok: true, ...sealPluginSource(source, request.builtinStd) });
  } catch (error) {
    if (!session.ended) postToLoader(domain, { ...answer, ok: false, error: containerRefusalText(error) });
  }
}
