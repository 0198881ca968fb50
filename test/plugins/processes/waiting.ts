/**
 * Gives checks on slow processes up to twenty seconds to pass.
 */
export const PATIENT = { timeout: 20_000 };
