/** Real adapters take their time on a busy machine. */
export const PATIENCE = { timeout: 60_000, interval: 10 };
