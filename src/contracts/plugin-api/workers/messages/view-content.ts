import { isPluginViewEventData } from '../../views/operations/events.ts';
import { isViewNodeId } from '../../views/operations/markup.ts';
import { firstRefusedPluginViewOp, isPluginViewOpBatch } from '../../views/operations/operations.ts';
import { isIdentifier } from '../argument-primitives/primitives.ts';

/** What the view messages ask of the view contracts. */
export const viewContent = {
  isViewId: isIdentifier,
  isMountId: isIdentifier,
  isViewNodeId,
  isPluginViewOpBatch,
  isPluginViewEventData,
  firstRefusedPluginViewOp,
};
