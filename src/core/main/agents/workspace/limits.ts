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
  /** From the request for a terminal to its start, which the window makes at once. */
  runTokenTtlMs: 60_000,
});

/** Of what a project has installed: more is not copied for a check, which then can't be made. */
export const INSTALLED_PACKAGES_LIMITS = { entries: 150_000, bytes: 1024 * KIB * KIB } as const;

/** Patterns of what one lease may read. */
export const MAX_READ_SCOPE = 256;

/** Another process only looks at a lease for so long; one that works with it holds it for longer. */
export const LEASE_HOLD_WAIT_MS = 2000;

/** A terminal's program gets this long to end before its workspace is read or removed. */
export const INTERACTIVE_JOIN_MS = 20_000;
