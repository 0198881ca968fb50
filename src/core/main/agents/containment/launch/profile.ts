/*
 * Checks that a profile and an authority are complete and free of contradiction, and gives a
 * profile its digest. The digest is taken over canonical JSON, so that equal profiles agree
 * whatever the order of their members. The checks look at form only; whether the pinned backend
 * and audit are those of this machine is decided later, in the plan.
 */
import { createHash } from 'node:crypto';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import type { ContainmentProfile, LaunchAuthority } from '../../../platform/containment/contract.ts';

const AUDIT_DIGEST_RE = /^sha256:[\da-f]{64}$/;
const WORKSPACE_VIEWS: readonly string[] = ['immutable-read-only', 'isolated-read-write'];

export function digestOfRecord(record: unknown): string {
  return `sha256:${createHash('sha256').update(canonicalJson(record)).digest('hex')}`;
}

export function containmentProfileDigest(profile: ContainmentProfile): string {
  return digestOfRecord(profile);
}

/** Whether a profile and an authority say all that a launch is judged by, without contradiction. */
export function containmentAdmissionIssue(profile: ContainmentProfile, authority: LaunchAuthority): string | null {
  const { backendId, auditDigest, workspaceView, network } = profile;
  if (backendId === '') return 'the profile pins no backend';
  if (!AUDIT_DIGEST_RE.test(auditDigest)) return 'the profile pins no audit digest';
  if (!WORKSPACE_VIEWS.includes(workspaceView)) return 'the profile names no workspace view';
  if (network.mode === '') return 'the profile names no network mode';
  // Methods without a network could never be reached, so the profile contradicts itself.
  if (network.mode === 'none' && network.operationIds.length > 0) {
    return 'the profile declares no network and admits gateway methods';
  }
  const { stdout, stderr } = authority.output;
  // An empty or absent mode counts as open; `discard` is a decision and passes.
  return stdout && stderr ? null : 'the authority leaves an output stream open';
}
