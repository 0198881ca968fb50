/*
 * Finds, verifies, starts and listens to the separate process that exchanges files. The path is
 * resolved for the platform, the script's digest is computed for the caller to compare, and only
 * then is the process meant to be spawned. Its answer counts only if it exits with status 0 within
 * the limits of time and output. A rejected answer doesn't tell whether the process had already
 * acted.
 */
import { type ChildProcess, spawn, type SpawnOptions } from 'node:child_process';
import { createHash } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { open } from 'node:fs/promises';
import path from 'node:path';
import { SAFE_READ_FLAGS } from '../../../../filesystem/reads/authorized-open.ts';
import { readFileHandleChunksBounded } from '../../../../filesystem/reads/bounded-read.ts';
import { isUnchangedFile, statusOfOpen } from '../../../../filesystem/reads/file-status.ts';
import { CONFIG_FILE_PUBLISHER_MAX_RESPONSE_BYTES } from './wire-answers.ts';

const MAX_EXECUTABLE_BYTES = 8 * 1024 * 1024;
/** Windows has no call that exchanges two files. */
const PLATFORMS: readonly string[] = ['linux', 'darwin'];
const ARCHITECTURES: readonly string[] = ['arm64', 'x64'];

export const isConfigFilePublisherPlatform = (platform: string): boolean => PLATFORMS.includes(platform);

/** A script that the product's own runtime runs. `built` is where the build has put it. */
export function resolveConfigFilePublisherExecutable(
  built: string,
  platform: string = process.platform,
  architecture: string = process.arch,
): string | null {
  if (!isConfigFilePublisherPlatform(platform) || !ARCHITECTURES.includes(architecture)) return null;
  return path.join(built, 'config-file-publisher', 'vorn-config-file-publisher.mjs');
}

/** The SHA-256 of what the path holds, if that can be run and is nobody else's file too. */
export async function verifiedHelperDigest(executable: string, platform: string): Promise<string | null> {
  try {
    await using handle = await open(executable, SAFE_READ_FLAGS);
    const before = statusOfOpen(handle);
    // A second hard link would let the same content be changed under another name, so the count
    // must be exactly one.
    if (!before.isFile() || before.nlink !== 1n || before.size > BigInt(MAX_EXECUTABLE_BYTES)) return null;
    if (platform !== 'win32' && (before.mode & 0o111n) === 0n) return null;
    const chunks = await readFileHandleChunksBounded(handle, MAX_EXECUTABLE_BYTES);
    // The status is taken again from the handle and from the path. The first shows a change during
    // the read, the second that the path now names another file; lstat doesn't follow a link.
    const [after, named] = [statusOfOpen(handle), lstatSync(executable, { bigint: true })];
    if (!named.isFile() || !isUnchangedFile(before, after) || !isUnchangedFile(after, named)) return null;
    const digest = createHash('sha256');
    for (const chunk of chunks) digest.update(chunk);
    return digest.digest('hex');
  } catch {
    return null;
  }
}

export type SpawnConfigFilePublisher = (executable: string, options: SpawnOptions) => ChildProcess;

export const spawnConfigFilePublisher: SpawnConfigFilePublisher = (executable, options) =>
  spawn(process.execPath, ['--experimental-ffi', '--no-warnings', executable], options);

/** Everything that the process has said, once it has ended well. */
export function collectHelperResponse(child: ChildProcess, request: Buffer, timeoutMs: number): Promise<Buffer> {
  const { promise, resolve, reject } = Promise.withResolvers<Buffer>();
  const chunks: Buffer[] = [];
  // Errors are counted but not kept. Both streams have to be read, since a full pipe would block
  // the child.
  let [outputBytes, errorBytes] = [0, 0];
  // The close event that follows the kill rejects once more, which has no effect on a settled
  // promise.
  const fail = (message: string): void => {
    child.kill('SIGKILL');
    reject(new Error(message));
  };
  const timer = setTimeout(fail, timeoutMs, 'config-file publisher timed out').unref();
  child.stdout?.on('data', (chunk: Buffer) => {
    outputBytes += chunk.length;
    if (outputBytes > CONFIG_FILE_PUBLISHER_MAX_RESPONSE_BYTES) fail('config-file publisher response overflow');
    else chunks.push(chunk);
  });
  child.stderr?.on('data', (chunk: Buffer) => {
    errorBytes += chunk.length;
    if (errorBytes > CONFIG_FILE_PUBLISHER_MAX_RESPONSE_BYTES) fail('config-file publisher response overflow');
  });
  // The child may end before it has read the request, and an error event without a listener would
  // be thrown in this process.
  for (const source of [child, child.stdin, child.stdout, child.stderr]) source?.on('error', reject);
  // Unlike exit, close comes after the streams have ended, so no chunk is still on its way.
  child.on('close', (status, signal) => {
    if (status === 0 && signal === null) resolve(Buffer.concat(chunks));
    else reject(new Error('config-file publisher failed'));
  });
  child.stdin?.end(request);
  return promise.finally(() => clearTimeout(timer));
}
