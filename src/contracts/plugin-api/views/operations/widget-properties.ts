/** The records from which the window draws its widgets in a plugin's view. */
import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { isBoolean, isIdentifier, isRecord } from '../../workers/argument-primitives/primitives.ts';
import {
  distinct,
  either,
  having,
  listOf,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
  type Tested,
} from '../../workers/argument-primitives/shapes.ts';
import { isPluginWorkerRpcValue } from '../../workers/values.ts';
import {
  DIFF_LIMITS,
  LANE_GRAPH_LIMITS,
  PLUGIN_TREE_LIMITS as TREE,
  PLUGIN_VIEW_LIMITS,
  PLUGIN_VIEW_TEXT_LOG_LIMITS as LOG,
  PLUGIN_VIEW_VIRTUAL_LIST_LIMITS as LIST,
  SUGGESTION_LIMITS,
  VISUAL_PROPS_MAX_CHARS,
} from './limits.ts';
import { isClassList, isClassToken, isPluginViewScopedIdValue, isViewNodeId } from './markup.ts';

const shortText = text(0, PLUGIN_VIEW_LIMITS.attributeLength);

/**
 * Sums string lengths in UTF-16 code units. An absent text counts as 0, so callers may pass
 * optional details without filtering: `['ab', undefined, 'c']` gives 3.
 */
function lengthOf(texts: readonly (string | undefined)[]): number {
  return texts.reduce((sum, each = '') => sum + each.length, 0);
}

/**
 * The key given to `distinct` for suggestions and list rows: two entries may share a label, but
 * not an id.
 */
function byId({ id }: { readonly id: string }): string {
  return id;
}

/** `trigger` and `panel` are the `id` attributes of elements inside the node. */
const isControlItem = shape({
  key: isPluginViewScopedIdValue,
  trigger: isPluginViewScopedIdValue,
  panel: isPluginViewScopedIdValue,
});

/**
 * The rule across the fields has two parts. The triggers and panels of all items must be different
 * ids: two items must put 4 ids in the set, so a panel that repeats any trigger leaves 3 and is
 * refused. And `selected` must be the key of an item, except that a disclosure may leave it empty,
 * with nothing selected; tabs may not.
 */
export const isPluginViewLocalControls = having(
  shape({
    kind: oneOf('tabs', 'disclosure'),
    /** `selected` overrides the person's choice only when this has changed. */
    revision: wholeNumber(1),
    items: distinct(listOf(isControlItem, 1, PLUGIN_VIEW_LIMITS.listenerKeys), ({ key }) => key),
    selected: shortText,
  }),
  ({ kind, items, selected }) =>
    new Set(items.flatMap(({ trigger, panel }) => [trigger, panel])).size === items.length * 2 &&
    (selected === '' ? kind === 'disclosure' : items.some(({ key }) => key === selected)),
);
/**
 * Read off the test, so a field added to the shape reaches the type too. The rules that `having`
 * adds across fields don't show in it.
 */
export type PluginViewLocalControls = Tested<typeof isPluginViewLocalControls>;

export const isPluginTreeId = isIdentifier;
/**
 * A node id can't be empty, whereas a row's `detail` and `contextValue` can.
 */
export const isPluginTreeNodeId = text(1, TREE.idLength);
/**
 * Not wrapped in `distinct`, so an id may stand in the list twice; code that reads it must bear
 * that.
 */
export const isPluginTreeExpandedList = listOf(isPluginTreeNodeId, 0, TREE.expandedIds);

/**
 * `expanded` may be left out or be an empty list, and a reader can tell the two apart.
 */
export const isPluginViewTree = shape({ treeId: isPluginTreeId, expanded: optional(isPluginTreeExpandedList) });
export type PluginViewTree = Tested<typeof isPluginViewTree>;

export const isPluginTreeRow = shape({
  id: isPluginTreeNodeId,
  label: text(1, TREE.labelLength),
  detail: optional(text(0, TREE.detailLength)),
  /** It has children, or may have. */
  hasChildren: optional(isBoolean),
  contextValue: optional(text(0, TREE.idLength)),
});
export type PluginTreeRow = Tested<typeof isPluginTreeRow>;

/** How the window writes a text that only it holds. */
export const HOST_TEXT_SHAPE = Object.freeze({
  format: optional(oneOf('plain', 'json-string', 'yaml-scalar')),
  target: optional(oneOf('text', 'title')),
  prefix: optional(shortText),
  suffix: optional(shortText),
  emptyText: optional(shortText),
});

