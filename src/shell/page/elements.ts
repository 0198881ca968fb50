type Properties<Tag extends keyof HTMLElementTagNameMap> = Partial<
  Omit<HTMLElementTagNameMap[Tag], 'style' | 'children'>
>;

/** Makes an element from its DOM properties and children. Text is never markup. */
export function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Properties<Tag>,
  ...children: readonly (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children);
  return element;
}

/** A drawing of the icon set, which says nothing to a screen reader. */
export function makeIcon(markup: string, className = ''): Node {
  const drawing = new DOMParser().parseFromString(markup.trim(), 'image/svg+xml').documentElement;
  drawing.setAttribute('class', `icon ${className}`);
  drawing.setAttribute('aria-hidden', 'true');
  return document.importNode(drawing, true);
}
