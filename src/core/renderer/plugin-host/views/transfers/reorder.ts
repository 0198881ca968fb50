/** Where a moved row would land. The window only tells the plugin, which moves the row itself. */
import type { PluginViewTransferAcceptance } from '#contracts/plugin-api/transfers/acceptance.ts';
import type { PluginViewTransferDelivery } from '#contracts/plugin-api/transfers/delivery.ts';
import { matchPluginTransferOffer } from '#contracts/plugin-api/transfers/matching.ts';
import {
  PLUGIN_TRANSFER_POSITIONS,
  PLUGIN_TRANSFER_REFUSALS,
  PLUGIN_VIEW_TRANSFER_HOST_REFUSALS,
  type PluginTransferGesture,
  type PluginTransferPosition,
} from '#contracts/plugin-api/transfers/vocabulary.ts';
import type { PluginViewEventData, PluginViewListenerOptions } from '#contracts/plugin-api/views/operations/events.ts';
import type { ViewDragDeclaration } from '../surface/contract.ts';
import { refusedPluginViewTransfer } from './judgement.ts';

export type ReorderDeclaration = NonNullable<ViewDragDeclaration['reorder']>;
export type ReorderStep = 'up' | 'down' | 'left' | 'right';

/**
 * The key names a row for 'before' and 'after', and normally the list for 'inside'.
 */
export interface ReorderTarget {
  readonly key: string;
  readonly position: PluginTransferPosition;
}

export interface DropListener {
  readonly nodeId: number;
  readonly options: PluginViewListenerOptions;
  /** What the listener is told of a drop on this element. */
  dataFor(element: HTMLElement): PluginViewEventData;
}

/**
 * The view's lookups from a node to what was declared on it. The planning reads the page through
 * these and changes nothing in it.
 */
export interface ReorderPorts {
  readonly root: HTMLElement;
  dragOf(node: Node): ViewDragDeclaration | undefined;
  dropListenerOf(node: Node): DropListener | undefined;
}

export interface KeyboardReorderPlan {
  readonly listener: DropListener;
  readonly reorder: ReorderDeclaration;
  /** Null when the row can't move that way. */
  readonly data: PluginViewEventData | null;
}

interface List {
  readonly element: HTMLElement;
  readonly listener: DropListener;
}

/** A row or a list, with the key by which a target names it. */
interface Place {
  readonly element: HTMLElement;
  readonly key: string | undefined;
}

type Landing = ReorderTarget & { readonly element: HTMLElement };

/**
 * A missing list and an empty one both mean that every position is allowed.
 */
function allowedPositions(acceptance: PluginViewTransferAcceptance | undefined): readonly PluginTransferPosition[] {
  return acceptance?.positions?.length ? acceptance.positions : PLUGIN_TRANSFER_POSITIONS;
}

/**
 * The verdict for pointer and keyboard alike. A source from elsewhere is refused first with a
 * reason of its own; a missing source, a missing target or a position that isn't allowed counts as
 * nothing accepted.
 */
export function judgePluginViewReorder(request: {
  readonly acceptance: PluginViewTransferAcceptance | undefined;
  readonly gesture: PluginTransferGesture;
  readonly source: ReorderDeclaration | 'foreign' | undefined;
  readonly target: ReorderTarget | null;
}): PluginViewTransferDelivery {
  const { acceptance, gesture, source, target } = request;
  const manner = { kind: 'internal-reorder', gesture } as const;
  if (source === 'foreign') return refusedPluginViewTransfer(manner, PLUGIN_VIEW_TRANSFER_HOST_REFUSALS.foreignSource);
  if (!source || !target || !allowedPositions(acceptance).includes(target.position)) {
    return refusedPluginViewTransfer(manner, PLUGIN_TRANSFER_REFUSALS.noAcceptedItem);
  }
  const { key: targetKey, position } = target;
  const items = [{ type: 'internal-reorder', zone: source.zone, sourceKey: source.key, targetKey, position }] as const;
  // Only types and zones are passed on, as the position has been checked above.
  const accepted = { types: acceptance?.types ?? [], zones: acceptance?.zones ?? [] };
  const match = matchPluginTransferOffer({ accepted, offer: { ...manner, items } });
  return match.refusal === null ? { ...manner, ...match } : refusedPluginViewTransfer(manner, match.refusal);
}

