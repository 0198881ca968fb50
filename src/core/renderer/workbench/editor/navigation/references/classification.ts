/** Servers tell only where a name stands. What it does there is worked out from the text. */
import type { LspRange } from '#contracts/shared/lsp/protocol.ts';
import { MAX_IMPORT_BLOCK_LINES } from '../limits.ts';

/** In the order in which they are shown. */
export const REFERENCE_KINDS = ['declaration', 'write', 'read', 'import', 'tests'] as const;

export type ReferenceKind = (typeof REFERENCE_KINDS)[number];

export interface ReferenceFacts {
  readonly inTestFile: boolean;
  readonly isDeclaration: boolean;
  readonly range: LspRange;
  /**
   * The lines of the whole file, indexed by the range's line numbers. Without them neither imports
   * nor assignments can be recognised, and the server's kind alone separates a write from a read.
   */
  readonly lines?: readonly string[] | undefined;
  /** As a server's highlight tells it: 1 text, 2 read, 3 write. */
  readonly highlightKind?: number | undefined;
}

/**
 * Examples are user.test.ts, conftest.py and UserTests.cs. The last pattern heeds case, so
 * Latest.java is no test.
 */
const FILE_NAME_PATTERNS = [
  /[._-](?:test|spec)\.\w+$/i,
  /^(?:test_.*|conftest)\.py$/,
  /[a-z\d](?:Tests?|IT)\.(?:java|kt|cs|php|swift)$/,
];
const TEST_DIRECTORIES: ReadonlySet<string> = new Set(['test', 'tests', '__tests__', 'spec', 'specs', 'e2e']);
/**
 * Matched against trimmed lines. The first pattern leaves out import( and import.meta, which are
 * expressions.
 */
const IMPORT_LINES = [
  /^import\b(?!\s*[(.])/,
  /^from\s+\S+\s+import\b/,
  /^(?:export\b|\}).*\bfrom\s+['"]/,
  /^(?:const|let|var)\b[^=]*=\s*require\(/,
  /^(?:global\s+)?using\s+[^(]*;$/,
  /^(?:pub\s+)?use\s+[\w\\:]/,
  /^(?:#\s*include|@import|@use)\b/,
];
const IMPORT_BLOCK_OPENERS = [
  /^import\b[^'"}]*\{[^}]*$/,
  /^(?:from\s+\S+\s+)?import\s*\([^)]*$/,
  /^(?:pub\s+)?use\s[^}]*\{[^}]*$/,
];
/**
 * Matches what follows the name in "n += 1" or "n := 1", but not in "n == 1", "n => 1" or "n <=
 * 1".
 */
const ASSIGNMENT_AFTER = /^\s*(?:[-+*/%&|^:]|\*\*|\/\/|<<|>>>?|&&|\|\||\?\?)?=(?![=>])/;

/**
 * The order of the checks decides. A declaration in a test file counts as tests, and a name bound
 * by a require line is an import, not a write. The server's kind goes before the guess from the
 * text.
 */
export function classifyReference({
  inTestFile,
  isDeclaration,
  range,
  lines,
  highlightKind,
}: ReferenceFacts): ReferenceKind {
  const { start, end } = range;
  if (inTestFile) return 'tests';
  if (isDeclaration) return 'declaration';
  if (lines && isImportAt(lines, start.line)) return 'import';
  if (highlightKind === 3) return 'write';
  const line = lines?.[start.line];
  if (highlightKind === 2 || line === undefined) return 'read';
  return isWriteAt(line, start.character, end.line === start.line ? end.character : line.length) ? 'write' : 'read';
}

/**
 * Needs a path relative to the workspace, or a folder named test above it would turn the whole
 * project into tests.
 */
export function isTestFilePath(workspaceRelative: string): boolean {
  const folders = workspaceRelative.split(/[/\\]+/).filter((segment) => segment !== '');
  const name = folders.pop();
  if (name === undefined) return false;
  return (
    FILE_NAME_PATTERNS.some((pattern) => pattern.test(name)) ||
    folders.some((folder) => TEST_DIRECTORIES.has(folder.toLowerCase()))
  );
}

/** Whether a line is an import, or lies within one of several lines. */
export function isImportAt(lines: readonly string[], index: number): boolean {
  const own = lines[index]?.trim();
  if (own === undefined) return false;
  if (IMPORT_LINES.some((pattern) => pattern.test(own))) return true;
  // Walks up to a line that leaves an import bracket open. A line with a closing bracket, or with
  // a semicolon at its end, shows that the name lies outside such a block.
  for (let above = index - 1; above >= Math.max(0, index - MAX_IMPORT_BLOCK_LINES); above--) {
    const line = lines[above]!.trim();
    if (IMPORT_BLOCK_OPENERS.some((pattern) => pattern.test(line))) return true;
    if (/[)}]|;$/.test(line)) return false;
  }
  return false;
}

export function isWriteAt(line: string, start: number, end: number): boolean {
  const before = line.slice(0, Math.max(0, start)).trimEnd();
  const after = line.slice(Math.max(start, end));
  // Four characters are enough to tell the keyword out from the end of a word such as layout.
  if (/^(?:\+\+|--)/.test(after) || /(?:\+\+|--|\bout)$/.test(before.slice(-4))) return true;
  // After these it is a named argument or a key.
  return ASSIGNMENT_AFTER.test(after) && !/[(,:]/.test(before.slice(-1));
}
