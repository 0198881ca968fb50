/** The changed paths of a root, which a plugin sends in pages for the explorer to paint. */
import { utf8Length } from '../../../shared/json/utf8.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isBoolean } from './primitives.ts';
import { either, oneOf, shape, wholeNumber, type Tested } from './shapes.ts';

export interface GitStatusPaths {
  readonly modified: readonly string[];
  readonly added: readonly string[];
}

const GROUPS = ['modified', 'added'] as const;
const NO_PATHS: GitStatusPaths = { modified: [], added: [] };
/** What a call takes of a worker value's items beside the paths. */
const ENVELOPE_ITEMS = 16;

export const isGitStatusProjectionPage = either(
  shape({ sequence: wholeNumber(1), cancel: oneOf(true) }),
  shape({ sequence: wholeNumber(1), offset: wholeNumber(), final: isBoolean }),
);
export type GitStatusProjectionPage = Tested<typeof isGitStatusProjectionPage>;

/** The root and every path in UTF-8 bytes, with a separator between the paths of a group. */
export function gitStatusProjectionBytes(root: string, paths: GitStatusPaths): number {
  return gitStatusProjectionAppendBytes(root, NO_PATHS, paths, utf8Length(root));
}

/** `priorBytes` is the answer of the append before; without it the prior paths are counted again. */
export function gitStatusProjectionAppendBytes(
  root: string,
  prior: GitStatusPaths,
  page: GitStatusPaths,
  priorBytes?: number,
): number {
  let bytes = priorBytes ?? gitStatusProjectionBytes(root, prior);
  for (const group of GROUPS) {
    for (const path of page[group]) bytes += utf8Length(path) + 1;
    if (prior[group].length === 0 && page[group].length > 0) bytes -= 1;
  }
  return bytes;
}

/** The size after the append. Throws when all pages together are more than one call could have carried. */
export function assertGitStatusProjectionAppend(
  root: string,
  prior: GitStatusPaths,
  page: GitStatusPaths,
  priorBytes?: number,
): number {
  const bytes = gitStatusProjectionAppendBytes(root, prior, page, priorBytes);
  const items = GROUPS.reduce((sum, group) => sum + prior[group].length + page[group].length, ENVELOPE_ITEMS);
  if (items > PLUGIN_WORKER_LIMITS.valueItems || bytes > PLUGIN_WORKER_LIMITS.valueTextLength) {
    throw new RangeError('plugin_git_status_projection_budget');
  }
  return bytes;
}
