/** Longest time that a fold command spends on reading the rest of a text's grammar. */
export const PARSE_BUDGET_MS = 500;