/**
 * The ratios are thousandths of the whole, and both must leave each pane its minimum. With
 * minimums of 200 and 300, a ratio may run from 200 to 700, both ends included. As neither minimum
 * can pass 450, the range is never empty: at its narrowest it is 450 to 550.
 */
export const isPluginViewSplitPane = having(
  shape({
    orientation: oneOf('horizontal', 'vertical'),
    minFirstPermille: wholeNumber(50, 450),
    minSecondPermille: wholeNumber(50, 450),
    ratioPermille: wholeNumber(50, 950),
    defaultRatioPermille: wholeNumber(50, 950),
    splitRevision: wholeNumber(),
  }),
  ({ minFirstPermille, minSecondPermille, ratioPermille, defaultRatioPermille }) =>
    [ratioPermille, defaultRatioPermille].every(
      (ratio) => ratio >= minFirstPermille && ratio <= 1000 - minSecondPermille,
    ),
);
export type PluginViewSplitPane = Tested<typeof isPluginViewSplitPane>;

/**
 * Both ends are included, so an offset may stand just behind the last character of a text of the
 * full length.
 */
const inputOffset = wholeNumber(0, PLUGIN_VIEW_LIMITS.attributeLength);
const classList = optional(isClassList);
const isSuggestion = shape({
  id: isIdentifier,
  label: text(0, SUGGESTION_LIMITS.labelLength),
  detail: optional(text(0, SUGGESTION_LIMITS.labelLength)),
  insertText: text(0, SUGGESTION_LIMITS.insertLength),
});

/**
 * `replaceFrom` may equal `replaceTo`, which replaces nothing and only inserts; 5 to 3 is refused.
 * Besides the limit on each text, the labels, details and insert texts of all items share one
 * budget. Ids and classes don't count towards it. There must be at least one item.
 */
export const isPluginViewSuggestions = having(
  shape({
    inputRevision: inputOffset,
    replaceFrom: inputOffset,
    replaceTo: inputOffset,
    items: distinct(listOf(isSuggestion, 1, SUGGESTION_LIMITS.items), byId),
    classes: optional(
      shape({ popup: classList, item: classList, label: classList, detail: classList, active: classList }),
    ),
  }),
  ({ replaceFrom, replaceTo, items }) =>
    replaceFrom <= replaceTo &&
    lengthOf(items.flatMap(({ label, detail, insertText }) => [label, detail, insertText])) <=
      SUGGESTION_LIMITS.allTexts,
);
export type PluginViewSuggestions = Tested<typeof isPluginViewSuggestions>;

/**
 * All four classes and both labels must be given, unlike the classes of the suggestions. `query`
 * and the labels may be empty, but `lineCap` is at least 1.
 */
export const isPluginViewTextLog = shape({
  /** Of a text stream. */
  ref: isPluginOpaqueRef,
  timestamps: isBoolean,
  query: text(0, LOG.queryLength),
  follow: isBoolean,
  lineCap: wholeNumber(1, LOG.lineCap),
  classes: shape({ line: isClassToken, match: isClassToken, cut: isClassToken, ansiPrefix: isClassToken }),
  labels: shape({ cut: text(0, LOG.labelLength), empty: text(0, LOG.labelLength) }),
});
export type PluginViewTextLog = Tested<typeof isPluginViewTextLog>;

/**
 * Line numbers are optional whatever the row's `kind`, so don't count on an "add" row having a
 * `newLine`.
 */
export const isDiffLine = optional(wholeNumber());
/**
 * A hunk row must leave `anchor` out altogether: even `false` is refused.
 */
const isDiffRow = having(
  shape({
    kind: oneOf('hunk', 'add', 'del', 'ctx'),
    oldLine: isDiffLine,
    newLine: isDiffLine,
    text: text(0, DIFF_LIMITS.textLength),
    anchor: optional(isBoolean),
  }),
  ({ kind, anchor }) => kind !== 'hunk' || anchor === undefined,
);
/**
 * How far `row` may go depends on the number of rows in the diff, so `isPluginViewDiff` checks
 * that.
 */
const areSlots = listOf(shape({ row: wholeNumber(), node: isViewNodeId }), 0, DIFF_LIMITS.slots);

