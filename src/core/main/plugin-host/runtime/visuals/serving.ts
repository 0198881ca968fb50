/** What a visual's page may load: its package's own files, and under addresses that nobody can guess its slots. */
import { randomBytes } from 'node:crypto';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { PLUGIN_VISUAL_SCHEME } from '#contracts/plugin-api/contracts/schemes.ts';
import type { PackageArtifactKind } from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import type { SchemeResponse } from '#contracts/shared/shell/index.ts';

export interface VisualSlotFill {
  readonly slotId: string;
  /**
   * Only the reference is kept, not the bytes: `respondWithSlot` reads them through `readSlot` on
   * every request.
   */
  readonly ref: PluginRef;
  /** What the bytes were found to be when the slot was filled. */
  readonly mediaType: string;
  /**
   * Applies again at serving: a read that comes back longer is answered with 404, not cut short.
   */
  readonly maxBytes: number;
}

export interface VisualSlotBinding extends VisualSlotFill {
  readonly pluginId: string;
  /** Only the page of this partition may load it. */
  readonly partition: string;
  /** The session or render that holds the token. */
  readonly owner: string;
}

export interface VisualServingContext {
  readonly pluginId: string;
  readonly partition: string;
  readonly contentSecurityPolicy: string;
  readonly slots: PluginVisualSlotTable;
  readSlot(binding: VisualSlotBinding): Promise<Uint8Array | null>;
  assetKind(relativePath: string): PackageArtifactKind | undefined;
  readAsset(pluginId: string, relativePath: string): Promise<Uint8Array | null>;
}

/**
 * `pluginVisualAssetPath` refuses this as a first segment, so a package file in a folder of that
 * name can't be mistaken for a slot.
 */
const SLOT_SEGMENT = '.slot';
/**
 * Tested for artifacts of kind `data` alone: `look.css` passes, while `page.html` or `x.MJS` is
 * refused although the package lists it.
 */
const EXECUTABLE = /\.(?:html?|[cm]?js|wasm)$/i;
const SCRIPT = 'text/javascript; charset=utf-8';
const PAGE = 'text/html; charset=utf-8';
const CONTENT_TYPES = {
  htm: PAGE,
  html: PAGE,
  js: SCRIPT,
  cjs: SCRIPT,
  mjs: SCRIPT,
  wasm: 'application/wasm',
  css: 'text/css; charset=utf-8',
  json: 'application/json',
  txt: 'text/plain; charset=utf-8',
  svg: 'image/svg+xml',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  avif: 'image/avif',
  woff: 'font/woff',
  woff2: 'font/woff2',
  ttf: 'font/ttf',
  otf: 'font/otf',
};
const NOT_FOUND: SchemeResponse = Object.freeze({ status: 404, headers: {} });

export function pluginVisualOrigin(pluginId: string): string {
  // Ends without a slash. Whoever compares prefixes has to add one, or the origin of `a.b` would
  // also match addresses of `a.bc`.
  return `${PLUGIN_VISUAL_SCHEME}://${pluginId}`;
}

export function pluginVisualSlotEndpoint(pluginId: string): string {
  return `${pluginVisualOrigin(pluginId)}/${SLOT_SEGMENT}/`;
}

