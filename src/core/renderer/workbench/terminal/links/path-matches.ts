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
const URL_SCHEME = /^[a-z][a-z\d+.-]+:\/\//i;
const LOCATED = /^(.*?):(\d+)(?::(\d+))?$/;

const PYTHON_LOCATION = /File[ \t]+"([^"\r\n]+)",[ \t]+line[ \t]+(\d+)/dg;
const MSVC_LOCATION = new RegExp(String.raw`(?<![^${BOUNDARY}])([^${BOUNDARY}]+)\((\d+)(?:, ?(\d+))?\)`, 'g');
const DOTNET_LOCATION = /\bin ((?:[a-z]:)?[^:\r\n]{1,1024}):line (\d+)/dgi;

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
    const [, path = stripped, line, column] = LOCATED.exec(stripped) ?? [];
    const parserId = line === undefined ? 'path-v1' : 'colon-v1';
    return accepted({ text: stripped, start, path, parserId }, line, column);
  });
}

/** In the order of the line. Where a known form of report and a mere word overlap, the form counts. */
export function findPathMatches(text: string): PathMatch[] {
  const structured = structuredPathMatches(text);
  const overlap = (one: PathMatch, other: PathMatch): boolean =>
    one.start < other.start + other.text.length && other.start < one.start + one.text.length;
  const generic = genericPathMatches(text).filter((match) => !structured.some((taken) => overlap(match, taken)));
  return [...structured, ...generic].toSorted((one, other) => one.start - other.start);
}
