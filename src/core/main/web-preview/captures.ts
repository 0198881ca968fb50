/** What can be taken from a previewed page for an agent: its console, one element, a picture. */
import { randomUUID } from 'node:crypto';
import type { Size, ViewPicture } from '#contracts/shared/shell/index.ts';
import {
  fitsWebPreviewBytes,
  WEB_PREVIEW_LIMITS as LIMITS,
  webPreviewBytes,
  type WebPreviewContext,
} from '#contracts/shared/web-preview.ts';
import { redact, type Redaction } from '#core/shared/terminal/redaction.ts';
import { webPreviewFailure } from './failures.ts';

export const PNG_DATA_URL_PREFIX = 'data:image/png;base64,';

/** The page's latest messages. A secret is gone before an entry is kept. */
export class WebPreviewConsole {
  /**
   * Each entry keeps the size that was added for it, so dropping it subtracts exactly the same
   * number.
   */
  #entries: (Redaction & { readonly bytes: number })[] = [];
  /** With a line feed behind each entry. */
  #bytes = 0;

  /**
   * The size is tested before redaction, so a message over the limit is replaced by a fixed note
   * and never searched. What counts towards the budget is the text after redaction.
   */
  append(message: string): void {
    const entry = fitsWebPreviewBytes(message, LIMITS.consoleEntryBytes)
      ? redact(message)
      : { text: '[console entry omitted: exceeds budget]', count: 0 };
    const bytes = webPreviewBytes(entry.text) + 1;
    this.#entries.push({ ...entry, bytes });
    this.#bytes += bytes;
    // The oldest entries go first. One byte is taken off because no line feed follows the last
    // entry: texts of 3 and 5 bytes count as 4 + 6 = 10, but join to 9.
    while (this.#entries.length > LIMITS.consoleEntries || this.#bytes - 1 > LIMITS.contextTextBytes) {
      this.#bytes -= this.#entries.shift()!.bytes;
    }
  }

  /**
   * Counts the redactions of the entries still held, so the number fits the text beside it. The
   * joined text keeps within the budget that textContext checks.
   */
  snapshot(): { readonly text: string; readonly redactions: number } {
    return {
      text: this.#entries.map(({ text }) => text).join('\n'),
      redactions: this.#entries.reduce((sum, { count }) => sum + count, 0),
    };
  }

  clear(): void {
    this.#entries = [];
    this.#bytes = 0;
  }
}

/** A text that comes with its count of redactions has been redacted already. */
export function textContext(
  previewId: string,
  kind: 'console' | 'element',
  input: string,
  redactions?: number,
): WebPreviewContext {
  if (!fitsWebPreviewBytes(input, LIMITS.contextTextBytes)) throw webPreviewFailure('web_preview_context_budget');
  // The test is for undefined, not for zero: a console text with 0 redactions has been through
  // redact as well and isn't searched again.
  const { text, count } = redactions === undefined ? redact(input) : { text: input, count: redactions };
  const title = kind === 'element' ? 'Element' : 'Console';
  return Object.freeze({
    id: randomUUID(),
    previewId,
    kind,
    title,
    bytes: webPreviewBytes(text),
    redactions: count,
    text,
  });
}

/**
 * Exactly maxPixels still passes: 100 by 50 is fine with a limit of 5000, 101 by 50 is not. The
 * surface calls this before it captures and the PNG check before it decodes, so the costly work
 * isn't begun for an oversized picture.
 */
export function assertScreenshotSize({ width, height }: Size, maxPixels: number = LIMITS.screenshotPixels): void {
  if (width <= 0 || height <= 0 || width * height > maxPixels) throw webPreviewFailure('web_preview_screenshot_budget');
}

export function screenshotContext(previewId: string, picture: ViewPicture): WebPreviewContext {
  const { png } = picture;
  // Both budgets are checked before the base64 text is built, which is a third longer than the
  // picture. The bytes reported are those of the PNG: 300 bytes make 400 characters but count as
  // 300.
  assertScreenshotSize(picture);
  if (png.length > LIMITS.screenshotBytes) throw webPreviewFailure('web_preview_screenshot_budget');
  return Object.freeze({
    id: randomUUID(),
    previewId,
    kind: 'screenshot',
    title: 'Screenshot',
    bytes: png.length,
    redactions: 0,
    imageDataUrl: PNG_DATA_URL_PREFIX + Buffer.from(png).toString('base64'),
  });
}

/**
 * The script reads no attributes but these, so what stands in a field's value attribute stays out
 * of the context.
 */
const ATTRIBUTES = ['id', 'class', 'role', 'aria-label', 'aria-describedby', 'title', 'type'];
const STYLES = [
  'display',
  'position',
  'width',
  'height',
  'margin',
  'padding',
  'color',
  'background-color',
  'font-size',
  'overflow',
  'align-items',
  'justify-content',
  'grid-template-columns',
];

/** Describes the element at a point: where it stands and how it looks, never its text or value. */
export function elementContextScript(x: number, y: number): string {
  // Number leaves nothing but a numeric literal of each coordinate in the script's source. The
  // path climbs at most 16 levels and lists the outermost first. A place counts earlier siblings
  // of the same tag: after a div and a p, the next div is div:nth-of-type(2). An empty string
  // means that no element is there.
  return `(() => {
    const found = document.elementFromPoint(${Number(x)}, ${Number(y)});
    if (!found) return '';
    const cut = (value) => String(value).slice(0, 512);
    const pairs = (names, read) => Object.fromEntries(names.map((name) => [name, cut(read(name))]));
    const style = getComputedStyle(found);
    const path = [];
    for (let node = found; node && path.length < 16; node = node.parentElement) {
      let place = 1;
      for (let before = node.previousElementSibling; before && place < 1000; before = before.previousElementSibling) {
        if (before.tagName === node.tagName) place += 1;
      }
      path.unshift(node.tagName.toLowerCase() + ':nth-of-type(' + place + ')');
    }
    return JSON.stringify({
      tag: cut(found.tagName.toLowerCase()),
      attributes: pairs(${JSON.stringify(ATTRIBUTES)}.filter((name) => found.hasAttribute(name)), (name) => found.getAttribute(name)),
      styles: pairs(${JSON.stringify(STYLES)}, (name) => style.getPropertyValue(name)),
      path: path.join(' > '),
    });
  })()`;
}