/** The package's file that an address names. */
export function pluginVisualAssetPath(url: string, pluginId: string): string | null {
  const prefix = `${pluginVisualOrigin(pluginId)}/`;
  if (!url.startsWith(prefix) || /[?#\\]/.test(url)) return null;
  try {
    // Decoding comes before splitting, so that an encoded slash separates too:
    // `a%2F..%2Fgauge.html` becomes `a`, `..`, `gauge.html` and is refused below. A malformed
    // escape such as `%E0` throws, which gives null.
    const path = decodeURIComponent(url.slice(prefix.length));
    const segments = path.split('/');
    // The pattern matches an empty segment, `.` and `..`, so `a//b`, a trailing slash and the bare
    // origin name no file.
    return segments[0] === SLOT_SEGMENT || segments.some((each) => /^\.{0,2}$/.test(each)) ? null : path;
  } catch {
    return null;
  }
}

export class PluginVisualSlotTable {
  /** By address. */
  readonly #bindings = new Map<string, VisualSlotBinding>();

  /** Answers the slot's address. */
  bind(binding: VisualSlotBinding): string {
    const url = pluginVisualSlotEndpoint(binding.pluginId) + randomBytes(32).toString('base64url');
    // Overwriting an entry would hand one owner's address to another, so a taken address is drawn
    // again.
    if (this.#bindings.has(url)) return this.bind(binding);
    // A frozen copy: a caller that later changes its object can't move the slot to another
    // partition or owner.
    this.#bindings.set(url, Object.freeze({ ...binding }));
    return url;
  }

  resolve(url: string, pluginId: string, partition: string): VisualSlotBinding | null {
    const binding = this.#bindings.get(url);
    // For an unknown address the first comparison is already false, so `binding.partition` is not
    // read on undefined.
    return binding?.pluginId === pluginId && binding.partition === partition ? binding : null;
  }

  /** Answers how many tokens it removed. */
  revoke(owner: string): number {
    const before = this.size();
    // A Map allows deletion while it is iterated, and the difference in size then gives the count.
    for (const [url, binding] of this.#bindings) if (binding.owner === owner) this.#bindings.delete(url);
    return before - this.size();
  }

  size(): number {
    return this.#bindings.size;
  }
}

function served(bytes: Uint8Array, type: string, csp: string, extra: Record<string, string> = {}): SchemeResponse {
  const headers = {
    'content-type': type,
    'content-security-policy': csp,
    'x-content-type-options': 'nosniff',
    'cross-origin-resource-policy': 'same-origin',
    ...extra,
  };
  // The body is a copy, so the response shares no buffer with whoever supplied the bytes.
  return { status: 200, headers, body: new Uint8Array(bytes) };
}

async function respondWithSlot(url: string, context: VisualServingContext): Promise<SchemeResponse> {
  const binding = context.slots.resolve(url, context.pluginId, context.partition);
  const bytes = binding && (await context.readSlot(binding));
  // An empty array is truthy, so a slot of zero bytes is served with 200; null from either step
  // means 404.
  if (!bytes || bytes.length > binding.maxBytes) return NOT_FOUND;
  const type = binding.mediaType + (binding.mediaType.startsWith('text/') ? '; charset=utf-8' : '');
  return served(bytes, type, context.contentSecurityPolicy, {
    'cache-control': 'no-store',
    'referrer-policy': 'no-referrer',
  });
}

async function respondWithAsset(url: string, context: VisualServingContext): Promise<SchemeResponse> {
  const path = pluginVisualAssetPath(url, context.pluginId);
  if (path === null) return NOT_FOUND;
  const kind = context.assetKind(path);
  // A path without a kind, or with one other than these two, stops here before any file is read.
  const isServed = kind === 'visual-sandbox' || (kind === 'data' && !EXECUTABLE.test(path));
  const bytes = isServed && (await context.readAsset(context.pluginId, path));
  if (!bytes) return NOT_FOUND;
  const type = ownRow(CONTENT_TYPES, /\.([^./]+)$/.exec(path)?.[1]?.toLowerCase()) ?? 'application/octet-stream';
  return served(bytes, type, context.contentSecurityPolicy);
}

/** Every failure is the same answer, so that a page learns nothing from it. */
export function pluginVisualRespond(url: string, context: VisualServingContext): Promise<SchemeResponse> {
  // The raw address decides. An encoded form such as `%2Eslot/x` goes to the asset branch, which
  // decodes it and refuses the segment.
  const respond = url.startsWith(pluginVisualSlotEndpoint(context.pluginId)) ? respondWithSlot : respondWithAsset;
  // Both responders are async, so even what they throw synchronously arrives here as a rejection.
  return respond(url, context).catch(() => NOT_FOUND);
}