/** What lies under the pointer: a side of another row, else the list itself. */
export function pluginViewReorderTarget(request: {
  readonly listener: HTMLElement;
  readonly from: EventTarget | null;
  readonly source: Node;
  readonly zone: string;
  readonly acceptance: PluginViewTransferAcceptance | undefined;
  readonly clientY: number;
  readonly reorderOf: (node: Node) => ReorderDeclaration | undefined;
}): ReorderTarget | null {
  const { listener, from, source, zone, acceptance, clientY, reorderOf } = request;
  const allowed = allowedPositions(acceptance);
  // Climbs from the node under the pointer to the list. The dragged row itself, rows of another
  // zone and nodes that aren't rendered are passed over, so the first fitting row decides.
  for (let node = from instanceof Node ? from : null; node && node !== listener; node = node.parentNode) {
    const row = reorderOf(node);
    if (node === source || row?.zone !== zone || !(node instanceof Element) || !node.getClientRects().length) continue;
    const { top, height } = node.getBoundingClientRect();
    // The nearer side is tried first, then the other. For a row at top 100 with height 40 the
    // middle is 120: a pointer at 110 prefers 'before', but gets 'after' if only that is allowed.
    const sides = clientY < top + height / 2 ? (['before', 'after'] as const) : (['after', 'before'] as const);
    const position = sides.find((side) => allowed.includes(side));
    if (position) return { key: row.key, position };
    // This row allows neither side. The search doesn't go on to an outer row but falls back to the
    // list.
    break;
  }
  const key = acceptance?.key ?? reorderOf(listener)?.key;
  // No target if the list is itself the dragged element, doesn't allow 'inside', or has no key to
  // be named by.
  return listener === source || !allowed.includes('inside') || key === undefined ? null : { key, position: 'inside' };
}

/**
 * Without a zone only the drag type is compared. The keyboard plan uses this to find a list that
 * knows the row's type but not its zone.
 */
export function takes(listener: DropListener | undefined, dragType: string, zone?: string): listener is DropListener {
  const { acceptTransfer, acceptDrag } = listener?.options ?? {};
  if (!acceptTransfer?.types.includes('internal-reorder') || !acceptDrag?.includes(dragType)) return false;
  return zone === undefined || acceptTransfer.zones?.includes(zone) === true;
}

/** Null for an element that is no row of a list. A row is not its own list, and a nested list keeps its rows. */
export function planPluginViewKeyboardReorder(
  ports: ReorderPorts,
  source: HTMLElement,
  step: ReorderStep,
): KeyboardReorderPlan | null {
  const { dragType, value, reorder } = ports.dragOf(source) ?? {};
  if (!reorder || dragType === undefined) return null;
  const { zone } = reorder;

  // A plan without a landing still names the list, so the caller can tell "can't move that way"
  // from "no row of a list" and swallow the key.
  function planFor({ listener }: List, landing: Landing | null): KeyboardReorderPlan {
    const acceptance = listener.options.acceptTransfer;
    const data = landing && {
      ...listener.dataFor(landing.element),
      dragType: dragType!,
      dragValue: value!,
      transfer: judgePluginViewReorder({ acceptance, gesture: 'keyboard', source: reorder, target: landing }),
    };
    return { listener, reorder: reorder!, data };
  }

  const own = listAround(ports, source, dragType, zone);
  // No list around the row takes its zone, but one may take its type. The row is then judged
  // against itself, so the plugin hears the verdict instead of nothing. The first allowed position
  // is used so that the position can't be the cause of a refusal.
  if (!own) {
    const list = listAround(ports, source, dragType);
    if (!list) return null;
    const position = allowedPositions(list.listener.options.acceptTransfer)[0]!;
    return planFor(list, { element: source, key: reorder.key, position });
  }
  if (step === 'left' || step === 'right') {
    const neighbour = crossing(ports, own, source, step, dragType, zone);
    return neighbour?.landing ? planFor(neighbour.list, neighbour.landing) : planFor(own, null);
  }
  // The gap is counted among the other rows, with the moving one taken out. For B in A, B, C the
  // others are A, C: up gives gap 0, before A, and down gives gap 2, after C.
  const rows = rowsOf(ports, own, dragType, zone);
  const index = rows.findIndex(({ element }) => element === source);
  const gap = step === 'up' ? index - 1 : index + 1;
  return planFor(own, index < 0 ? null : landing(own, rows.toSpliced(index, 1), gap, step));
}

