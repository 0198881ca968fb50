/*
 * Joins the bridge script's world to the page's own: it builds a crossing on the node both share,
 * then leaves a global object that carries the arguments, the ports and a way to expose values.
 */
import { BRIDGE_SIDE_GLOBAL, type IsolatedBridgeSide } from '#contracts/shared/shell/index.ts';
import { createCrossing, NO_CUSTOM_VALUES } from '../crossing.ts';
import { bringNode } from '../meeting.ts';
import type { DocumentPorts } from '../ports.ts';
import type { IsolatedSetup } from '../setup.ts';

/** Leaves its end for the bridge script of a hidden page or a view. */
export function offerBridgeSide({ meeting, bridgeArguments }: IsolatedSetup, ports: DocumentPorts): void {
  // The meeting event fires during this call, so the page's side must already be listening.
  const crossing = createCrossing(bringNode(meeting), 'to-bridge', 'to-page', NO_CUSTOM_VALUES);
  const side: IsolatedBridgeSide<MessagePort> = {
    arguments: bridgeArguments,
    onPorts: ports.on,
    expose: (name, value) => void crossing.callRoot(name, value),
  };
  Object.assign(globalThis, { [BRIDGE_SIDE_GLOBAL]: side });
}
