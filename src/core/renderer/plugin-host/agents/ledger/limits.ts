/** UTF-16 units of one piece of a ledger on its way to a worker. */
export const AGENT_LEDGER_CHUNK_CHARS = 1024 * 1024;

/** Ledgers that one worker reads in pieces at the same time. */
export const MAX_LEDGER_READS = 4;
