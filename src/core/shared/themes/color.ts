type Channels = readonly [red: number, green: number, blue: number];

const HEX = /^#[0-9a-f]{3,8}$/i;
const RGB = /^rgba?\(([^)]+)\)$/;
const NUMBER = '[+-]?(?:[0-9]+\\.?[0-9]*|\\.[0-9]+)';
/** What a theme may name: hex, rgb() and hsl() colours. `url()`, `var()` and the like stay out of the page's styles. */
const FUNCTION_COLOR = new RegExp(
  `^(?:rgb|hsl)a?\\(\\s*${NUMBER}(?:deg|%)?(?:\\s*[,\\s]\\s*${NUMBER}%?){2}(?:\\s*[,/]\\s*${NUMBER}%?)?\\s*\\)$`,
  'i',
);

export function isThemeColor(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > 100) return false;
  const color = value.trim();
  return HEX.test(color) ? [4, 5, 7, 9].includes(color.length) : FUNCTION_COLOR.test(color);
}

/** The channels of a hex or rgb() colour as written: neither whole nor limited to 0..255. Null for anything else. */
export function rgbChannels(color: string): Channels | null {
  const text = color.trim();
  if (HEX.test(text)) return hexChannels(text.slice(1));
  const inside = RGB.exec(text)?.[1];
  if (inside === undefined) return null;
  const pieces = inside.split(/[\s,/]+/).filter((piece) => piece !== '');
  const [red, green, blue] = pieces.slice(0, 3).map(channelValue);
  return red === undefined || green === undefined || blue === undefined || !Number.isFinite(red + green + blue)
    ? null
    : [red, green, blue];
}

function hexChannels(digits: string): Channels | null {
  if (digits.length === 5 || digits.length === 7) return null;
  const short = digits.length < 6;
  const channel = (index: number): number =>
    Number.parseInt(short ? digits.charAt(index).repeat(2) : digits.slice(index * 2, index * 2 + 2), 16);
  return [channel(0), channel(1), channel(2)];
}

function channelValue(piece: string): number {
  const value = Number.parseFloat(piece);
  return piece.endsWith('%') ? (value * 255) / 100 : value;
}

/** The WCAG relative luminance, 0 for black to 1 for white. A colour that can't be read counts as black. */
export function luminance(color: string): number {
  const [red, green, blue] = (rgbChannels(color) ?? [0, 0, 0]).map((channel) => {
    const share = channel / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * (red ?? 0) + 0.7152 * (green ?? 0) + 0.0722 * (blue ?? 0);
}

/** Black or white, whichever is read better on the fill. */
export function onFillColor(fill: string): '#000000' | '#ffffff' {
  return luminance(fill) > 0.35 ? '#000000' : '#ffffff';
}

/** The colour with that share of its saturation taken away; one that can't be read stays as it is. */
export function desaturate(color: string, strength: number): string {
  const channels = rgbChannels(color);
  if (!channels) return color;
  const grey = (Math.max(...channels) + Math.min(...channels)) / 2;
  const digits = channels.map((channel) => {
    const softened = Math.round(grey + (channel - grey) * (1 - strength));
    return Math.min(255, Math.max(0, softened)).toString(16).padStart(2, '0');
  });
  return `#${digits.join('')}`;
}
