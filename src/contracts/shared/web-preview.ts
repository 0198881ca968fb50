/** What host and window agree on about the tabs that show a local server's pages. */
import {
  type Check,
  either,
  finiteNumber,
  flag,
  guardOf,
  oneOf,
  record,
  text,
  wholeNumber,
} from './channels/checks.ts';
import { utf8Length } from './json/utf8.ts';

export const WEB_PREVIEW_LIMITS = Object.freeze({
  urlBytes: 4096,
  consoleEntryBytes: 8 * 1024,
  consoleEntries: 200,
  contextTextBytes: 64 * 1024,
  /** A view that fills a 5K display. */
  screenshotPixels: 16 * 1024 * 1024,
  screenshotBytes: 16 * 1024 * 1024,
  contextDrafts: 8,
  /** A server's first build, and a person's answer about an origin. */
  operationMs: 60_000,
  viewportDimension: 16_384,
  /** Each has a process. */
  previewsPerWindow: 16,
});

export const webPreviewBytes = utf8Length;

/** Counts the bytes only of a text whose length leaves it open. */
export function fitsWebPreviewBytes(value: string, maxBytes: number): boolean {
  return value.length <= maxBytes && webPreviewBytes(value) <= maxBytes;
}

/** An http or https address without a login in it; null for anything else. */
export function webPreviewUrl(value: unknown): URL | null {
  if (typeof value !== 'string' || !fitsWebPreviewBytes(value, WEB_PREVIEW_LIMITS.urlBytes)) return null;
  const url = URL.parse(value);
  return url && /^https?:$/.test(url.protocol) && url.username === '' && url.password === '' ? url : null;
}

export function isWebPreviewLoopback({ hostname }: URL): boolean {
  return /^(?:(?:.+\.)?localhost|127(?:\.\d+){3}|\[::1\])$/.test(hostname);
}

export type WebPreviewCommand =
  | { readonly type: 'navigate'; readonly url: string }
  | { readonly type: 'reload' | 'back' | 'forward' }
  /** Answers the login that the snapshot names: for its origin, while the tab is there. */
  | { readonly type: 'sign-in'; readonly origin: string; readonly name: string; readonly password: string }
  | { readonly type: 'decline-login'; readonly origin: string };

/** An element is named by a point of the page's viewport. */
export type WebPreviewCapture =
  | { readonly kind: 'console' | 'screenshot' }
  | { readonly kind: 'element'; readonly x: number; readonly y: number };

/** In CSS pixels of the window's content. */
export interface WebPreviewLayout {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly visible: boolean;
}

export interface WebPreviewSnapshot {
  readonly id: string;
  readonly url: string;
  readonly title: string;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  readonly status: 'loading' | 'ready' | 'failed' | 'closed';
  /** While a navigation stands refused. */
  readonly blockedUrl?: string;
  /** While a server waits for a login; `isRefused`: it has not taken the last one. */
  readonly login?: { readonly origin: string; readonly isRefused: boolean };
}

/** A capture, as a person reviews it before it goes to an agent. */
export interface WebPreviewContext {
  readonly id: string;
  readonly previewId: string;
  readonly kind: WebPreviewCapture['kind'];
  readonly title: string;
  readonly bytes: number;
  readonly redactions: number;
  readonly text?: string;
  readonly imageDataUrl?: string;
}

/** A capture as an agent's plugin gets it: a text, or the ref of an image that the host holds for that plugin. */
export interface SealedWebPreviewContent extends Pick<WebPreviewContext, 'kind' | 'title' | 'bytes' | 'redactions'> {
  readonly text?: string;
  readonly resource?: { readonly handle: string; readonly revision: string };
}

/** Wider than an address may be: one that is too long is told so by its own code. */
export const webPreviewAddress = text({ max: 16 * WEB_PREVIEW_LIMITS.urlBytes });
const loginPart = text({ max: 1024 });
const dimension = wholeNumber({ min: 0, max: WEB_PREVIEW_LIMITS.viewportDimension });

export const webPreviewCommand: Check<WebPreviewCommand> = either(
  record({ type: oneOf('navigate'), url: webPreviewAddress }),
  record({ type: oneOf('reload', 'back', 'forward') }),
  record({ type: oneOf('sign-in'), origin: webPreviewAddress, name: loginPart, password: loginPart }),
  record({ type: oneOf('decline-login'), origin: webPreviewAddress }),
);
export const webPreviewCapture: Check<WebPreviewCapture> = either(
  record({ kind: oneOf('console', 'screenshot') }),
  record({ kind: oneOf('element'), x: finiteNumber(), y: finiteNumber() }),
);
export const webPreviewLayout: Check<WebPreviewLayout> = record({
  x: dimension,
  y: dimension,
  width: dimension,
  height: dimension,
  visible: flag,
});

export const isWebPreviewCommand = guardOf(webPreviewCommand);
export const isWebPreviewCapture = guardOf(webPreviewCapture);
export const isWebPreviewLayout = guardOf(webPreviewLayout);
