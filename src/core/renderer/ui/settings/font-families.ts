const GENERIC = /^(?:ui-)?(?:monospace|serif|sans-serif)$|^system-ui$/;

/**
 * A list of fonts as style sheets take it. Names such as M PLUS 1 Code need quotes there, and where the person's font
 * is missing code would else stand in a face whose letters differ in width.
 */
export function fontFamilies(text: string): string {
  const names = text.split(',').flatMap((name) => name.replaceAll(/["'\\]/g, '').trim() || []);
  if (names.length === 0) return '';
  if (!GENERIC.test(names.at(-1)!)) names.push('monospace');
  return names.map((name) => (/^[a-z-]+$/i.test(name) ? name : `"${name}"`)).join(', ');
}
