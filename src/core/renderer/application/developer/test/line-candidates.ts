/** The tests of the languages that can be read line by line. */
import type { TestCandidate } from '#core/shared/developer/test/candidates.ts';

/**
 * A tab counts as this many columns wherever it stands.
 */
const TAB_WIDTH = 8;
const PYTHON_CLASS = /^\s*class\s+(Test[\p{L}\p{Nd}_]*)[^:]*:/u;
const PYTHON_TEST = /^\s*(?:async\s+)?def\s+(test_[\p{L}\p{Nd}_]*)\s*\(/u;

/**
 * Reads the lines once and keeps the test classes that are still open, from outer to inner. A test
 * `test_b` in `TestA` gets the name `TestA > test_b` and the selector `path::TestA::test_b`.
 */
export function pythonCandidates(path: string, lines: readonly string[]): TestCandidate[] {
  const candidates: TestCandidate[] = [];
  let classes: { name: string; endLine: number }[] = [];
  for (const [index, line] of lines.entries()) {
    const className = PYTHON_CLASS.exec(line)?.[1];
    const name = className ?? PYTHON_TEST.exec(line)?.[1];
    if (name === undefined) continue;
    classes = classes.filter(({ endLine }) => endLine > index);
    // A function defined within the last test is a helper of it, not a test.
    const isInsideTest = (candidates.at(-1)?.endLine ?? 0) > index;
    // An indented declaration outside a known test class, such as a method of some other class, is
    // passed over.
    if (isInsideTest || (indentOf(line) > 0 && classes.length === 0)) continue;
    const endLine = blockEndByIndent(lines, index, indentOf(line));
    if (className === undefined) {
      const names = [...classes.map((each) => each.name), name];
      const selector = [path, ...names].join('::');
      candidates.push({ name: names.join(' > '), selector, startLine: index + 1, endLine });
    } else {
      classes.push({ name, endLine });
    }
  }
  return candidates;
}

function indentOf(line: string): number {
  return (/^[ \t]*/.exec(line)?.[0] ?? '').replaceAll('\t', ' '.repeat(TAB_WIDTH)).length;
}

/** The block's last line, from one. Blank lines, comments, closing brackets and long strings end no block. */
function blockEndByIndent(lines: readonly string[], start: number, indentation: number): number {
  // A declaration with nothing below it ends on its own line.
  let last = start;
  let isInString = false;
  for (let index = start + 1; index < lines.length; index += 1) {
    const line = lines[index] ?? '';
    // Skipped without moving `last`, so blank lines and comments behind a block do not belong to
    // it.
    if (!isInString && /^\s*(?:#|$)/.test(line)) continue;
    // A line that starts with a bracket may stand at the declaration's own indentation, as an
    // opening brace on its own line does.
    if (!isInString && indentOf(line) <= indentation && !/^\s*[)\]{}]/.test(line)) break;
    // An odd number of triple quotes opens or closes a long string; a string that opens and closes
    // on one line changes nothing.
    if ((line.match(/"""|'''/g)?.length ?? 0) % 2 === 1) isInString = !isInString;
    last = index;
    // A lone closing brace at the declaration's indentation is the end of its block and is still
    // part of it.
    if (indentOf(line) === indentation && line.trim() === '}') break;
  }
  return last + 1;
}

/** A `mark` announces that the next `method` is a test; one that is `named` so needs none. */
const DECLARATIONS: Readonly<Record<ExtendedLanguage, { mark?: RegExp; method: RegExp; named?: RegExp }>> = {
  java: {
    mark: /^\s*@(?:\w+\.)*(?:Test|ParameterizedTest|RepeatedTest)\b/,
    // Kotlin has names of several words.
    method: /\b(?:void|fun)\s+`?((?<=`)[^`]+|[\p{L}\p{N}_$]+)`?\s*\(/u,
  },
  dotnet: {
    mark: /^\s*\[(?:Fact|Theory|Test|TestCase|TestMethod)\b/,
    method: /\b(?:void|Task|ValueTask)\s+([\p{L}\p{N}_]+)\s*\(/u,
  },
  php: { mark: /^\s*(?:#\[Test\]|\/?\*+\s*@test\b)/, method: /\bfunction\s+([\p{L}\p{N}_]+)\s*\(/u, named: /^test/ },
  cmake: { method: /^\s*add_test\((?:\[=*\[|")?((?<=\[=*\[)[^\]]+|(?<=")[^"]+|[^\s"()[\]]+)/, named: /./ },
};

type ExtendedLanguage = 'java' | 'dotnet' | 'php' | 'cmake';

/** These runners take a test by its plain name. */
export function extendedCandidates(language: ExtendedLanguage, lines: readonly string[]): TestCandidate[] {
  const { mark, method, named } = DECLARATIONS[language];
  // Outlives the line, since other annotations may stand between the mark and its method.
  let isMarked = false;
  return lines.flatMap((line, index) => {
    isMarked ||= mark?.test(line) === true;
    const name = method.exec(line)?.[1];
    if (name === undefined) return [];
    const isTest = isMarked || named?.test(name);
    // A mark is used up by the next method, so the one after it needs its own.
    isMarked = false;
    if (!isTest) return [];
    return [{ name, selector: name, startLine: index + 1, endLine: blockEndByIndent(lines, index, indentOf(line)) }];
  });
}
