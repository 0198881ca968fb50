/** What a drop or a paste carries. The platform empties a transfer after its event, so nothing here waits. */
import type { PluginViewTransferAcceptance } from '#contracts/plugin-api/transfers/acceptance.ts';
import { uriIssue, type PluginTransferEntry } from '#contracts/plugin-api/transfers/offer.ts';
import {
  isMediaType,
  PLUGIN_TRANSFER_LIMITS,
  type PluginTransferKind,
} from '#contracts/plugin-api/transfers/vocabulary.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';

export interface CapturedTransfer {
  readonly files: readonly File[];
  /** For each file whether it is a folder, where the platform tells. */
  readonly directories?: readonly (boolean | undefined)[];
  readonly text?: string;
  readonly uris?: readonly string[];
  readonly images?: readonly File[];
}

/** Takes only what the listener accepts. */
export function capturePluginViewTransfer(
  source: DataTransfer | null,
  acceptance: PluginViewTransferAcceptance | undefined,
  kind: PluginTransferKind,
): CapturedTransfer {
  if (!source) return { files: [] };
  const types = new Set(acceptance?.types);
  const carried = [...source.files];
  const flags = directoryFlags(source, carried.length);
  const isImage = ({ type }: File) => kind === 'paste' && types.has('image') && type.startsWith('image/');
  const isKept = (index: number) => types.has('files') && !isImage(carried[index]!);
  const images = carried.filter(isImage);
  return {
    files: carried.filter((_, index) => isKept(index)),
    ...(flags && { directories: flags.filter((_, index) => isKept(index)) }),
    ...(types.has('plain-text') && { text: source.getData('text/plain') }),
    ...(types.has('uri') && { uris: uriCandidates(source) }),
    ...(images.length > 0 && { images }),
  };
}

export function hasContent({ files, text, uris, images }: CapturedTransfer): boolean {
  return [files, text, uris, images].some((content) => content !== undefined && content.length > 0);
}

/** A folder reports a size like a file; only its entry tells. */
export function directoryFlags(source: DataTransfer, count: number): (boolean | undefined)[] | undefined {
  const items = [...source.items].filter(({ kind }) => kind === 'file');
  return items.length === count ? items.map((item) => item.webkitGetAsEntry()?.isDirectory) : undefined;
}

export function uriCandidates(source: DataTransfer): string[] {
  const listed = source
    .getData('text/uri-list')
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line !== '' && !line.startsWith('#'));
  if (listed.length > 0) return listed.slice(0, PLUGIN_TRANSFER_LIMITS.items);
  const text = source.getData('text/plain').trim();
  return /^https?:\/\/\S+$/i.test(text) ? [text] : [];
}

export function transferItem(file: File, directory?: boolean): PluginTransferEntry & { readonly type: 'files' } {
  const named = { type: 'files', displayName: displayNameOf(file.name) } as const;
  if (directory ?? (file.size === 0 && file.type === '')) return { ...named, bytes: 0, directory: true };
  return { ...named, bytes: file.size, ...(isMediaType(file.type) && { mime: file.type }) };
}

/** One name that the gate refuses would refuse the whole transfer, so it is cut by bytes. */
function displayNameOf(name: string): string {
  const safe = name.replace(/[\\/:\p{Cc}]/gu, '');
  const { read } = new TextEncoder().encodeInto(safe, new Uint8Array(PLUGIN_TRANSFER_LIMITS.displayNameBytes));
  return /^\.{0,2}$/.test(safe) ? 'file' : safe.slice(0, read);
}

/** Null for an address that a plugin may not be given. */
export function pluginViewTransferUri(candidate: string): PluginTransferEntry | null {
  const uri = URL.parse(candidate.trim())?.href;
  return uri === undefined || uriIssue(uri) !== null ? null : { type: 'uri', uri, bytes: utf8Length(uri) };
}