function landing(list: List, others: readonly Place[], gap: number, step: 'up' | 'down'): Landing | null {
  // The first row moved up gives gap -1, and the last one moved down gives a gap beyond the
  // others; neither can move.
  if (gap < 0 || gap > others.length) return null;
  // Both sides describe the same gap, seen from the row below it and the row above it. Moving up
  // tries 'before' first and moving down 'after'; 'inside' comes last and is offered only for the
  // gap at the end.
  const sides = [
    ['before', others[gap]],
    ['after', others[gap - 1]],
  ] as const;
  const inside = ['inside', gap === others.length ? placeOf(list) : undefined] as const;
  return firstAllowed(list, [...(step === 'up' ? sides : sides.toReversed()), inside]);
}

function crossing(ports: ReorderPorts, own: List, row: HTMLElement, step: ReorderStep, dragType: string, zone: string) {
  // Lists in document order, beginning with the root. Those within the moving row are left out, or
  // the row could land inside itself.
  const lists = [ports.root, ...ports.root.querySelectorAll<HTMLElement>('*')].flatMap((element): List[] => {
    const listener = ports.dropListenerOf(element);
    return takes(listener, dragType, zone) && !row.contains(element) ? [{ element, listener }] : [];
  });
  // Left means the previous list and right the next. Before the first or after the last there is
  // none, and the row stays where it is.
  const list = lists[lists.findIndex(({ element }) => element === own.element) + (step === 'left' ? -1 : 1)];
  if (!list) return null;
  const rows = rowsOf(ports, list, dragType, zone);
  // The list itself is preferred, then its end, then its start. An empty list has no rows to name,
  // so it can be entered only by 'inside' and only if it has a key.
  const landing = firstAllowed(list, [
    ['inside', placeOf(list)],
    ['after', rows.at(-1)],
    ['before', rows[0]],
  ]);
  return { list, landing };
}

function firstAllowed(
  { listener }: List,
  tries: readonly (readonly [PluginTransferPosition, Place | undefined])[],
): Landing | null {
  const allowed = allowedPositions(listener.options.acceptTransfer);
  // The order of the tries decides, not the order in which the listener lists its positions. A
  // place without a key is skipped, because the plugin could not be told where the row goes.
  for (const [position, place] of tries) {
    if (allowed.includes(position) && place?.key !== undefined) return { ...place, key: place.key, position };
  }
  return null;
}

function placeOf({ element, listener }: List): Place {
  return { element, key: listener.options.acceptTransfer?.key };
}

/**
 * Starts at the parent, so a row that accepts drops itself is not taken for its own list. The root
 * is the last element that is looked at.
 */
function listAround(ports: ReorderPorts, row: HTMLElement, dragType: string, zone?: string): List | null {
  for (let element = row.parentElement; element && ports.root.contains(element); element = element.parentElement) {
    const listener = ports.dropListenerOf(element);
    if (takes(listener, dragType, zone)) return { element, listener };
  }
  return null;
}

/**
 * The rows in document order, which the index of a move relies on. The query also reaches into
 * nested lists, so a row counts only if this list is the nearest one around it that takes its type
 * and zone.
 */
function rowsOf(ports: ReorderPorts, list: List, dragType: string, zone: string): Place[] {
  return [...list.element.querySelectorAll<HTMLElement>('*')].flatMap((element) => {
    const drag = ports.dragOf(element);
    if (drag?.dragType !== dragType || drag.reorder?.zone !== zone) return [];
    return listAround(ports, element, dragType, zone)?.element === list.element
      ? [{ element, key: drag.reorder.key }]
      : [];
  });
}
