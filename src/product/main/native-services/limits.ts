/** Few people have more keys, and a list is read anew each time. */
export const MAX_ENTRIES = 64;
/** An RSA key of 16,384 bits takes 13 KiB. */
export const MAX_KEY_BYTES = 32 * 1024;
/** A listed key can be added for so long, and a stopped add be finished. */
export const ENTRY_TTL_MS = 60_000;
/** An agent with a hardware key or a question of its own answers when the person does. */
export const SSH_AGENT_ADD_TIMEOUT_MS = 30_000;
