/*
 * Finds a loader in the project's `node_modules` that lets Node run TypeScript, and returns the
 * flag and file URL to start it with. Each known package is tried in turn: its manifest is read
 * and checked, its entry is worked out, and the entry must be a file inside the package.
 */
import { stat } from 'node:fs/promises';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { readAuthorizedFileBounded } from '../../../../filesystem/reads/authorized-read.ts';
import type { Authorize } from '../../../../filesystem/reads/read-control.ts';
import { isInsideFsPath } from '../../../../platform/paths/comparable-path.ts';
import { MAX_LOADER_MANIFEST_BYTES } from '../limits.ts';

export interface ProfileLoader {
  readonly flag: string;
  /** A file URL, the only form that Node takes on every system. */
  readonly path: string;
}

/**
 * The order is the preference: with both installed, tsx is taken.
 */
const LOADERS = [
  { name: 'tsx', flag: '--import', exported: '.', conventionalEntry: './dist/loader.mjs' },
  { name: 'ts-node', flag: '--loader', exported: './esm', conventionalEntry: './esm.mjs' },
] as const;
type KnownLoader = (typeof LOADERS)[number];

/**
 * A bare string in `exports` stands for `.` alone, so it counts for tsx and not for ts-node's
 * `./esm`. Conditions are followed one level deep; anything that is still no string falls back to
 * the conventional entry.
 */
function declaredEntry({ exported, conventionalEntry }: KnownLoader, exports: unknown): string {
  const member = isPlainRecord(exports) ? exports[exported] : exported === '.' && exports;
  const entry = isPlainRecord(member) ? (member['import'] ?? member['default']) : member;
  return typeof entry === 'string' ? entry : conventionalEntry;
}

async function installedLoader(root: string, authorize: Authorize, known: KnownLoader): Promise<ProfileLoader | null> {
  const directory = authorize(path.join(root, 'node_modules', known.name));
  const manifestPath = path.join(directory, 'package.json');
  const { bytes } = await readAuthorizedFileBounded(manifestPath, authorize, MAX_LOADER_MANIFEST_BYTES);
  const manifest: unknown = JSON.parse(bytes.toString('utf8'));
  if (!isPlainRecord(manifest) || manifest['name'] !== known.name || typeof manifest['version'] !== 'string') {
    return null;
  }
  const entry = declaredEntry(known, manifest['exports']);
  if (!entry.startsWith('./') || entry.split(/[/\\]/).includes('..')) return null;
  const file = authorize(path.join(directory, entry));
  // Tested again after `authorize`, because the path that it returns may differ from the text
  // checked above.
  if (!isInsideFsPath(file, directory) || !(await stat(file)).isFile()) return null;
  return { flag: known.flag, path: pathToFileURL(file).href };
}

/** The project's own means of running TypeScript, or null. Nothing of it is run here. */
export async function projectProfileLoader(root: string, authorize: Authorize): Promise<ProfileLoader | null> {
  for (const known of LOADERS) {
    // A missing package, broken JSON or a refused path counts as not installed, so that the next
    // loader gets its turn.
    const loader = await installedLoader(root, authorize, known).catch(() => null);
    if (loader) return loader;
  }
  return null;
}
