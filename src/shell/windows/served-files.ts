import { readFile } from 'node:fs/promises';
import { dirname, extname, join, sep } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
};

export interface Served {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Buffer;
}

/**
 * Files as pages see them. A page loaded from a file address has no usable origin: module scripts and
 * workers fail. So the folder of each loaded document appears under a secure origin of its own, which
 * exists nowhere else, and addresses are translated at the border.
 */
export class ServedFiles {
  readonly #folders = new Map<string, string>();
  readonly #name: string;

  /** The name is seen in a window's title until its document has one. */
  constructor(name: string) {
    this.#name = name.toLowerCase().replace(/[^a-z0-9]+/g, '-');
  }

  /** The page address of a file, whose folder is served from now on. */
  toPageUrl(fileUrl: string): string {
    const url = new URL(fileUrl);
    if (url.protocol !== 'file:') throw new TypeError(`Not a file address: ${fileUrl}`);
    const path = fileURLToPath(new URL(url.pathname, url));
    const folder = dirname(path);
    const origin = this.#originOf(folder);
    return `${origin}/${url.pathname.slice(url.pathname.lastIndexOf('/') + 1)}${url.search}${url.hash}`;
  }

  /** The file address behind a page address; any other address unchanged. */
  toFileUrl(pageUrl: string): string {
    const url = parse(pageUrl);
    const folder = url && this.#folders.get(url.origin);
    return folder ? `${pathToFileURL(folder).href}${url.pathname}${url.search}${url.hash}` : pageUrl;
  }

  #originOf(folder: string): string {
    for (const [origin, known] of this.#folders) if (known === folder) return origin;
    const origin = `https://${this.#name}${this.#folders.size || ''}.invalid`;
    this.#folders.set(origin, folder);
    return origin;
  }

  isOwnOrigin(origin: string): boolean {
    return this.#folders.has(origin);
  }

  /** The answer to a request, or null for one that leaves the served folders. */
  async answer(pageUrl: string): Promise<Served | null> {
    const url = parse(pageUrl);
    const folder = url && this.#folders.get(url.origin);
    if (!folder) return null;
    try {
      const path = join(folder, decodeURIComponent(url.pathname));
      if (!path.startsWith(folder + sep)) return notFound;
      const headers = {
        'content-type': CONTENT_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream',
        'cache-control': 'no-store',
        'x-content-type-options': 'nosniff',
      };
      return { status: 200, headers, body: await readFile(path) };
    } catch {
      return notFound;
    }
  }
}

const notFound: Served = { status: 404, headers: {}, body: Buffer.alloc(0) };

function parse(url: string): URL | null {
  try {
    return new URL(url);
  } catch {
    return null;
  }
}
