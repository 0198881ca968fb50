import { isIdentifier } from '../argument-primitives/primitives.ts';
import { wholeNumber } from '../argument-primitives/shapes.ts';

function refused(_value: unknown): _value is never {
  return false;
}

/**
 * What the view messages ask of the view contracts. There are no view operations and no event data to accept until
 * those contracts define them, so both are refused.
 */
export const viewContent = {
  isViewId: isIdentifier,
  isMountId: isIdentifier,
  isViewNodeId: wholeNumber(),
  isPluginViewOpBatch: refused,
  isPluginViewEventData: refused,
  /** Names the first operation of a batch that is refused, for the plugin's author. */
  firstRefusedPluginViewOp: (ops: unknown): string | null => (Array.isArray(ops) ? null : 'not a list of operations'),
};
