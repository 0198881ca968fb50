/*
 * Turns a page's stream of render messages into a single answer. Chunks are gathered in order
 * until the end message, and the deadline, a lost process, a bad chunk or an abort can each settle
 * the result first. A promise settles once, so whatever comes later changes nothing.
 */
import { isByteArray } from '#contracts/plugin-api/media/image-headers.ts';
import type { PluginVisualRenderEnvelope } from '#contracts/plugin-api/views/visuals/contract.ts';
import { PLUGIN_VISUAL_LIMITS } from '#contracts/plugin-api/views/visuals/limits.ts';
import type { VisualRenderMessage } from '#contracts/plugin-api/views/visuals/port.ts';
import { PLUGIN_VISUAL_CODES as CODES } from '#contracts/plugin-api/views/visuals/refusals.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { refused } from './refusal.ts';
import type { RenderedBytes } from './render-proof.ts';
import type { VisualSurface } from './surface.ts';

/** Asks a loaded page for its one render, and gathers no more than the envelope allows, for no longer. */
export function collectRender(
  surface: VisualSurface,
  request: Omit<VisualRenderMessage, 'type' | 'output'>,
  { mediaType, maxBytes, deadlineMs }: PluginVisualRenderEnvelope,
  clock: Clock,
  aborted: Promise<RenderedBytes>,
): Promise<RenderedBytes> {
  const { promise, resolve } = Promise.withResolvers<RenderedBytes>();
  const chunks: Uint8Array[] = [];
  let length = 0;
  const cancel = clock.after(deadlineMs, () => resolve(refused(CODES.renderDeadlineExceeded, deadlineMs)));

  function receive(message: unknown): void {
    const { type, jobId, sequence, bytes, chunks: count } = membersOf(message);
    if (jobId !== request.jobId) return;
    if (type === 'render-error') {
      resolve(refused('visual_render_failed', request.operationId));
    } else if (type === 'render-end') {
      // The page states how many chunks it sent, so a lost last chunk shows up here.
      resolve(
        count === chunks.length
          ? { ok: true, bytes: Buffer.concat(chunks) }
          : refused(CODES.renderIncomplete, 'chunks'),
      );
    } else if (type === 'render-chunk') {
      // Chunks count from 0: with two held, only sequence 2 fits. The length is raised before the
      // test, so with a limit of 100, chunks of 60 and 41 bytes are refused at 101 and the second
      // isn't kept.
      if (sequence !== chunks.length || !isByteArray(bytes) || bytes.length === 0)
        resolve(refused(CODES.renderIncomplete, 'chunks'));
      else if ((length += bytes.length) > maxBytes) resolve(refused(CODES.renderTooLarge, length));
      else chunks.push(bytes);
    }
  }

  // Connected before the request is posted, so that no answer can come before there is a receiver.
  surface.connect(receive, () => resolve(refused('visual_process_gone', 'the page ended while it rendered')));
  surface.post({
    type: 'render',
    ...request,
    output: { mediaType, maxBytes, chunkBytes: PLUGIN_VISUAL_LIMITS.chunkBytes },
  });
  // The timer is cancelled whichever side wins.
  return Promise.race([promise, aborted]).finally(cancel);
}
