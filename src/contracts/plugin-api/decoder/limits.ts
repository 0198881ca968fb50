/** The bounds that the host and the decoder's page share. */
import { MAX_PLUGIN_UTILITY_REPLY_BYTES, PLUGIN_UTILITY_DELAYS } from '../utility/protocol.ts';
import { PLUGIN_DECODE_LIMITS } from '../media/image-headers.ts';
import { DECODER_PDF_TILE_BYTES, PLUGIN_WORKER_PDF_LIMITS } from '../workers/limits.ts';

const MIB = 1024 * 1024;

/** The bridge's channel on which the page gets its port. */
export const PLUGIN_DECODER_PORT_CHANNEL = 'plugin-decoder:port';

export const PLUGIN_DECODER_LIMITS = Object.freeze({
  /** Staged sources, kept results, open documents and prepared pages all live in one page. */
  processesPerKind: 1,
  jobsPerProcess: 16,
  deadlineMs: 30_000,
});

export const PLUGIN_DECODER_STORE_LIMITS = Object.freeze({
  ttlMs: 30_000,
  maxEntries: 16,
  maxStagedBytes: 256 * MIB,
  partBytes: MAX_PLUGIN_UTILITY_REPLY_BYTES,
  /** Two of the largest entries. */
  storeBytes: 512 * MIB,
});

export const PLUGIN_DECODER_IMAGE_LIMITS = Object.freeze({
  maxDimension: PLUGIN_DECODE_LIMITS.maxDimension,
  maxPixels: 64 * MIB,
  maxFrames: PLUGIN_UTILITY_DELAYS.entries,
  maxDurationMs: 600_000,
  /** A window takes at most 16 parts. */
  maxOutputBytes: 16 * PLUGIN_DECODER_STORE_LIMITS.partBytes,
  vectorDefaultSide: 1024,
  /** A drawing stays sharp on a dense display and under some zoom. */
  vectorScale: 4,
  vectorPixels: 4 * MIB,
});

export const PLUGIN_DECODER_PDF_LIMITS = Object.freeze({
  maxPages: 10_000,
  maxPagePixels: PLUGIN_WORKER_PDF_LIMITS.dimension ** 2,
  maxOpenDocuments: 8,
  /** Loaded at once in one document. */
  maxLoadedPages: 16,
  maxTileBytes: DECODER_PDF_TILE_BYTES,
  maxTextItems: 100_000,
  maxTextBytes: MAX_PLUGIN_UTILITY_REPLY_BYTES,
  maxTextLength: 4096,
  /** With the counts below, the longest titles and addresses still fit one reply. */
  maxTitleLength: 512,
  maxUrlLength: 2048,
  maxLinksPerPage: 2000,
  maxOutlineNodes: 3000,
  maxOutlineDepth: 16,
  maxPrintPages: 200,
  /** 144 dots to the inch. */
  printScale: 2,
  /** Of `maxPrintPages` pages in A4. */
  maxPrintPixels: 400 * MIB,
});

/** What the host takes of the page's lists. The deepest nodes have empty lists, which lie one level lower. */
export const PLUGIN_DECODER_DOCUMENT_LIMITS = Object.freeze({
  maxTextItems: PLUGIN_DECODER_PDF_LIMITS.maxTextItems,
  maxLinks: PLUGIN_DECODER_PDF_LIMITS.maxLinksPerPage,
  maxOutlineDepth: PLUGIN_DECODER_PDF_LIMITS.maxOutlineDepth + 1,
  maxOutlineNodes: PLUGIN_DECODER_PDF_LIMITS.maxOutlineNodes,
});
