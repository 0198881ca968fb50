/** What the workbench itself asks of agents, as rows of the contribution kind "agent.action@1" that belong to "builtin". */
export const PRODUCT_IDE_ACTION_CONTRIBUTIONS: readonly object[] = Object.freeze([]);
