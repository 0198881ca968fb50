/** Reading another application's credential. Every buffer that held it is overwritten, whatever happens. */
import { createHash } from 'node:crypto';
import path from 'node:path';
import type { HostServiceReport } from '#contracts/plugin-api/services/host-service-status.ts';
import { isBoolean, isNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { having, shape, wholeNumber } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { readAuthorizedFileBounded } from '../../../filesystem/reads/authorized-read.ts';
import { codedError } from '../contract.ts';
import { HOST_CODEC_DEADLINE_MS } from '../limits.ts';
import type { CredentialHttpPorts } from './recipe.ts';

export interface Credential {
  /** The caller overwrites it. */
  readonly token: Uint8Array;
  /** Changes with the file, and says nothing of its content. */
  readonly sourceRevision: string;
  /** Milliseconds since 1970; 0 for a token that doesn't expire. */
  readonly expiresAt: number;
  readonly hasRefreshToken: boolean;
}

const areCredentialFacts = shape({
  expiresAt: having(isNumber, (time) => time >= 0),
  hasRefreshToken: isBoolean,
  tokenBytes: wholeNumber(1),
});

/** A file that somebody else could have written or read is no longer the person's credential. */
export function credentialHttpFileIssue(
  status: { readonly nlink: number; readonly uid: number; readonly mode: number },
  platform: NodeJS.Platform = process.platform,
  userId: number | undefined = process.getuid?.(),
): string | null {
  if (status.nlink !== 1) return 'credential_not_single_link';
  if (platform === 'win32') return null;
  if (userId !== undefined && status.uid !== userId) return 'credential_wrong_owner';
  return (status.mode & 0o077) === 0 ? null : 'credential_permissions_too_open';
}

/** Null when the codec can't make a token of the file. */
export async function readCredential({ recipe, homeDir }: CredentialHttpPorts): Promise<Credential | null> {
  const { relativePath, maxBytes, revisionDomain, codecOperation } = recipe.asset.source;
  recipe.assertCurrent();
  const target = path.resolve(homeDir, relativePath);
  const authorize = (candidate: string): string => {
    recipe.assertCurrent();
    if (path.resolve(candidate) !== target) throw new Error('Credential path changed');
    return target;
  };
  const file = await readAuthorizedFileBounded(target, authorize, maxBytes);
  // A small buffer shares its memory with others of the host, all of which would travel to the codec's process.
  const bytes = new Uint8Array(file.bytes);
  file.bytes.fill(0);
  let unclaimed: Uint8Array | undefined;
  try {
    recipe.assertCurrent();
    const issue = credentialHttpFileIssue(file.stat);
    if (issue) throw codedError(issue, 'Credential file policy refused');
    const sourceRevision = createHash('sha256').update(`${revisionDomain}\0`).update(bytes).digest('base64url');
    const result = await recipe.codec.run({ operation: codecOperation, bytes, deadlineMs: HOST_CODEC_DEADLINE_MS });
    if (result.ok) unclaimed = result.bytes;
    recipe.assertCurrent();
    if (!result.ok || !areCredentialFacts(result.facts) || result.facts.tokenBytes !== result.bytes.length) return null;
    unclaimed = undefined;
    const { expiresAt, hasRefreshToken } = result.facts;
    return { token: result.bytes, sourceRevision, expiresAt, hasRefreshToken };
  } finally {
    unclaimed?.fill(0);
    bytes.fill(0);
  }
}

export function isCredentialExpired({ expiresAt }: Credential): boolean {
  return expiresAt !== 0 && expiresAt <= Date.now();
}

export function isCredentialMissing(error: unknown): boolean {
  return (error as { readonly code?: unknown } | null)?.code === 'ENOENT';
}

export async function inspectCredentialHttp(ports: CredentialHttpPorts): Promise<Omit<HostServiceReport, 'label'>> {
  let credential: Credential | null = null;
  try {
    credential = await readCredential(ports);
    ports.recipe.assertCurrent();
    if (!credential) return { state: 'malformed' };
    if (isCredentialExpired(credential)) return { state: 'credential-expired' };
    return { state: 'ready', sourceRevision: credential.sourceRevision };
  } catch (error) {
    return { state: isCredentialMissing(error) ? 'credential-missing' : 'unavailable' };
  } finally {
    credential?.token.fill(0);
  }
}
