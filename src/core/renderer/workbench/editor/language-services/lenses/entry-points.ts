/*
 * Finds the lines that start a program by matching text against one pattern per file extension,
 * without parsing it. `entryPointLines` scans a limited number of lines from the top, and turns to
 * `topLevelStatementLine` for a `Program.cs` in which the pattern found nothing. Extensions
 * without a pattern give an empty list.
 */
import { baseName } from '#core/shared/files/base-name.ts';
import { extensionOf } from '#core/shared/lsp/language-ids.ts';
import { MAX_ENTRY_POINTS, MAX_ENTRY_SCAN_LINES } from './limits.ts';

const C_MAIN = /^\s*(?:int|void|auto)\s+main\s*\(/;
const SCRIPT_MAIN = /^if\s*\(\s*(?:require\.main\s*===?\s*module|import\.meta\.main)\s*\)/;

const ENTRY_PATTERNS = new Map<string, RegExp>([
  ['go', /^func\s+main\s*\(/],
  ['cs', /^[\w\s]*\bstatic\s+(?:async\s+)?(?:void|int|Task(?:<int>)?)\s+Main\s*\(/],
  ['java', /^[\w\s]*\bvoid\s+main\s*\(/],
  ['kt', /^(?:suspend\s+)?fun\s+main\s*\(/],
  ['py', /^if\s+__name__\s*==\s*(['"])__main__\1\s*:/],
  ['rs', /^(?:pub\s+)?(?:async\s+)?fn\s+main\s*\(/],
  ...['c', 'cc', 'cpp', 'cxx'].map((extension) => [extension, C_MAIN] as const),
  ...['js', 'cjs', 'mjs', 'ts', 'cts', 'mts'].map((extension) => [extension, SCRIPT_MAIN] as const),
]);

/**
 * The ban on an opening parenthesis keeps `using (var f = ...)` out, which is a statement and not
 * a directive.
 */
const USING_DIRECTIVE = /^(?:global\s+)?using\b[^(]*;$/;
const TYPE_DECLARATION =
  /^(?:(?:public|internal|private|protected|static|sealed|abstract|partial|readonly|file|unsafe)\s+)*(?:class|record|struct|interface|enum|delegate)\b/;

/** The lines, counted from one, at which a program starts. */
export function entryPointLines(filePath: string, lines: readonly string[]): number[] {
  const extension = extensionOf(filePath);
  const pattern = ENTRY_PATTERNS.get(extension);
  if (!pattern) return [];
  const scanned = lines.slice(0, MAX_ENTRY_SCAN_LINES);
  // In Go a `main` function starts a program only in package `main`.
  if (extension === 'go' && !scanned.some((line) => /^package\s+main\b/.test(line))) return [];
  const found = scanned.flatMap((line, index) => (pattern.test(line) ? [index + 1] : [])).slice(0, MAX_ENTRY_POINTS);
  if (found.length > 0 || baseName(filePath).toLowerCase() !== 'program.cs') return found;
  const statement = topLevelStatementLine(scanned);
  return statement === null ? [] : [statement];
}

/** Where a C# program without a `Main` begins. */
export function topLevelStatementLine(lines: readonly string[]): number | null {
  let isInComment = false;
  for (const [index, whole] of lines.entries()) {
    const line = whole.trim();
    // A comment that closes on its own line leaves the flag false. Whatever follows the closing
    // mark on that line is not looked at.
    if (isInComment || line.startsWith('/*')) isInComment = !line.includes('*/');
    else if (line !== '' && !/^(?:\/\/|#|\[|namespace\b)/.test(line) && !USING_DIRECTIVE.test(line)) {
      // C# wants top-level statements before type declarations, so a type met first means there
      // are none. For `using System;`, a blank line and `Run();` the answer is 3.
      return TYPE_DECLARATION.test(line) ? null : index + 1;
    }
  }
  return null;
}
