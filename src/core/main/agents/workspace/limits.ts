/** The bounds of an agent's workspace, for its tools and for the person who reviews its work. */
const KIB = 1024;

export const AGENT_WORKSPACE_LEASE_LIMITS = Object.freeze({
  /** The largest file that tools read or edit there. It crosses to a plugin as one text. */
  fileBytes: 4 * KIB * KIB,
  /** Changed files that a review shows. */
  reviewEntries: 1000,
  /** UTF-8 bytes of all its line differences together, and of one file's. */
  reviewDiffBytes: KIB * KIB,
  entryDiffBytes: 64 * KIB,
  /** Closed leases whose records are kept. */
  retainedClosed: 100,
});
