/*
 * Passes the SVG text through sanitizeSvg, parses it as XML and has containSvg wrap the root
 * element. The widget's one op puts the result in place of the target's children, after the
 * surface has retired and claimed the target.
 */
import { containSvg } from '../../../workbench/editor/preview/safety/contained-svg.ts';
import { sanitizeSvg } from '../../../workbench/editor/preview/safety/sanitize-svg.ts';
import type { SurfaceWidget, ViewSurface } from './contract.ts';

/** A drawing with nothing active in it, which reaches nothing outside itself. */
export function createContainedSvg(svg: string): HTMLElement {
  return containSvg(new DOMParser().parseFromString(sanitizeSvg(svg), 'image/svg+xml').documentElement);
}

export function createSvgDrawings(surface: ViewSurface): SurfaceWidget {
  const widget: SurfaceWidget = {
    ops: {
      *svg({ id, svg }) {
        const target = surface.element(id);
        // Built before the retire and the claim, so that a throw here leaves the element as it
        // was.
        const drawing = createContainedSvg(svg);
        yield* surface.retire(target, false);
        yield* surface.claim(id, widget);
        target.replaceChildren(drawing);
      },
    },
  };
  return widget;
}
