import type { ChangePolicyIssue } from './policy.ts';

/** A link, something that is no file, a file with a further name elsewhere, one that can't be read, and so on. */
export type RejectionReason =
  | ChangePolicyIssue
  | 'link'
  | 'special-entry'
  | 'hard-link'
  | 'name'
  | 'unreadable'
  | 'changed'
  | 'too-large';

/** What an agent made that can't be taken over. */
export interface RejectedChange {
  readonly path: string;
  readonly reason: RejectionReason;
}
