import type { ChangeDesc } from '@codemirror/state';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { SeverityName } from '../../../model/diagnostics/severity.ts';

export interface DiagnosticEntry {
  readonly from: number;
  readonly to: number;
  readonly severity: SeverityName;
  /** As it was published: its own range is that of the text of that time. */
  readonly diagnostic: LspDiagnostic;
  readonly order: number;
}

interface TreeNode {
  readonly entry: DiagnosticEntry;
  readonly left: TreeNode | null;
  readonly right: TreeNode | null;
  readonly minFrom: number;
  readonly maxTo: number;
}

/** Text typed at either end is not part of the finding; one whose text is gone is dropped. */
export function mapDiagnosticEntry(entry: DiagnosticEntry, changes: ChangeDesc | null): DiagnosticEntry | null {
  if (!changes) return entry;
  const from = changes.mapPos(entry.from, 1);
  const to = changes.mapPos(entry.to, -1);
  return from < to ? { ...entry, from, to } : null;
}

/** A balanced interval tree. Edits never touch it: positions are mapped as they are read. */
export class DiagnosticMetadata {
  readonly root: TreeNode | null;
  readonly size: number;

  constructor(root: TreeNode | null, size: number) {
    this.root = root;
    this.size = size;
  }

  *entries(changes: ChangeDesc | null): Generator<DiagnosticEntry, void, void> {
    const above: TreeNode[] = [];
    for (let node = this.root; node || above.length > 0;) {
      for (; node; node = node.left) above.push(node);
      const { entry, right } = above.pop()!;
      const mapped = mapDiagnosticEntry(entry, changes);
      if (mapped) yield mapped;
      node = right;
    }
  }

  /** The entries that cover an offset, both ends included. */
  *atSteps(offset: number, changes: ChangeDesc | null): Steps<DiagnosticEntry[]> {
    const found: DiagnosticEntry[] = [];
    const pending = this.root ? [this.root] : [];
    for (let node = pending.pop(); node; node = pending.pop()) {
      yield;
      const minFrom = changes?.mapPos(node.minFrom, 1) ?? node.minFrom;
      const maxTo = changes?.mapPos(node.maxTo, -1) ?? node.maxTo;
      if (minFrom > offset || maxTo < offset || (changes && maxTo <= minFrom)) continue;
      const entry = mapDiagnosticEntry(node.entry, changes);
      if (entry && entry.from <= offset && entry.to >= offset) found.push(entry);
      if (node.right) pending.push(node.right);
      if (node.left) pending.push(node.left);
    }
    return found;
  }
}

/** The entries must ascend by `from`. */
export function* prepareDiagnosticMetadata(entries: readonly DiagnosticEntry[]): Steps<DiagnosticMetadata> {
  return new DiagnosticMetadata(yield* subtree(entries, 0, entries.length), entries.length);
}

function* subtree(entries: readonly DiagnosticEntry[], start: number, end: number): Steps<TreeNode | null> {
  if (start >= end) return null;
  const middle = (start + end) >> 1;
  const entry = entries[middle]!;
  const left = yield* subtree(entries, start, middle);
  const right = yield* subtree(entries, middle + 1, end);
  yield;
  const maxTo = Math.max(entry.to, left?.maxTo ?? 0, right?.maxTo ?? 0);
  return { entry, left, right, minFrom: left?.minFrom ?? entry.from, maxTo };
}
