/** The review of changes that the window draws for a plugin's view, and a person's decision on one hunk of it. */
import { utf8Length } from '../../shared/json/utf8.ts';
import { isIdentifier, isString, isWholeNumber } from '../workers/argument-primitives/primitives.ts';
import { closed, isDataMember } from './closed.ts';

export const PLUGIN_INLINE_DIFF_MAX_HUNKS = 512;
/** Both sides of all hunks together. A review travels in one view operation. */
export const PLUGIN_INLINE_DIFF_MAX_TEXT_BYTES = 256 * 1024;
const MAX_LABEL_BYTES = 4096;

const REVISION_FIELDS = ['documentId', 'documentRevision', 'artifactDigest'];
const LABELS = ['accept', 'discard', 'stale'] as const;

/** Which text the hunks were computed for, and from which proposal. A decision repeats it. */
export interface PluginInlineDiffRevision {
  readonly documentId: string;
  readonly documentRevision: string;
  readonly artifactDigest: string;
}

export interface PluginInlineDiffDecision extends PluginInlineDiffRevision {
  readonly hunkId: string;
  readonly decision: 'accept' | 'discard';
}

export interface PluginInlineDiffHunk {
  readonly id: string;
  readonly before: string;
  readonly after: string;
}

export interface PluginInlineDiffProps {
  readonly revision: PluginInlineDiffRevision;
  readonly hunks: readonly PluginInlineDiffHunk[];
  readonly labels: Readonly<Record<(typeof LABELS)[number], string>>;
  /** Where the document is now. */
  readonly current: PluginInlineDiffRevision | null;
  /** Draws the review above the text of an editor node of the same view. */
  readonly placement?: { readonly kind: 'editor'; readonly nodeId: number };
}

export function isPluginInlineDiffRevision(value: unknown): value is PluginInlineDiffRevision {
  return closed(value, REVISION_FIELDS) && REVISION_FIELDS.every((field) => isIdentifier(value[field]));
}

export function isPluginInlineDiffDecision(value: unknown): value is PluginInlineDiffDecision {
  const ids = [...REVISION_FIELDS, 'hunkId'];
  return (
    closed(value, [...ids, 'decision']) &&
    ids.every((field) => isIdentifier(value[field])) &&
    (value['decision'] === 'accept' || value['decision'] === 'discard')
  );
}

export function isPluginInlineDiffProps(value: unknown): value is PluginInlineDiffProps {
  if (!closed(value, ['revision', 'hunks', 'labels', 'current'], ['placement'])) return false;
  const { revision, hunks, labels, current, placement } = value;
  return (
    isPluginInlineDiffRevision(revision) &&
    (current === null || isPluginInlineDiffRevision(current)) &&
    closed(labels, LABELS) &&
    LABELS.every((name) => bytesWithin(labels[name], MAX_LABEL_BYTES) <= MAX_LABEL_BYTES) &&
    (placement === undefined || isPlacement(placement)) &&
    areHunks(hunks)
  );
}

function isPlacement(value: unknown): boolean {
  return closed(value, ['kind', 'nodeId']) && value['kind'] === 'editor' && isWholeNumber(value['nodeId'], 1);
}

function areHunks(hunks: unknown): boolean {
  if (!Array.isArray(hunks) || Object.getPrototypeOf(hunks) !== Array.prototype) return false;
  if (hunks.length > PLUGIN_INLINE_DIFF_MAX_HUNKS || Reflect.ownKeys(hunks).length !== hunks.length + 1) return false;
  const ids = new Set<string>();
  let room = PLUGIN_INLINE_DIFF_MAX_TEXT_BYTES;
  for (const index of hunks.keys()) {
    const hunk: unknown = isDataMember(hunks, index) ? hunks[index] : undefined;
    if (!closed(hunk, ['id', 'before', 'after']) || !isIdentifier(hunk['id']) || ids.has(hunk['id'])) return false;
    ids.add(hunk['id']);
    room -= bytesWithin(hunk['before'], room) + bytesWithin(hunk['after'], room);
    if (room < 0) return false;
  }
  return true;
}

/** Infinite for what is no text, and for a text too long to be worth counting. */
function bytesWithin(value: unknown, room: number): number {
  return isString(value, room) ? utf8Length(value) : Infinity;
}
