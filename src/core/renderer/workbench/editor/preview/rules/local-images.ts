import {
  PLUGIN_DECODE_HEADER_MEDIA_TYPES,
  pluginDecodeHeaderFacts,
} from '#contracts/plugin-api/media/image-headers.ts';
import { markdownWorkspacePort } from '../registries.ts';
import { localImageCandidate, localImageType } from './document-paths.ts';
import { MARKDOWN_LOCAL_IMAGE_LIMITS as LIMITS } from './limits.ts';

export interface LocalImageOptions {
  stillCurrent(): boolean;
  /** The caller holds an image's address until its drawing is released. */
  keep(release: () => void, image: HTMLImageElement): void;
  /** What is drawn, by source. A picture that leaves the page with its block goes on in the new one, without a read. */
  readonly drawn?: Map<string, HTMLImageElement>;
}

/** Whether a node belongs to this root, and not to the page of an embed inside it. */
export function isOwnedBy(root: Node, node: Element | null): boolean {
  const page = node?.closest('.md-transclusion');
  return !page || page === root || !root.contains(page);
}

/** Shows the pictures that lie in the workspace. Answers how many. */
export async function loadMarkdownLocalImages(
  root: HTMLElement | DocumentFragment,
  documentPath: string,
  options: LocalImageOptions,
): Promise<number> {
  if (!markdownWorkspacePort() || documentPath === '') return 0;
  const queue = [...root.querySelectorAll<HTMLImageElement>('img[data-md-image-source]')].filter((each) =>
    isOwnedBy(root, each),
  );
  const { drawn: known = new Map<string, HTMLImageElement>() } = options;
  let drawn = 0;
  // New blocks come into the page first, and those before them leave it.
  await Promise.resolve();
  async function load(): Promise<void> {
    for (let image; (image = queue.shift()) && options.stillCurrent();) {
      const source = image.dataset['mdImageSource']!;
      delete image.dataset['mdImageSource'];
      const earlier = known.get(source);
      if (earlier && earlier.getRootNode() !== image.getRootNode()) {
        putInPlaceOf(image, earlier);
      } else {
        if (!(await drawLocalImage(image, documentPath, source, options))) continue;
        known.set(source, image);
      }
      drawn += 1;
    }
  }
  await Promise.all(Array.from({ length: LIMITS.concurrency }, load));
  for (const [source, image] of known) if (!image.isConnected) known.delete(source);
  return drawn;
}

/** Its address may have been released since it was loaded. */
function putInPlaceOf(image: HTMLImageElement, earlier: HTMLImageElement): void {
  const own = ['src', 'data-md-image-state'];
  for (const name of earlier.getAttributeNames()) if (!own.includes(name)) earlier.removeAttribute(name);
  for (const { name, value } of image.attributes) earlier.setAttribute(name, value);
  image.replaceWith(earlier);
}

/** A refused image keeps its alternative text, and says why in its marks. */
export async function drawLocalImage(
  image: HTMLImageElement,
  documentPath: string,
  source: string,
  options: LocalImageOptions,
): Promise<boolean> {
  const refuse = (reason: 'outside' | 'type' | 'unreadable' | 'bytes' | 'pixels' | 'undecodable'): false => {
    if (options.stillCurrent()) Object.assign(image.dataset, { mdImageState: 'refused', mdImageRefusal: reason });
    return false;
  };
  const port = markdownWorkspacePort();
  const path = localImageCandidate(documentPath, source);
  if (path === undefined || !port?.contains(path)) return refuse('outside');
  const type = localImageType(path);
  if (!type) return refuse('type');
  const bytes = await port.readBytes(path, LIMITS.maxBytes).catch(() => null);
  if (!options.stillCurrent()) return false;
  if (!bytes?.length) return refuse('unreadable');
  if (bytes.length > LIMITS.maxBytes) return refuse('bytes');
  if (PLUGIN_DECODE_HEADER_MEDIA_TYPES.includes(type)) {
    const header = pluginDecodeHeaderFacts(type, bytes);
    if (!header.ok || header.facts.width * header.facts.height > LIMITS.maxPixels) return refuse('pixels');
  }

  const url = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type }));
  const release = (): void => URL.revokeObjectURL(url);
  const refusal = await refusalOf(url);
  if (refusal || !options.stillCurrent()) {
    release();
    return refusal ? refuse(refusal) : false;
  }
  options.keep(release, image);
  image.src = url;
  image.dataset['mdImageState'] = 'drawn';
  return true;
}

async function refusalOf(url: string): Promise<'undecodable' | 'pixels' | undefined> {
  const decoded = Object.assign(new Image(), { src: url });
  try {
    await decoded.decode();
  } catch {
    return 'undecodable';
  }
  const { naturalWidth: width, naturalHeight: height } = decoded;
  const isTooLarge = Math.max(width, height) > LIMITS.maxDimension || width * height > LIMITS.maxPixels;
  return isTooLarge ? 'pixels' : undefined;
}
