/** Steps about diagnostics and language resets are tiny: this many make a slice well below a frame. */
export const LANGUAGE_SLICE_STEPS = 128;
