/*
 * Turns a profile's call tree into an SVG of nested boxes. `layOut` flattens the tree into boxes
 * measured in weight, and `flameGraph` turns those into percentages of the root's total and draws
 * a `g` for each. A map from element to node leads a click or a key press back to the tree.
 * Zooming and opening a source are left to the ports; after drawing, the graph itself changes just
 * its `tabindex` values and which weights are hidden.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { ProfileFrame, ProfileTreeNode } from '#core/shared/developer/insights/profile-document.ts';
import { MAX_FLAME_BOXES, MIN_FLAME_SHARE, MIN_LABELLED_FLAME_SHARE } from './limits.ts';

export interface FlameGraphPorts {
  /**
   * Looked up by a node's `frame`. A node that finds nothing here is labelled as the whole profile
   * and has no source to open.
   */
  readonly frames: readonly ProfileFrame[];
  weight(value: number): string;
  zoom(node: ProfileTreeNode): void;
  openSource(frame: ProfileFrame): void;
}

interface Box {
  readonly node: ProfileTreeNode;
  /** The weight to the left of it. */
  readonly start: number;
  readonly depth: number;
}

/** What the arrows lead to from a box. */
const STEPS: Readonly<Record<string, readonly [across: number, down: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

const ROW_HEIGHT = 28;
/** About the width of a letter in a label. */
const LETTER_WIDTH = 6.5;

/**
 * An empty name gets the translated one too, since `||` decides and not `??`.
 */
export function frameName({ name }: Pick<ProfileFrame, 'name'>): string {
  return name || t('profiles.anonymous');
}

/**
 * SVG needs its namespace: an element from `createElement` would be unknown HTML and draw nothing.
 */
function drawn(tag: string, attributes: Record<string, string | number>, ...children: (Node | string)[]): SVGElement {
  const made = document.createElementNS('http://www.w3.org/2000/svg', tag);
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, String(value));
  made.append(...children);
  return made;
}

/** One file has one colour; what belongs to the runtime is grey. */
function toneOf(frame: ProfileFrame | undefined): string {
  if (!frame?.file || frame.file.startsWith('node:')) return 'runtime';
  // The same path gets the same tone in every drawing, "1" to "3". For "a.js" the codes sum to
  // 364, 364 % 3 is 1, and the tone is "2".
  let sum = 0;
  for (let index = 0; index < frame.file.length; index += 1) sum += frame.file.charCodeAt(index);
  return String((sum % 3) + 1);
}

/** Level by level. */
function layOut(root: ProfileTreeNode): Box[] {
  const boxes: Box[] = [{ node: root, start: 0, depth: 0 }];
  // The array grows while it is walked: children go to the end, so one level is complete before
  // the next begins. The last box is therefore among the deepest, and the graph's height relies on
  // that.
  for (const { node, start, depth } of boxes) {
    let next = start;
    for (const child of node.children) {
      // With a root total of 10,000 a child below 4 is left out, and with it all it called, since
      // the loop walks nothing but pushed boxes.
      const isVisible = child.total >= root.total * MIN_FLAME_SHARE && boxes.length < MAX_FLAME_BOXES;
      if (isVisible) boxes.push({ node: child, start: next, depth: depth + 1 });
      // Also counts a child that is not drawn. The gap keeps its later siblings at their true
      // place.
      next += child.total;
    }
  }
  return boxes;
}

/** Draws a node across the whole width, and what it called below it. Its total must be above zero. */
export function flameGraph(root: ProfileTreeNode, ports: FlameGraphPorts): SVGElement {
  const boxes = layOut(root);
  const nodes = new Map<Element, ProfileTreeNode>();
  /** Those that the keyboard reaches, from left to right in each level. */
  const levels: { readonly group: SVGElement; readonly start: number; readonly end: number }[][] = [];
  const weights: { readonly text: SVGElement; readonly share: number; readonly letters: number }[] = [];
  const graph = drawn('svg', { class: 'profile-flame', height: (boxes.at(-1)!.depth + 1) * ROW_HEIGHT });
  for (const { node, start, depth } of boxes) {
    const frame = ports.frames[node.frame];
    const [name, weight] = [frame ? frameName(frame) : t('profiles.all'), ports.weight(node.total)];
    const share = node.total / root.total;
    const isLabelled = share >= MIN_LABELLED_FLAME_SHARE;
    // Percentages let the boxes follow the graph's width without a new drawing.
    const place = {
      x: `${(start / root.total) * 100}%`,
      y: depth * ROW_HEIGHT,
      width: `${share * 100}%`,
      height: ROW_HEIGHT,
    };
    const group = drawn(
      'g',
      { role: 'button', tabindex: depth === 0 ? 0 : -1, 'aria-label': `${name} ${weight}`, 'data-tone': toneOf(frame) },
      drawn('title', {}, `${name} · ${weight}\n${t('profiles.zoomHint')}`),
      drawn('rect', place),
    );
    if (isLabelled) {
      // A drawing of its own cuts the label off at the box's edge, however wide the graph is.
      const text = drawn('tspan', { class: 'weight', dx: 4 }, weight);
      group.append(drawn('svg', place, drawn('text', { x: 8, y: 18 }, `${name} `, text)));
      weights.push({ text, share, letters: name.length + weight.length + 3 });
      (levels[depth] ??= []).push({ group, start, end: start + node.total });
    } else group.classList.add('narrow');
    nodes.set(group, node);
    graph.append(group);
  }
  // A number that is cut off would read as a smaller one.
  new ResizeObserver(([entry]) => {
    const { width } = entry!.contentRect;
    // A name of 6 letters and a weight of 5 count as 14 letters, or 91 pixels. At a share of 0.1
    // the weight is hidden while the graph is narrower than 910 pixels.
    for (const { text, share, letters } of weights)
      text.style.display = share * width < letters * LETTER_WIDTH ? 'none' : '';
  }).observe(graph);

  const activate = (event: MouseEvent | KeyboardEvent): void => {
    // The event may come from the `rect` or a text inside the group.
    const group = (event.target as Element).closest('g');
    const node = group && nodes.get(group);
    if (!node) return;
    event.preventDefault();
    const frame = ports.frames[node.frame];
    // The root already fills the width, so a press on it opens its source, as Shift does on the
    // other boxes.
    if (!event.shiftKey && node !== root) ports.zoom(node);
    else if (frame) ports.openSource(frame);
  };
  graph.addEventListener('click', activate);
  const move = (event: KeyboardEvent): void => {
    const [across, down] = STEPS[event.key]!;
    // A narrow box is in no level, so `from` stays undefined and the key keeps its usual effect.
    const level = levels.findIndex((boxes) => boxes.some(({ group }) => group === event.target));
    const index = levels[level]?.findIndex(({ group }) => group === event.target) ?? -1;
    const from = levels[level]?.[index];
    if (!from) return;
    event.preventDefault();
    // Up and down take the leftmost box whose range overlaps this one. Touching is not enough:
    // from 100–200, a box at 200–300 does not match. Past either end of a level the index finds
    // nothing, and the focus stays.
    const next =
      down === 0
        ? levels[level]![index + across]
        : levels[level + down]?.find(({ start, end }) => start < from.end && end > from.start);
    if (!next) return;
    from.group.setAttribute('tabindex', '-1');
    next.group.setAttribute('tabindex', '0');
    next.group.focus();
  };
  graph.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' || event.key === ' ') activate(event);
    else if (event.key in STEPS) move(event);
  });
  return graph;
}
