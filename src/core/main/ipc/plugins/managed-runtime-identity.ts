/** How the host vouches for an installed agent runtime without showing its paths. */
import { hash } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import type { ManagedRuntimeProjection } from '#contracts/shared/lsp/managed-runtime.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import type { ManagedRuntimeIdentity } from './packages/package-contract.ts';

/** The first start of a large executable may wait for a virus scanner. */
const RUNTIME_PROBE_TIMEOUT_MS = 20_000;
const VERSION_TOKEN = /\bv?(\d+\.\d+\.\d+(?:[-+][A-Za-z\d.-]+)?)\b/g;

export function packageIdentityOf(identity: ManagedRuntimeIdentity, verified: boolean): ManagedRuntimeProjection {
  const { alias, version, target, root, manifestPath, executable } = identity;
  const digest = hash('sha256', JSON.stringify([alias, version, target, root, manifestPath, executable]));
  return { alias, version, target, digest: `sha256:${digest}`, verified };
}

async function fileStamp(file: string): Promise<string[]> {
  const facts = await lstat(file, { bigint: true });
  if (!facts.isFile() || facts.nlink !== 1n) throw new Error('managed_runtime_identity_changed');
  return [facts.dev, facts.ino, facts.size, facts.mtimeNs, facts.ctimeNs].map(String);
}

/** Changes whenever the executable or the manifest is replaced, rewritten or touched. */
export async function identityStamp(identity: ManagedRuntimeIdentity): Promise<string> {
  return JSON.stringify([identity, await Promise.all([identity.executable, identity.manifestPath].map(fileStamp))]);
}

/** The expected version if the executable names it at all; else the first that it names, or the empty text. */
export async function runVersionProbe(
  executable: string,
  expectedVersion: string | undefined,
  execute: ExecuteProcess,
): Promise<string> {
  const options = { nativeExecutable: true, timeoutMs: RUNTIME_PROBE_TIMEOUT_MS };
  const { code, stdout, stderr } = await execute(executable, ['--version'], options);
  // The failure of a start names the executable, whose path holds the very version.
  const output = code === -1 ? stdout : `${stdout}\n${stderr.replaceAll(executable, '')}`;
  const versions = [...output.matchAll(VERSION_TOKEN)].map((match) => match[1]!);
  return versions.find((version) => version === expectedVersion) ?? versions[0] ?? '';
}

/** Never fails. A success is remembered until the files change, and a failure not at all. */
export function createManagedRuntimeVersionProbe(
  probe: (executable: string) => Promise<string>,
  expectedVersion: string | undefined,
): (identity: ManagedRuntimeIdentity) => Promise<boolean> {
  const cache = new Map<string, { readonly stamp: string; readonly result: Promise<boolean> }>();
  const verify = async (identity: ManagedRuntimeIdentity, stamp: string): Promise<boolean> =>
    (await probe(identity.executable)) === expectedVersion && (await identityStamp(identity)) === stamp;

  return async (identity) => {
    if (!expectedVersion || identity.version !== expectedVersion) return false;
    const stamp = await identityStamp(identity).catch(() => null);
    if (stamp === null) return false;
    const key = JSON.stringify([identity.alias, identity.target]);
    const known = cache.get(key);
    const entry = known?.stamp === stamp ? known : { stamp, result: verify(identity, stamp).catch(() => false) };
    cache.set(key, entry);
    const isVerified = await entry.result;
    if (!isVerified && cache.get(key) === entry) cache.delete(key);
    return isVerified;
  };
}
