/** The texts that snapshots exchange with Git. */
import { portablePathIssue } from '#contracts/shared/files/portable-path.ts';
import type { SnapshotGit } from '../../../platform/process/tools/snapshot-git.ts';
import { SnapshotGitError } from '../../../platform/process/tools/snapshot-git.ts';
import { checkSnapshotCancellation } from './snapshot-errors.ts';

const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
const lenientDecoder = new TextDecoder('utf-8', { ignoreBOM: true });

export const isCommitId = (text: string): boolean => /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/.test(text);

/** A first line as text, without its end. */
export function trimmedText(output: Uint8Array): string {
  return Buffer.from(output.buffer, output.byteOffset, output.byteLength).toString('utf8').trim();
}

/** The same runner, which stops with the signal. */
export function snapshotGitWithSignal(git: SnapshotGit, signal: AbortSignal | undefined): SnapshotGit {
  if (!signal) return git;
  return Object.freeze({
    executable: git.executable,
    excludesFile: git.excludesFile,
    async run(args, options) {
      checkSnapshotCancellation(signal);
      const output = await git.run(args, { ...options, signal });
      checkSnapshotCancellation(signal);
      return output;
    },
  } satisfies SnapshotGit);
}

const CONFIG_KEY = /^([A-Za-z][A-Za-z0-9-]*)\.([A-Za-z][A-Za-z0-9-]*)$/;
const ESCAPES: Readonly<Record<string, string>> = { '\\': '\\\\', '"': '\\"', '\n': '\\n', '\t': '\\t', '\b': '\\b' };

/** Settings as a piece of a Git configuration file. */
export function snapshotGitConfigText(config: Readonly<Record<string, string>>): string {
  return Object.entries(config)
    .map(([key, value]) => {
      const [, section, name] = CONFIG_KEY.exec(key) ?? [];
      if (section === undefined || /[\0\r]/.test(value)) throw new TypeError('invalid snapshot Git config');
      return `[${section}]\n\t${name} = "${value.replaceAll(/[\\"\n\t\b]/g, (character) => ESCAPES[character]!)}"\n`;
    })
    .join('');
}

/**
 * The records of an output that ends each with a zero byte. Names in a person's repository may be no UTF-8: the lenient
 * reading marks them with U+FFFD.
 */
export function nulRecords(bytes: Uint8Array, isLenient = false): string[] {
  if (bytes.length === 0) return [];
  if (bytes.at(-1) !== 0) throw new SnapshotGitError('unterminated NUL output');
  let text: string;
  try {
    text = (isLenient ? lenientDecoder : decoder).decode(bytes);
  } catch {
    throw new SnapshotGitError('invalid UTF-8 in NUL output');
  }
  const records = text.split('\0').slice(0, -1);
  if (records.includes('')) throw new SnapshotGitError('empty NUL output record');
  return records;
}

/** The changed and ignored paths of a status; null for any text that Git would not print. */
export function parseContainedGitStatus(
  bytes: Uint8Array,
): { readonly changed: ReadonlySet<string>; readonly ignored: ReadonlySet<string> } | null {
  const changed = new Set<string>();
  const ignored = new Set<string>();
  let records: string[];
  try {
    records = nulRecords(bytes);
  } catch {
    return null;
  }
  for (const record of records) {
    if (!/^(?! {2})[ MADRCU?!]{2} ./su.test(record)) return null;
    const isIgnored = record.startsWith('!!');
    const path = isIgnored ? record.slice(3).replace(/\/$/, '') : record.slice(3);
    if (portablePathIssue(path) !== null || changed.has(path) || ignored.has(path)) return null;
    (isIgnored ? ignored : changed).add(path);
  }
  return { changed, ignored };
}
