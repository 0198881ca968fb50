import { type Check, having, oneOf, optional, record, text, textLike, wholeNumber } from '../channels/checks.ts';

/** UTF-16 units of a path in a terminal's folder, or printed there. */
export const MAX_TERMINAL_PATH_CHARS = 4096;

/** No text has more lines, and no line more columns. */
export const MAX_TERMINAL_LINK_TARGET_COORDINATE = 100_000_000;

/** More rows than the longest scrollback keeps. */
export const MAX_TERMINAL_LINK_SOURCE_COORDINATE = 10_000_000;

/** The scheme of this machine's folders. */
export const LOCAL_SCHEME = 'file';

/**
 * A terminal's folder as windows and plugins know it. The path is for showing; whoever needs the folder hands the whole
 * ref back to the host. It serves only the window that got it, and ends with its terminal.
 */
export interface TerminalLocationRef {
  readonly handle: string;
  readonly generation: number;
  readonly scheme: string;
  /** The other machine; empty for this one. */
  readonly displayAuthority: string;
  readonly displayPath: string;
}

/** Where a plugin's terminal works when that is not this machine. */
export interface RemoteTerminalLocation {
  readonly scheme: string;
  readonly providerSessionId: string;
  readonly displayAuthority: string;
  readonly cwd: string;
}

export const TERMINAL_LINK_PARSER_IDS = ['path-v1', 'colon-v1', 'python-v1', 'msvc-v1', 'dotnet-v1'] as const;
export type TerminalLinkParserId = (typeof TERMINAL_LINK_PARSER_IDS)[number];

/** Cells of the emulator's buffer, counted from 1, both ends included. */
export interface TerminalSourceRange {
  readonly startLine: number;
  readonly startCell: number;
  readonly endLine: number;
  readonly endCell: number;
}

/** What looks like a path in a command's output. */
export interface TerminalLinkCandidate {
  readonly blockId: number;
  /** Where the command ran. */
  readonly location: TerminalLocationRef;
  readonly path: string;
  readonly line?: number;
  readonly column?: number;
  readonly parserId: TerminalLinkParserId;
  readonly sourceRange: TerminalSourceRange;
}

/** "probe" only asks whether there is such a file. */
export type TerminalLinkEffect = 'probe' | 'open';

interface LinkTarget {
  readonly path: string;
  /** Counted from 1, like the column. */
  readonly line?: number;
  readonly column?: number;
}

export interface LocalFileLink extends LinkTarget {
  readonly kind: 'local-file';
}

export interface RemoteTextLink extends LinkTarget {
  readonly kind: 'remote-text';
  readonly scheme: string;
  readonly displayAuthority: string;
  /** Empty for a probe. */
  readonly content: string;
}

export type ResolvedTerminalLink = LocalFileLink | RemoteTextLink;

const SCHEME = /^[a-z][a-z\d+.-]{0,63}$/;

export function isTerminalLocationScheme(value: unknown): value is string {
  return typeof value === 'string' && SCHEME.test(value);
}

const scheme = textLike(SCHEME, 'a scheme', 64);
const displayAuthority = text({ max: 1024 });

export const terminalLocation: Check<TerminalLocationRef> = record({
  handle: textLike(/^[\w-]{43}$/, 'a handle', 43),
  generation: wholeNumber({ min: 1 }),
  scheme,
  displayAuthority,
  displayPath: text({ max: MAX_TERMINAL_PATH_CHARS }),
});

export const remoteTerminalLocation: Check<RemoteTerminalLocation> = record({
  scheme,
  providerSessionId: text({ min: 1, max: 4096 }),
  displayAuthority,
  cwd: text({ max: MAX_TERMINAL_PATH_CHARS }),
});

const target = optional(wholeNumber({ min: 1, max: MAX_TERMINAL_LINK_TARGET_COORDINATE }));
const source = wholeNumber({ min: 1, max: MAX_TERMINAL_LINK_SOURCE_COORDINATE });

export const terminalLinkCandidate: Check<TerminalLinkCandidate> = record({
  blockId: wholeNumber({ min: 1 }),
  location: terminalLocation,
  path: text({ max: MAX_TERMINAL_PATH_CHARS }),
  line: target,
  column: target,
  parserId: oneOf(...TERMINAL_LINK_PARSER_IDS),
  sourceRange: having(
    record({ startLine: source, startCell: source, endLine: source, endCell: source }),
    ({ startLine, startCell, endLine, endCell }) =>
      endLine > startLine || (endLine === startLine && endCell >= startCell),
    'must not end before it starts',
  ),
});
