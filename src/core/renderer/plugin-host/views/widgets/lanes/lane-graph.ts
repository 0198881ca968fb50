/** One row's part of a graph of commits. Lines end at the picture's edges, so that rows under one another join up. */
import {
  isPluginViewLaneGraph,
  type PluginViewLaneGraph,
} from '#contracts/plugin-api/views/operations/widget-properties.ts';
import type { SurfaceWidget, ViewSurface } from '../../surface/contract.ts';

const INSET = 8;
const LANE_WIDTH = 12;
const ROW_HEIGHT = 24;
/**
 * These are CSS variables, so the lines follow the theme's colours.
 */
const COLORS = ['blue', 'green', 'magenta', 'yellow', 'cyan', 'red'].map((name) => `var(--ansi-${name})`);

export function createLaneGraphs(surface: ViewSurface): SurfaceWidget {
  const widget: SurfaceWidget = {
    components: {
      *'lane-graph'(nodeId, element, graph) {
        // Drawn before the claim, so an invalid graph throws while the node still has its old
        // content.
        const picture = drawPluginLaneGraph(element.ownerDocument, graph);
        yield* surface.claim(nodeId, widget);
        yield* surface.retire(element, false);
        element.replaceChildren(picture);
      },
    },
  };
  return widget;
}

export function drawPluginLaneGraph(document: Document, graph: PluginViewLaneGraph): SVGElement {
  if (!isPluginViewLaneGraph(graph)) throw new Error('invalid lane graph topology');
  const { laneCount, lane, beforeLanes, afterLanes, parentLanes, mergedFrom, marker, accessibility } = graph;
  // Three lanes give 8 * 2 + 2 * 12 = 40, with the lanes at 8, 20 and 32.
  const width = INSET * 2 + (laneCount - 1) * LANE_WIDTH;
  const middle = ROW_HEIGHT / 2;

  function draw(tag: string, attributes: Readonly<Record<string, string | number>>): SVGElement {
    const made = document.createElementNS('http://www.w3.org/2000/svg', tag);
    for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, String(value));
    return made;
  }

  /** Half a row high. */
  function connect(from: number, to: number, top: number, colorLane: number): SVGElement {
    // Both control points lie at half the height, each in line with its own end, so the curve
    // leaves and arrives vertically and meets the next row without a kink. From lane 0 to lane 1
    // in the lower half this gives "M 8 12 C 8 18 20 18 20 24".
    const bend = top + middle / 2;
    const d = `M ${xOf(from)} ${top} C ${xOf(from)} ${bend} ${xOf(to)} ${bend} ${xOf(to)} ${top + middle}`;
    return draw('path', { d, fill: 'none', stroke: colorOf(colorLane), 'stroke-width': 1.6 });
  }

  const picture = draw('svg', {
    class: 'plugin-lane-graph',
    width,
    height: ROW_HEIGHT,
    viewBox: `0 0 ${width} ${ROW_HEIGHT}`,
    ...('label' in accessibility ? { role: 'img', 'aria-label': accessibility.label } : { 'aria-hidden': 'true' }),
  });
  const outline = { stroke: 'var(--bg)', 'stroke-width': 1.5 };
  // SVG paints in document order, so the circle comes last and covers the line ends. The commit's
  // own lane is left out of `afterLanes`: below the circle it goes on only if `parentLanes` names
  // it. Lines to parents and from merged lanes take the colour of the other lane.
  picture.append(
    ...beforeLanes.map((each) => connect(each, each, 0, each)),
    ...afterLanes.filter((each) => each !== lane).map((each) => connect(each, each, middle, each)),
    ...parentLanes.map((each) => connect(lane, each, middle, each)),
    ...mergedFrom.map((each) => connect(each, lane, 0, each)),
    draw('circle', { cx: xOf(lane), cy: middle, r: marker === 'merge' ? 4.5 : 3.5, fill: colorOf(lane), ...outline }),
  );
  return picture;
}

function xOf(lane: number): number {
  return INSET + lane * LANE_WIDTH;
}

function colorOf(lane: number): string {
  // The colours repeat after six lanes: lane 6 is blue like lane 0.
  return COLORS[lane % COLORS.length]!;
}
