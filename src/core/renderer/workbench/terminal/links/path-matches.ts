/** What looks like the path of a file in a line of output. Whether it is one, only the host knows. */
import {
  MAX_TERMINAL_LINK_TARGET_COORDINATE,
  MAX_TERMINAL_PATH_CHARS,
  type TerminalLinkParserId,
} from '#contracts/shared/terminal/locations.ts';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';

export interface PathMatch {
  /** What becomes the link, and where that begins in the line. */
  readonly text: string;
  readonly start: number;
  readonly path: string;
  readonly line?: number;
  readonly column?: number;
  readonly parserId: TerminalLinkParserId;
}

/** It has a separator, or an extension that is no number. */
const LOOKS_LIKE_PATH = new RegExp(
  String.raw`[\\/]|\.\p{L}[\p{L}\p{N}+_-]{0,${TERMINAL_POLICY.links.maxExtensionChars - 1}}$`,
  'u',
);
const BOUNDARY = String.raw`\s"'\x60<>|()[\]{},;=‘’“”«»`;
const TOKEN = new RegExp(`[^${BOUNDARY}]+`, 'g');
const TRAILING = /(?<![.:!?])[.:!?]+$/;
const URL_SCHEME = /^(?!file:)[a-z][a-z\d+.-]+:\/\//i;
/** The line that was found may follow at once, or the name of a test in the file. */
const LOCATED = /^(.*?)(?::(\d+)(?::(\d+))?(?![^:])|::)/;

const PYTHON_LOCATION = /File[ \t]+"([^"\r\n]+)",[ \t]+line[ \t]+(\d+)/dg;
const MSVC_LOCATION = new RegExp(String.raw`(?<![^${BOUNDARY}])([^${BOUNDARY}]+)\((\d+)(?:, ?(\d+))?\)`, 'g');
const DOTNET_LOCATION = /\bin ((?:[a-z]:)?[^:\r\n]{1,1024}):line (\d+)/dgi;

/** Where a path may begin and end that holds blanks, brackets or quotes itself. */
const BEGINNING =
  /^\s*|(?:[("'`[<‘“«]|: |\b(?:at|from|in|of|file) |--> |[❯×✗✓] )\s*|(?<=\b(?:FAIL(?:ED)?|PASS|ERROR) )\s*|(?<=\s)(?=(?:~|\.{1,2})?[\\/]|[a-z]:[\\/]|file:)/gi;
const ENDING =
  /:(\d+)(?::(\d+))?(?!\w)|\((\d+)(?:, ?(\d+))?\)|(?::| on | )line (\d+)|:\[(\d+),(\d+)\]|(?=[)\]>"'`’”»]|:\s|::| - | [>|(] ?|[.:!?,;]?$)/g;
/** For each end so many beginnings are tried, the nearest ones, and none that is farther away. */
const MAX_BEGINNINGS = 8;
/** What comes after so many is data, not a report. */
const MAX_ENDINGS = 256;
const MAX_WIDE_CHARS = 512;
const HAS_BOUNDARY = new RegExp(`[${BOUNDARY}]`);

function coordinate(digits: string): number | undefined {
  const value = Number(digits);
  return value >= 1 && value <= MAX_TERMINAL_LINK_TARGET_COORDINATE ? value : undefined;
}

/** The match as a list, which is empty when its path or one of its numbers can't be. */
function accepted(match: Omit<PathMatch, 'line' | 'column'>, lineText?: string, columnText?: string): PathMatch[] {
  const { path } = match;
  if (path.length < 2 || path.length > MAX_TERMINAL_PATH_CHARS || !LOOKS_LIKE_PATH.test(path)) return [];
  const line = lineText === undefined ? undefined : coordinate(lineText);
  const column = columnText === undefined ? undefined : coordinate(columnText);
  if ((lineText !== undefined && !line) || (columnText !== undefined && !column) || URL_SCHEME.test(path)) return [];
  return [{ ...match, ...(line && { line }), ...(column && { column }) }];
}

const overlap = (one: PathMatch, other: PathMatch): boolean =>
  one.start < other.start + other.text.length && other.start < one.start + one.text.length;

export function structuredPathMatches(text: string): PathMatch[] {
  const all = (pattern: RegExp): RegExpExecArray[] => [...text.matchAll(pattern)];
  return [
    ...all(PYTHON_LOCATION).flatMap(({ 1: path = '', 2: line, indices }) =>
      accepted({ text: path, start: indices![1]![0], path, parserId: 'python-v1' }, line),
    ),
    ...all(MSVC_LOCATION).flatMap(({ 0: whole, 1: path = '', 2: line, 3: column, index }) =>
      accepted({ text: whole, start: index, path, parserId: 'msvc-v1' }, line, column),
    ),
    ...all(DOTNET_LOCATION).flatMap(({ 0: whole, 1: path = '', 2: line, index, indices }) => {
      const start = indices![1]![0];
      return accepted({ text: whole.slice(start - index), start, path, parserId: 'dotnet-v1' }, line);
    }),
  ];
}

export function genericPathMatches(text: string): PathMatch[] {
  return [...text.matchAll(TOKEN)].flatMap(({ 0: token, index: start }) => {
    const stripped = token.replace(TRAILING, '');
    const [located = stripped, path = stripped, line, column] = LOCATED.exec(stripped) ?? [];
    if (line === undefined) return accepted({ text: path, start, path, parserId: 'path-v1' });
    return accepted({ text: located, start, path, parserId: 'colon-v1' }, line, column);
  });
}

/** Paths with anything in them. Only the host can tell which are files, so they overlap: the longest come first. */
export function widePathMatches(text: string): PathMatch[] {
  const line = text.trimEnd();
  const certain = structuredPathMatches(text).filter(({ parserId }) => parserId === 'python-v1');
  const beginnings = [...line.matchAll(BEGINNING)].map(({ 0: before, index }) => index + before.length);
  let next = 0;
  const matches = [...line.matchAll(ENDING).take(MAX_ENDINGS)].flatMap(({ 0: location, index: end, ...found }) => {
    while (next < beginnings.length && beginnings[next]! < end) next += 1;
    return [...new Set(beginnings.slice(Math.max(0, next - MAX_BEGINNINGS), next))].flatMap((start) => {
      const path = line.slice(start, end);
      const isOwn = (found[5] ?? found[6]) === undefined && !HAS_BOUNDARY.test(path);
      if (path.length > MAX_WIDE_CHARS || isOwn || path.endsWith(' ')) return [];
      const parserId = location === '' ? 'path-v1' : 'colon-v1';
      return accepted(
        { text: path + location, start, path, parserId },
        found[1] ?? found[3] ?? found[5] ?? found[6],
        found[2] ?? found[4] ?? found[7],
      );
    });
  });
  return matches
    .filter((match) => !certain.some((taken) => overlap(match, taken)))
    .toSorted((one, other) => other.text.length - one.text.length);
}

/** In the order of the line. Where a known form of report and a mere word overlap, the form counts. */
export function findPathMatches(text: string): PathMatch[] {
  const structured = structuredPathMatches(text);
  const generic = genericPathMatches(text).filter((match) => !structured.some((taken) => overlap(match, taken)));
  return [...structured, ...generic].toSorted((one, other) => one.start - other.start);
}
