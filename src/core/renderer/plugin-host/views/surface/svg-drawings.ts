import { element } from '../../../ui/kit/element.ts';
import { sanitizeSvg } from '../../../workbench/editor/preview/sanitize-svg.ts';
import type { SurfaceWidget, ViewSurface } from './contract.ts';

let fitting: CSSStyleSheet | undefined;

/**
 * A drawing with nothing active in it. Its style rules stay in a shadow root, and the element around the shadow's host,
 * which no rule of it can reach, keeps its paint inside.
 */
export function createContainedSvg(svg: string): HTMLElement {
  const drawing = new DOMParser().parseFromString(sanitizeSvg(svg), 'image/svg+xml').documentElement;
  if (!fitting) {
    fitting = new CSSStyleSheet();
    fitting.replaceSync(':host > svg { display: block; max-width: 100%; }');
  }
  const host = element('div', { class: 'plugin-view-svg' });
  const shadow = host.attachShadow({ mode: 'open' });
  shadow.adoptedStyleSheets = [fitting];
  shadow.append(drawing);
  return element('div', { class: 'plugin-view-svg-frame' }, host);
}

export function createSvgDrawings(surface: ViewSurface): SurfaceWidget {
  const widget: SurfaceWidget = {
    ops: {
      *svg({ id, svg }) {
        const target = surface.element(id);
        const drawing = createContainedSvg(svg);
        yield* surface.retire(target, false);
        yield* surface.claim(id, widget);
        target.replaceChildren(drawing);
      },
    },
  };
  return widget;
}
