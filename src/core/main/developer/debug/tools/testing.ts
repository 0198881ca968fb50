/*
 * Fixtures for tests: the application's folder, a minimal download target, and the real catalogue
 * read from disk with chosen tools overridden.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import type { DeveloperToolTarget } from '../../../language-services/packages/developer-tools.ts';

export const APP_PATH = path.resolve(import.meta.dirname, '../../../../../..');

export const TARGET: DeveloperToolTarget = {
  url: 'https://tools.example/tool.tar.gz',
  sha256: '0'.repeat(64),
  size: 1,
  archive: 'tar.gz',
  maxUnpackedSize: 1024 * 1024,
  maxEntries: 100,
  requiredPaths: [],
};

/** The application's catalogue, with these members of its tools replaced. */
export function catalogWith(changes: Readonly<Record<string, object>>): unknown {
  const text = readFileSync(path.join(APP_PATH, 'scripts/developer-tools/packages.catalog.json'), 'utf8');
  const { tools } = JSON.parse(text) as { tools: Record<string, object> };
  // The merge is shallow, so a nested object in `changes` replaces the old one whole. An id that
  // the catalogue lacks is ignored.
  return { tools: Object.fromEntries(Object.entries(tools).map(([id, tool]) => [id, { ...tool, ...changes[id] }])) };
}
