/*
 * Sets which tiers may call each text stream method and how many refs a call may take in and mint.
 * One factory makes the common form from two counts, and the snapshot row widens that form to a
 * second kind of ref.
 */
import { PLUGIN_TRUST_TIERS } from '../../contracts/identity.ts';
import type { PluginWorkerMethodPolicy } from './row.ts';

/**
 * Create is (0, 1): it takes no stream and mints one. Snapshot overrides both count maps whole, so
 * it must state its TextStreamRef counts again.
 */
function streams(taken: number, minted: number): PluginWorkerMethodPolicy {
  return Object.freeze({
    tiers: PLUGIN_TRUST_TIERS,
    capability: null,
    refs: ['TextStreamRef'] as const,
    maxInboundRefs: { TextStreamRef: taken },
    maxOutboundRefMints: { TextStreamRef: minted },
  });
}

/** A stream is reached only through a ref that another method gave, so these need no capability of their own. */
export const TEXT_STREAM_METHOD_POLICY = Object.freeze({
  'textStream.read': streams(1, 0),
  'textStream.wait': streams(1, 0),
  'textStream.waitReady': streams(16, 0),
  'textStream.close': streams(1, 0),
  'textStream.create': streams(0, 1),
  'textStream.append': streams(1, 0),
  'textStream.end': streams(1, 0),
  'textStream.fail': streams(1, 0),
  'textStream.snapshot': Object.freeze<PluginWorkerMethodPolicy>({
    ...streams(1, 0),
    refs: ['TextStreamRef', 'ResourceRef'],
    maxInboundRefs: { TextStreamRef: 1, ResourceRef: 0 },
    maxOutboundRefMints: { TextStreamRef: 0, ResourceRef: 1 },
  }),
});
