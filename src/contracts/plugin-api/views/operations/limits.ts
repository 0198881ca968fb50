import { MAX_FS_CHANGED_PATHS, PLUGIN_VIEW_RASTER_LIMITS } from '../../workers/limits.ts';

/** Texts are counted in UTF-16 units. */
export const PLUGIN_VIEW_LIMITS = Object.freeze({
  /** Of one message; a publication may take many. */
  opsPerBatch: 4096,
  /** An attribute, a field's value, and every text of an event. */
  attributeLength: 65_536,
  /** A text node, or a Markdown text. More belongs in a log or a resource text. */
  textLength: 1024 * 1024,
  svgLength: 4 * 1024 * 1024,
  editorLength: 4 * 1024 * 1024,
  listenerKeys: 64,
  eventTypesPerNode: 16,
  /** Far more than a page lays out quickly: long lists are virtual ones. */
  nodesPerView: 100_000,
  /** A deeper tree ends the page's process in the layout. */
  depth: 256,
  canvasSize: 8192,
  canvasCommands: 8192,
  dragTypes: 16,
  markdownRequirements: 32,
  ...PLUGIN_VIEW_RASTER_LIMITS,
  fsChangedPaths: MAX_FS_CHANGED_PATHS,
});

export const PLUGIN_TREE_LIMITS = Object.freeze({
  labelLength: 512,
  detailLength: 512,
  idLength: 256,
  rowsPerRequest: 2000,
  invalidateNodes: 256,
  expandedIds: 256,
  depth: 64,
});

export const PLUGIN_VIEW_VIRTUAL_LIST_LIMITS = Object.freeze({
  /** With `maxRowHeightPx`, below the height at which an element ends on a dense screen. */
  total: 100_000,
  minRowHeightPx: 16,
  maxRowHeightPx: 96,
  overscan: 64,
  windowRows: 512,
  labelLength: 1024,
  pageBytes: 128 * 1024,
});

export const PLUGIN_VIEW_TEXT_LOG_LIMITS = Object.freeze({ queryLength: 512, lineCap: 100_000, labelLength: 256 });

export const DIFF_LIMITS = Object.freeze({ rows: 10_000, textLength: 16_384, slots: 256 });

export const SUGGESTION_LIMITS = Object.freeze({ items: 32, labelLength: 256, insertLength: 4096, allTexts: 65_536 });

export const LANE_GRAPH_LIMITS = Object.freeze({ lanes: 32, labelLength: 4096 });

/** Of the whole record, written as JSON. */
export const VISUAL_PROPS_MAX_CHARS = 256 * 1024;
