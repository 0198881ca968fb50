/** Where shells keep their histories, and the bounded reading of such files. */
import { constants } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import path from 'node:path';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';
import type { Environment } from '../../platform/process/environment.ts';

export interface HistorySource {
  readonly file: string;
  /** zsh wrote it, in an encoding of its own. */
  readonly isZsh?: boolean;
}

export interface HistoryTail {
  /** Begins at the start of a line. */
  readonly content: string;
  readonly mtimeMs: number;
  readonly truncated: boolean;
  readonly bytesRead: number;
}

const LINE_FEED = 0x0a;
/** zsh writes this before each byte that it needs for itself, and flips one bit of that. */
const ZSH_META = 0x83;
const ZSH_META_BIT = 0x20;

/** The absolute path that a variable or a default names; nothing for a relative one or for no file at all. */
export function normalizedHistoryPath(candidate: string, homeDir: string): string | undefined {
  const named = candidate.trim();
  const file = /^~(?:$|[\\/])/.test(named) ? path.join(homeDir, named.slice(2)) : named;
  if (!path.isAbsolute(file) && !/^[a-z]:[\\/]/i.test(file)) return undefined;
  const normalized = path.normalize(file);
  return normalized === '/dev/null' || /[\\/]nul$/i.test(normalized) ? undefined : normalized;
}

export function shellHistorySources(environment: Environment, homeDir: string): HistorySource[] {
  const { HISTFILE = '', SHELL = '', ZDOTDIR = '', XDG_DATA_HOME = '' } = environment;
  const candidates: readonly (readonly [candidate: string, isZsh: boolean])[] = [
    ['~/.bash_history', false],
    [`${ZDOTDIR || '~'}/.zsh_history`, true],
    [`${ZDOTDIR || '~'}/.histfile`, true],
    ['~/.zhistory', true],
    [`${XDG_DATA_HOME || '~/.local/share'}/fish/fish_history`, false],
    [HISTFILE, SHELL.endsWith('zsh') || /zsh|zhistory/.test(path.basename(HISTFILE))],
  ];
  const sources = new Map<string, HistorySource>();
  for (const [candidate, isZsh] of candidates) {
    const file = normalizedHistoryPath(candidate, homeDir);
    if (file !== undefined && !sources.has(file)) sources.set(file, { file, isZsh });
  }
  return [...sources.values()];
}

/** Nothing for what is no regular file or can't be read. A FIFO in its place holds nobody up. */
async function withRegularFile<T>(
  file: string,
  read: (handle: FileHandle, status: { size: number; mtimeMs: number }) => Promise<T | undefined>,
): Promise<T | undefined> {
  try {
    await using handle = await open(file, constants.O_RDONLY | constants.O_NONBLOCK);
    const status = await handle.stat();
    return status.isFile() ? await read(handle, status) : undefined;
  } catch {
    return undefined;
  }
}

export function readBoundedTextFile(file: string, maxBytes: number): Promise<string | undefined> {
  return withRegularFile(file, async (handle, { size }) =>
    size > maxBytes ? undefined : await handle.readFile('utf8'),
  );
}

/** The whole lines within the last bytes of a file. */
export async function readTerminalHistoryTail(
  file: string,
  maxBytes = TERMINAL_POLICY.history.importBytesPerSource,
  isZsh = false,
): Promise<HistoryTail | undefined> {
  if (!Number.isSafeInteger(maxBytes) || maxBytes <= 0) throw new RangeError('Invalid history byte cap');
  return await withRegularFile(file, async (handle, { size, mtimeMs }) => {
    const truncated = size > maxBytes;
    // One byte more tells whether the first line is whole.
    const length = truncated ? maxBytes + 1 : size;
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, size - length);
    const read = buffer.subarray(0, bytesRead);
    const lines = read.subarray(truncated ? read.indexOf(LINE_FEED) + 1 || read.length : 0);
    const content = (isZsh ? decodeZsh(lines) : lines).toString('utf8');
    return { content, mtimeMs, truncated, bytesRead: Math.min(bytesRead, maxBytes) };
  });
}

function decodeZsh(bytes: Buffer): Buffer {
  let length = 0;
  for (let at = 0; at < bytes.length; at++) {
    bytes[length++] = bytes[at] === ZSH_META ? (bytes[++at] ?? 0) ^ ZSH_META_BIT : bytes[at]!;
  }
  return bytes.subarray(0, length);
}
