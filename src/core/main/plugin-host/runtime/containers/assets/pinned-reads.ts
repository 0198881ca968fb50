/** Reads that answer exactly the recorded bytes of a module, or null. A container's 404 is all that is said of a failure. */
import { createHash } from 'node:crypto';
import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import { readAuthorizedFileBounded } from '../../../../filesystem/reads/authorized-read.ts';
import { readRegularFileBoundedSync } from '../../../../filesystem/reads/bounded-read.ts';
import type { ReadControl } from '../../../../filesystem/reads/read-control.ts';

export interface AssetPin {
  readonly length: number;
  /** SHA-256, in lower-case hexadecimal digits. */
  readonly digest: string;
}

export function digestOf(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex');
}

/** For callers that can't wait. Whatever is served to a page takes `readPinnedContainerAsset`. */
export function readPluginRuntimeModule(directory: string, entry: AssetPin & { readonly file: string }): string | null {
  try {
    return pinnedText(readRegularFileBoundedSync(join(directory, entry.file), entry.length), entry);
  } catch {
    return null;
  }
}

/** `path` must be the file's real path. */
export async function readPinnedContainerAsset(
  path: string,
  pin: AssetPin,
  control: ReadControl,
): Promise<string | null> {
  function authorize(requested: string): string {
    control.assertCurrent();
    if (requested !== path || realpathSync.native(requested) !== path) throw new Error('plugin_asset_retired');
    return path;
  }

  try {
    const { bytes } = await readAuthorizedFileBounded(path, authorize, pin.length, control);
    control.assertCurrent();
    return pinnedText(bytes, pin);
  } catch {
    return null;
  }
}

function pinnedText(bytes: Uint8Array, { length, digest }: AssetPin): string | null {
  if (bytes.length !== length || digestOf(bytes) !== digest) return null;
  return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
}
