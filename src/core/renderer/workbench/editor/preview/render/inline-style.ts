/** What typeset formulas need. None of it moves an element out of the flow of its text. */
const PROPERTIES: ReadonlySet<string> = new Set(
  (
    'height width min-width max-width top bottom left vertical-align text-align color background-color font-size ' +
    'margin-left margin-right margin-top margin-bottom padding-left padding-right padding-top padding-bottom ' +
    'border-width border-style border-color border-top-width border-bottom-width border-left-width border-right-width ' +
    'border-top-style border-bottom-style border-left-style border-right-style'
  ).split(' '),
);

/** Numbers with their units, names and colours: no functions, and so no addresses. */
const VALUE = /^[-+\w.#% ]*$/;

/** The declarations of a style attribute that can't reach beyond their own text. */
export function safeInlineStyle(style: string): string {
  return style
    .split(';')
    .filter((declaration) => {
      const colon = declaration.indexOf(':');
      return (
        PROPERTIES.has(declaration.slice(0, colon).trim().toLowerCase()) && VALUE.test(declaration.slice(colon + 1))
      );
    })
    .join(';');
}
