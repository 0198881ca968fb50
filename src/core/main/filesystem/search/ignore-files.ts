import { join } from 'node:path';
import { type IgnoreScope, parseGitIgnore } from '#core/shared/files/ignore-rules.ts';
import { readRegularFileBoundedSync } from '../reads/bounded-read.ts';
import { MAX_ROOT_IGNORE_BYTES } from './limits.ts';

/** The rules of a directory's ".gitignore"; none when it is missing, too large or no text. */
export function loadGitIgnoreScope(directory: string, relativeDirectory: string): IgnoreScope {
  return { directory: relativeDirectory, rules: parseGitIgnore(readRules(directory), process.platform === 'linux') };
}

function readRules(directory: string): string {
  try {
    const content = readRegularFileBoundedSync(join(directory, '.gitignore'), MAX_ROOT_IGNORE_BYTES).toString('utf8');
    return content.includes('\0') ? '' : content;
  } catch {
    return '';
  }
}
