/** What a performance assistant is told of a profile, and what is kept of one as a baseline. */
import { type Check, finiteNumber, flag, guardOf, list, oneOf, record, text, textLike } from '../../channels/checks.ts';
import { profileWorkspaceRoot } from './plans.ts';

/** A fact goes to assistants, and is kept as a baseline. */
export const MAX_PROFILE_FACT_FUNCTIONS = 256;

export interface ProfileMetadata {
  readonly configurationId: string;
  readonly gitRevision: string;
  /** The SHA-256 of the artifact's bytes. */
  readonly artifactRevision: string;
}

export interface ProfileFactOrigin extends ProfileMetadata {
  readonly projectId: string;
}

export interface ProfileFactFunction {
  readonly name: string;
  readonly file: string;
  readonly line: number;
  readonly self: number;
  readonly total: number;
  /** Of the whole profile, from 0 to 1. */
  readonly share: number;
}

export interface PerformanceProfileFact extends ProfileFactOrigin {
  readonly schemaVersion: 1;
  readonly unit: string;
  readonly total: number;
  readonly truncated: boolean;
  readonly functions: readonly ProfileFactFunction[];
}

/** A line that a commit has added. */
export interface PerformanceGitChange {
  readonly commit: string;
  readonly file: string;
  readonly line: number;
  readonly text: string;
}

export interface ProfileEvidenceRequest {
  readonly workspaceRoot: string;
  readonly artifactRevision: string;
}

export type ProfileEvidenceAnswer<Members extends object = object> =
  | ({ readonly ok: true } & Members)
  | { readonly ok: false; readonly reason: string };

const digest = textLike(/^[0-9a-f]{64}$/, 'a SHA-256 digest', 64);
const commitId = textLike(/^[0-9a-f]{40,64}$/, 'a commit id', 64);
const weight = finiteNumber({ min: 0 });

export const profileEvidenceRequest: Check<ProfileEvidenceRequest> = record({
  workspaceRoot: profileWorkspaceRoot,
  artifactRevision: digest,
});

export const isCommitId = guardOf<string>(commitId);

export const validatePerformanceProfileFact = guardOf<PerformanceProfileFact>(
  record({
    schemaVersion: oneOf(1),
    projectId: text({ min: 1 }),
    configurationId: digest,
    gitRevision: commitId,
    artifactRevision: digest,
    unit: text(),
    total: weight,
    truncated: flag,
    functions: list(
      record({ name: text(), file: text(), line: finiteNumber(), self: weight, total: weight, share: weight }),
      MAX_PROFILE_FACT_FUNCTIONS,
    ),
  }),
);
