import type { KeyInput, Rect, ViewOptions, ViewPicture } from '#contracts/shared/shell/index.ts';
import type { ViewLayer } from './view-layer.ts';

/** Where a PNG file has its width and its height. */
const WIDTH_AT = 16;
const HEIGHT_AT = 20;

/** A frame's dialogs would arrive as the window's own, so none is ever allowed. */
export function frameAttributes({ label, sandbox = [], credentialless, session }: ViewOptions): Record<string, string> {
  // A page whose headers were changed counts as one from outside, and would not reach its own server.
  const web = { allow: 'loopback-network *; local-network *', style: 'background: white; color-scheme: light' };
  return {
    title: label,
    sandbox: ['allow-scripts', 'allow-same-origin', ...sandbox].join(' '),
    referrerpolicy: 'no-referrer',
    ...(credentialless ? { credentialless: '' } : {}),
    ...(session ? {} : web),
  };
}

/** The step in the history that a browser takes on these keys: 0 for a reload, null for none. */
export function stepForKey({ key, code, control, meta, shift, alt }: KeyInput): -1 | 0 | 1 | null {
  const isCommand = control || meta;
  if (key === 'F5' || key === 'BrowserRefresh' || (isCommand && !alt && !shift && code === 'KeyR')) return 0;
  const isStep = alt && !isCommand && !shift;
  if (key === 'BrowserBack' || (isStep && key === 'ArrowLeft')) return -1;
  return key === 'BrowserForward' || (isStep && key === 'ArrowRight') ? 1 : null;
}

/** A frame's own session takes no picture, so it is cut out of the window's. Null when nothing of the area is in it. */
export async function captureArea(layer: ViewLayer, bounds: Rect): Promise<ViewPicture | null> {
  const [windowWidth, windowHeight, density] = await layer.measure();
  const [x, y] = [Math.max(0, bounds.x), Math.max(0, bounds.y)];
  const width = Math.min(bounds.x + bounds.width, windowWidth) - x;
  const height = Math.min(bounds.y + bounds.height, windowHeight) - y;
  if (width <= 0 || height <= 0) return null;
  const clip = { x, y, width, height, scale: 1 / density };
  const { data } = await layer.ports.session.ask('Page.captureScreenshot', { format: 'png', clip });
  const png = Buffer.from(data, 'base64');
  return png.length === 0 ? null : { png, width: png.readUInt32BE(WIDTH_AT), height: png.readUInt32BE(HEIGHT_AT) };
}