/**
 * The two nested `distinct` tests let a row have one node after it at most, and a node stand in
 * one place only. Rows count from 0: with three rows, a slot may name 0 to 2, and 3 is refused. A
 * diff without rows can therefore have no slots.
 */
export const isPluginViewDiff = having(
  shape({
    rows: listOf(isDiffRow, 0, DIFF_LIMITS.rows),
    classes: shape({ row: isClassToken, lineNumber: isClassToken, text: isClassToken, anchor: isClassToken }),
    anchorTitle: optional(shortText),
    /** Nodes of the view, each to stand after a row. */
    after: optional(
      distinct(
        distinct(areSlots, ({ row }) => row),
        ({ node }) => node,
      ),
    ),
  }),
  ({ rows, after = [] }) => after.every(({ row }) => row < rows.length),
);
export type PluginViewDiff = Tested<typeof isPluginViewDiff>;

const areLanes = distinct(listOf(wholeNumber(), 0, LANE_GRAPH_LIMITS.lanes));

/**
 * Lanes count from 0, so a `laneCount` of 3 allows 0, 1 and 2 in `lane` and in the four lists. One
 * maximum over them all is enough for the check, and `lane` gives it a value even when the lists
 * are empty.
 */
export const isPluginViewLaneGraph = having(
  shape({
    laneCount: wholeNumber(1, LANE_GRAPH_LIMITS.lanes),
    lane: wholeNumber(),
    beforeLanes: areLanes,
    afterLanes: areLanes,
    parentLanes: areLanes,
    mergedFrom: areLanes,
    marker: oneOf('normal', 'merge'),
    accessibility: either(shape({ decorative: oneOf(true) }), shape({ label: text(0, LANE_GRAPH_LIMITS.labelLength) })),
  }),
  ({ laneCount, lane, beforeLanes, afterLanes, parentLanes, mergedFrom }) =>
    Math.max(lane, ...beforeLanes, ...afterLanes, ...parentLanes, ...mergedFrom) < laneCount,
);
export type PluginViewLaneGraph = Tested<typeof isPluginViewLaneGraph>;

const isListRow = shape({
  id: isIdentifier,
  label: text(0, LIST.labelLength),
  detail: optional(text(0, LIST.labelLength)),
});
/**
 * A page has at least one row, so an empty list is told by leaving the page out. The ids count
 * towards the size together with labels and details.
 */
const isListPage = having(
  shape({
    revision: wholeNumber(1),
    first: wholeNumber(),
    rows: distinct(listOf(isListRow, 1, LIST.windowRows), byId),
  }),
  ({ rows }) => lengthOf(rows.flatMap(({ id, label, detail }) => [id, label, detail])) <= LIST.pageBytes,
);

/**
 * A page must fit both the window and the list. With a `total` of 100 and `windowRows` of 20, a
 * page whose `first` is 90 may hold 10 rows; an eleventh would pass the end. With a `total` of 0
 * no page is valid.
 */
export const isPluginViewVirtualList = having(
  shape({
    total: wholeNumber(0, LIST.total),
    rowHeightPx: wholeNumber(LIST.minRowHeightPx, LIST.maxRowHeightPx),
    overscan: wholeNumber(0, LIST.overscan),
    windowRows: wholeNumber(1, LIST.windowRows),
    selectedId: optional(isIdentifier),
    classes: shape({
      row: isClassToken,
      selected: isClassToken,
      focused: isClassToken,
      spacer: isClassToken,
      empty: isClassToken,
    }),
    labels: shape({ empty: shortText }),
    page: optional(isListPage),
  }),
  ({ total, windowRows, page }) => !page || (page.rows.length <= windowRows && page.first + page.rows.length <= total),
);
export type PluginViewVirtualList = Tested<typeof isPluginViewVirtualList>;

/**
 * The limit is on the JSON text of the whole record, so `visualId`, the label, `resources`, keys
 * and quotes use it up as well as `model`.
 */
export const isPluginViewVisualProps = having(
  shape({
    visualId: text(1, 128),
    /** Judged by the visual's own contract. */
    model: (_model: unknown) => true,
    modelRevision: wholeNumber(),
    accessibleLabel: text(0, 256),
    resources: optional(isRecord),
  }),
  // Only a bounded value is written out: one whose parts are shared would take for ever.
  (props) => isPluginWorkerRpcValue(props) && JSON.stringify(props).length <= VISUAL_PROPS_MAX_CHARS,
);
