/** A theme's colour, #rrggbb, as the browser wants it. */
export function backgroundOf(css: string): { r: number; g: number; b: number; a: number } {
  const value = Number.parseInt(css.replace('#', ''), 16);
  return { r: (value >> 16) & 0xff, g: (value >> 8) & 0xff, b: value & 0xff, a: 1 };
}
