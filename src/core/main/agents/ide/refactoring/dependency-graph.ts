/** How the code that a refactoring touches depends on other code, as the language server alone tells it. */
import { validateAgentActionGraph } from '#contracts/shared/ai-tasks/graph.ts';
import { IDE_REFACTORING_LIMITS as LIMITS } from '#contracts/shared/ai-tasks/refactoring/limits.ts';
import type { IdeDependencyGraph } from '#contracts/shared/ai-tasks/refactoring/values.ts';
import type { IdeRefactoringStep } from '#contracts/shared/ai-tasks/refactoring/plan.ts';
import { lspRange, type LspRange } from '#contracts/shared/lsp/protocol.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import type { DocumentLoan } from '../../../language-services/document-loans.ts';
import { IdeRefactoringError } from '../edits/errors.ts';
import { snapshotRelativePath } from '../edits/workspace-edit.ts';

export type RefactoringTarget = IdeRefactoringStep['target'];

interface HierarchyItem {
  readonly name: string;
  readonly uri: string;
  readonly selectionRange: LspRange;
}

/**
 * An answer that is no list, null included, ends the whole graph with an error. An empty list is
 * fine and adds nothing.
 */
function boundedList(answer: unknown, message: string): readonly unknown[] {
  if (!Array.isArray(answer) || !validateAgentActionGraph(answer, LIMITS.bytes)) {
    throw new IdeRefactoringError('ide_refactoring_graph_unavailable', message);
  }
  return answer;
}

/**
 * All members of the server's item are kept, since the item goes back to the server in the
 * outgoing-calls request and may carry data that only the server understands. A missing or
 * malformed range gives null.
 */
function hierarchyItem(value: unknown): (HierarchyItem & object) | null {
  if (!isRecord(value) || typeof value['name'] !== 'string' || typeof value['uri'] !== 'string') return null;
  const selectionRange = lspRange(value['selectionRange']);
  return selectionRange && { ...value, name: value['name'], uri: value['uri'], selectionRange };
}

/** Symbols as nodes, calls as edges, one step away from each target. What lies outside the copy is left out. */
export async function collectIdeDependencyGraph(
  lsp: Pick<DocumentLoan, 'open' | 'request'>,
  root: string,
  targets: readonly RefactoringTarget[],
  document: (path: string) => Promise<LspDocument>,
  current: () => void,
): Promise<IdeDependencyGraph> {
  // Keyed by id, so a symbol reached from several targets is one node. Edges are not merged.
  const nodes = new Map<string, IdeDependencyGraph['nodes'][number]>();
  const edges: IdeDependencyGraph['edges'][number][] = [];

  function pathOf({ uri }: HierarchyItem): string | null {
    try {
      return snapshotRelativePath(root, uri);
    } catch {
      // A uri that does not map into the copy is an expected case here, so the error becomes null
      // and the symbol is skipped.
      return null;
    }
  }
  /** Answers the node's id; null for a symbol of a library. */
  function addNode(item: HierarchyItem): string | null {
    const path = pathOf(item);
    if (path === null) return null;
    const { line, character } = item.selectionRange.start;
    const id = `${path}:${line}:${character}`;
    nodes.set(id, { id, label: item.name, path });
    if (nodes.size > LIMITS.graphNodes) {
      throw new IdeRefactoringError('ide_refactoring_budget', 'Dependency graph exceeds the node budget');
    }
    return id;
  }

  for (const { path, range } of targets) {
    const opened = await document(path);
    // Repeated after each wait, so that a call that has ended meanwhile sends no further request.
    current();
    await lsp.open(opened);
    current();
    const prepared = await lsp.request({
      method: 'textDocument/prepareCallHierarchy',
      document: opened,
      position: range.start,
    });
    current();
    for (const each of boundedList(prepared, 'Language server cannot confirm the requested dependency graph')) {
      const item = hierarchyItem(each);
      const from = item && addNode(item);
      // An item outside the copy is not asked for its calls.
      if (!item || from === null) continue;
      const answer = await lsp.request({ method: 'callHierarchy/outgoingCalls', document: opened, item });
      current();
      for (const call of boundedList(answer, 'Language server returned no outgoing-call evidence')) {
        const callee = isRecord(call) ? hierarchyItem(call['to']) : null;
        const to = callee && addNode(callee);
        if (!isRecord(call) || !to) continue;
        // One edge stands for all the sites listed in this call; the first site is its evidence,
        // or the caller's own name where the server gives no usable range.
        const [site] = Array.isArray(call['fromRanges']) ? (call['fromRanges'] as readonly unknown[]) : [];
        const { line, character } = (lspRange(site) ?? item.selectionRange).start;
        edges.push({ from: from!, to, evidence: `${path}:${line + 1}:${character + 1}` });
        if (edges.length > LIMITS.graphEdges) {
          throw new IdeRefactoringError('ide_refactoring_budget', 'Dependency graph exceeds the edge budget');
        }
      }
    }
  }
  return { nodes: [...nodes.values()], edges };
}
