import { element } from '../../../../ui/kit/element.ts';

let fitting: CSSStyleSheet | undefined;

/**
 * Frames a sanitised drawing. Its style rules stay in a shadow root, and the element around the shadow's host, which
 * no rule of it can reach, keeps its paint inside.
 */
export function containSvg(drawing: Element): HTMLElement {
  if (!fitting) {
    fitting = new CSSStyleSheet();
    fitting.replaceSync(':host > svg { display: block; max-width: 100%; }');
  }
  const host = element('div', { class: 'plugin-view-svg' });
  const shadow = host.attachShadow({ mode: 'open' });
  shadow.adoptedStyleSheets = [fitting];
  shadow.append(drawing);
  const frame = element('div', { class: 'plugin-view-svg-frame' }, host);
  frame.style.contain = 'paint';
  return frame;
}
