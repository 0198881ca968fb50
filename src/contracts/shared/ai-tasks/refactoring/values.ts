/** The parts of a refactoring: ranges, edits, graphs and reports. Every check answers true or false and never throws. */
import { portablePathIssue } from '../../files/portable-path.ts';
import { lspRange, type LspRange } from '../../lsp/protocol.ts';
import { isWholeNumber } from '../../records/members.ts';
import {
  distinct,
  either,
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  wholeNumber,
  type Test,
  type Tested,
} from '../../records/shapes.ts';
import { IDE_ID_LENGTH, IDE_REFACTORING_LIMITS as LIMITS, IDE_TEXT_LENGTH } from './limits.ts';

export const isIdeText = text(0, IDE_TEXT_LENGTH);
export const isIdeId = text(1, IDE_ID_LENGTH);
const isAnyText: Test<string> = (value) => typeof value === 'string';
const isFlag: Test<boolean> = (value) => typeof value === 'boolean';

/** A file below the project's folder, on every system and by its spelling alone. */
export const isProjectRelativePath: Test<string> = (value): value is string => portablePathIssue(value) === null;

const isPositionForm = shape({ line: wholeNumber(), character: wholeNumber() });

/** A range as language servers give it, whose end is not before its start. */
export const ideRefactoringRange: Test<LspRange> = having(
  shape({ start: isPositionForm, end: isPositionForm }),
  (range) => lspRange(range) !== null,
);

const hasGraphForm = shape({
  nodes: distinct(
    listOf(shape({ id: isIdeId, label: isIdeText, path: isProjectRelativePath }), 0, LIMITS.graphNodes),
    ({ id }) => id,
  ),
  edges: listOf(shape({ from: isAnyText, to: isAnyText, evidence: isIdeText }), 0, LIMITS.graphEdges),
});
export type IdeDependencyGraph = Tested<typeof hasGraphForm>;

/** Symbols and their calls of each other. An edge joins two nodes of the same graph, or one to itself. */
export const graph: Test<IdeDependencyGraph> = having(hasGraphForm, ({ nodes, edges }) => {
  const ids = new Set(nodes.map(({ id }) => id));
  return edges.every(({ from, to }) => ids.has(from) && ids.has(to));
});

const isTextEdit = shape({ range: ideRefactoringRange, newText: isAnyText, annotationId: optional(isIdeId) });
export type IdeTextEdit = Tested<typeof isTextEdit>;

/** The edits of one file. */
export const areIdeTextEdits = listOf(isTextEdit, 0, LIMITS.edits);

const RESOURCE_OPERATION = {
  annotationId: optional(isIdeId),
  options: optional(
    shape({
      overwrite: optional(isFlag),
      ignoreIfExists: optional(isFlag),
      ignoreIfNotExists: optional(isFlag),
      recursive: optional(isFlag),
    }),
  ),
};
const isTextDocumentEdit = shape({
  textDocument: shape({ uri: isIdeText, version: optional(nullable(isSafeInteger)) }),
  edits: areIdeTextEdits,
});
const isResourceOperation = either(
  shape({ kind: oneOf('create', 'delete'), uri: isIdeText, ...RESOURCE_OPERATION }),
  shape({ kind: oneOf('rename'), oldUri: isIdeText, newUri: isIdeText, ...RESOURCE_OPERATION }),
);

const hasEditForm = shape({
  /** By the URI of each file. */
  changes: optional(recordOf((uri) => isIdeText(uri), areIdeTextEdits, LIMITS.files)),
  documentChanges: optional(listOf(either(isTextDocumentEdit, isResourceOperation), 0, LIMITS.edits)),
  changeAnnotations: optional(
    recordOf(
      () => true,
      shape({ label: isIdeText, needsConfirmation: optional(isFlag), description: optional(isIdeText) }),
      Infinity,
    ),
  ),
});
export type IdeWorkspaceEdit = Tested<typeof hasEditForm>;

/** Language servers' WorkspaceEdit, with no more text edits in all its parts together than one edit may have. */
export const workspaceEdit: Test<IdeWorkspaceEdit> = having(hasEditForm, ({ changes = {}, documentChanges = [] }) => {
  const counts = [
    ...Object.values(changes).map((edits) => edits.length),
    ...documentChanges.map((change) => ('edits' in change ? change.edits.length : 0)),
  ];
  return counts.reduce((sum, count) => sum + count, 0) <= LIMITS.edits;
});

const CHECKED = { status: oneOf('passed', 'failed', 'unavailable'), summary: isIdeText };

/** What the checks of a changed snapshot said. */
export const verification = shape({
  diagnostics: shape(CHECKED),
  build: shape(CHECKED),
  tests: having(
    shape({
      ...CHECKED,
      passed: wholeNumber(),
      total: wholeNumber(),
      reasons: listOf(isIdeText, 0, LIMITS.files),
    }),
    ({ passed, total }) => passed <= total,
  ),
});
export type IdeVerification = Tested<typeof verification>;

/** A check that failed or could not run leaves the whole unverified. */
export function ideRefactoringVerified(
  report: Pick<IdeVerification, 'diagnostics' | 'build'> & { readonly tests: Pick<IdeVerification['tests'], 'status'> },
): boolean {
  return [report.diagnostics, report.build, report.tests].every(({ status }) => status === 'passed');
}

function isSafeInteger(value: unknown): value is number {
  return isWholeNumber(value, Number.MIN_SAFE_INTEGER);
}
