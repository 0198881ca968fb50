/** A disposable tree for a verifier: the project as it was captured, or with the reviewed changes. */
import { hash } from 'node:crypto';
import { chmodSync, lstatSync } from 'node:fs';
import { cp, readdir } from 'node:fs/promises';
import path from 'node:path';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { agentChangePolicyDigest } from '#contracts/shared/ai-tasks/changes/policy.ts';
import { materializeVerificationTree } from '../../containment/apply/reviewed-tree.ts';
import type { GenerationReceipt, WorkspaceSnapshot } from '../../containment/snapshot/contract.ts';
import { createGeneration, discardGeneration } from '../../containment/snapshot/generations.ts';
import type { InstalledPackages } from './installed-packages.ts';
import type { LeaseRecord, LeaseVerificationReport, VerificationSubject } from '../contract.ts';

export const LEASE_VERIFICATION_REPORT_FORMAT = 'agent-lease-verification@1';

export interface OpenedVerification {
  readonly directory: string;
  readonly report: LeaseVerificationReport;
  readonly receipt: GenerationReceipt;
  /** Answers false when the removal can't be confirmed. A second call answers the same. */
  readonly release: () => Promise<boolean>;
}

/**
 * Canonical JSON makes the digest independent of the order in which the keys of an object were
 * set.
 */
function digestOfValue(value: unknown): string {
  return `sha256:${hash('sha256', canonicalJson(value), 'hex')}`;
}

type TreeRow = readonly [path: string, digest: string, executable: boolean];

/** What a tree holds, in the order of its paths. */
export function verificationTree(
  { manifest }: Pick<WorkspaceSnapshot, 'manifest'>,
  changeSet: LeaseRecord['changeSet'],
): readonly TreeRow[] {
  // Old paths are removed in a first pass and new contents set in a second. If a and b swap names,
  // a single pass would set b for the first rename and delete it again for the second.
  const rows = new Map(manifest.entries.map((entry): [string, TreeRow] => [entry.path, rowOf(entry.path, entry)]));
  for (const { kind, path: name, from } of changeSet?.entries ?? []) {
    if (kind === 'delete') rows.delete(name);
    if (kind === 'rename') rows.delete(from!);
  }
  for (const { path: name, after } of changeSet?.entries ?? []) if (after) rows.set(name, rowOf(name, after));
  // Compared by code units rather than by locale, so the digest of the tree is the same on each
  // machine. Paths are keys of the map, so no two are equal.
  return [...rows.values()].sort(([left], [right]) => (left < right ? -1 : 1));
}

function rowOf(name: string, { digest, executable }: { digest: string; executable: boolean }): TreeRow {
  return Object.freeze([name, digest, executable] as const);
}

export async function openLeaseVerification(
  generationsRoot: string,
  record: LeaseRecord,
  {
    snapshot,
    subject,
    packages,
  }: {
    readonly snapshot: WorkspaceSnapshot;
    readonly subject: VerificationSubject;
    readonly packages: InstalledPackages | null;
  },
  now: () => string,
): Promise<OpenedVerification> {
  // For another subject than the candidate, the tree stays as captured and the report has a null
  // changeSetDigest.
  const changeSet = subject === 'candidate' ? record.changeSet : null;
  const { layout, receipt } = await createGeneration(generationsRoot, 'verification', record.leaseId, now);
  let released: Promise<boolean> | undefined;
  // The first call stores its promise and later ones get the same, so the generation is discarded
  // once. A failed removal becomes false instead of an error.
  const release = (): Promise<boolean> => (released ??= discardGeneration(generationsRoot, receipt).catch(() => false));
  try {
    await materializeVerificationTree(layout, snapshot, changeSet);
    // Links are copied as written; otherwise relative ones would be resolved to paths in the
    // snapshot.
    await cp(snapshot.layout.gitDir, layout.gitDir, { recursive: true, verbatimSymlinks: true });
    // Follows the copying, whose files may be read-only, and precedes the packages, whose files
    // are thus not walked.
    await ownerWritable(layout.workspace);
    await packages?.copyTo(layout.workspace);
  } catch (error) {
    // The half-built generation is removed before the error goes on. Since release answers false
    // on failure, it doesn't hide the first error.
    await release();
    throw error;
  }
  const { leaseId, taskId, attemptId, baseCommit, changePolicy, revision } = record;
  const body = {
    format: LEASE_VERIFICATION_REPORT_FORMAT,
    leaseId,
    taskId,
    attemptId,
    subject,
    generationId: layout.id,
    baseCommit,
    baselineCommit: snapshot.baselineCommit,
    readScopeDigest: snapshot.manifest.readScopeDigest,
    repositoryStateDigest: snapshot.manifest.repositoryStateDigest,
    policyDigest: changePolicy && agentChangePolicyDigest(changePolicy),
    changeSetDigest: changeSet?.digest ?? null,
    reviewRevision: revision,
    treeDigest: digestOfValue(verificationTree(snapshot, changeSet)),
  };
  // The digest covers the body without itself. To check a report, take the digest field out and
  // hash the rest the same way.
  const report = Object.freeze({ ...body, digest: digestOfValue(body) });
  return { directory: layout.workspace, report, receipt, release };
}

/** Git's own objects are written without the right to change them. */
async function ownerWritable(place: string): Promise<void> {
  // The link itself is looked at, so links are neither followed nor changed, and nothing outside
  // the tree gets new rights.
  const status = lstatSync(place);
  if (status.isDirectory()) {
    // A folder is opened up before it is listed, as it might not be readable yet. Rights are only
    // added: 0o555 becomes 0o755, and a file with 0o444 gets 0o644.
    chmodSync(place, (status.mode & 0o7777) | 0o700);
    for (const name of await readdir(place)) await ownerWritable(path.join(place, name));
  } else if (status.isFile()) chmodSync(place, (status.mode & 0o7777) | 0o600);
}
