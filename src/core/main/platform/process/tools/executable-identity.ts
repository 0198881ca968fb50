import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { open } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { CODESIGN_TIMEOUT_MS } from '../limits.ts';

/** First four bytes of the executables of macOS, single and universal, in either byte order. */
const MACH_O = new Set([0xfeedface, 0xfeedfacf, 0xcefaedfe, 0xcffaedfe, 0xcafebabe, 0xbebafeca]);

/** "sha256:" and the digest of an executable's bytes. */
export async function digestOf(realPath: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(realPath), hash);
  return `sha256:${hash.digest('hex')}`;
}

const MAX_KNOWN_DIGESTS = 16;
const known = new Map<string, Promise<string>>();

/** The same, read once for as long as the file stays as it is. `stamp` tells one state of it from another. */
export function digestOfState(realPath: string, stamp: string): Promise<string> {
  const key = `${realPath}\0${stamp}`;
  const digest = known.get(key) ?? digestOf(realPath);
  known.delete(key);
  known.set(key, digest);
  digest.catch(() => known.delete(key));
  for (const oldest of known.keys()) {
    if (known.size <= MAX_KNOWN_DIGESTS) break;
    known.delete(oldest);
  }
  return digest;
}

export type CodesignRun = (
  program: string,
  argv: readonly string[],
  options: { readonly timeoutMs: number },
) => Promise<{ readonly code: number; readonly stdout: string; readonly stderr: string }>;

/** Answers who signed an executable on macOS: a team, "invalid" for a broken signature, or null. */
export function codesignTeamPort(
  execute: CodesignRun,
  platform: NodeJS.Platform = process.platform,
): (realPath: string) => Promise<string | null> {
  const codesign = (...argv: readonly string[]): ReturnType<CodesignRun> =>
    execute('/usr/bin/codesign', argv, { timeoutMs: CODESIGN_TIMEOUT_MS });
  return async (realPath) => {
    if (platform !== 'darwin' || !(await isMachO(realPath))) return null;
    try {
      const verified = await codesign('--verify', '--strict', realPath);
      // A run that was stopped or never started says nothing about the signature.
      if (verified.code < 0) return null;
      if (verified.code !== 0) return 'invalid';
      const shown = await codesign('-dv', realPath);
      return /TeamIdentifier=([A-Z0-9]{10})(?![A-Z0-9])/.exec(shown.stderr + shown.stdout)?.[1] ?? null;
    } catch {
      return null;
    }
  };
}

async function isMachO(file: string): Promise<boolean> {
  try {
    await using handle = await open(file);
    const head = Buffer.alloc(4);
    await handle.read(head, 0, 4, 0);
    return MACH_O.has(head.readUInt32BE());
  } catch {
    return false;
  }
}
