const KIB = 1024;
const MIB = KIB * KIB;

export const MANAGED_OPENCODE_VERSION = '1.18.34';

/** Six targets with their manifests take 6 KiB. */
export const MAX_CATALOG_BYTES = 256 * KIB;

export const MANAGED_OPENCODE_CONFIG_LIMITS = Object.freeze({ bytes: 512 * KIB, nodes: 20_000, depth: 24 });
export const MAX_INSTRUCTION_BYTES = 512 * KIB;

export const MANAGED_OPENCODE_START_POLICY = Object.freeze({
  secretKeyChars: 256,
  taskCredentialBytes: Object.freeze({ min: 16, max: 4 * KIB }),
});

export const MANAGED_OPENCODE_POLICY = Object.freeze({
  /** One for each workspace in which agents of a window are at work. */
  leaseTokens: 64,
  presentTokens: 8,
  /** A terminal redeems its token as it opens. */
  presentTtlMs: 60_000,
});

/** An answer to the host itself, such as a session. */
export const RESPONSE_BYTES = MIB;
export const MODEL_LISTING_BYTES = 256 * KIB;

/** From the spawn to the line that names the port. The first start of a large executable waits for a virus scanner. */
export const READINESS_TIMEOUT_MS = 60_000;
export const HEALTH_TIMEOUT_MS = 15_000;
export const HEALTH_POLL_MS = 50;
/** A turn that is at work is asked to end before its process is. */
export const RESTORE_TIMEOUT_MS = 5000;

/** The keeper ends the runtime within this time of losing its input. */
export const STDIN_EXIT_GRACE_MS = 5000;
export const JOIN_AFTER_KILL_MS = 3000;
export const STOP_DEADLINE_MS = 12_000;

export const MAX_LOG_ENTRIES = 32;
export const MAX_LOG_ENTRY_CHARS = 512;
