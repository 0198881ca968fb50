/*
 * Starts the bridge over the side that must already stand on globalThis.
 */
import { BRIDGE_SIDE_GLOBAL, type BridgeSide } from '#contracts/shared/shell/index.ts';
import { startBridge } from './start.ts';

startBridge((globalThis as unknown as Record<typeof BRIDGE_SIDE_GLOBAL, BridgeSide>)[BRIDGE_SIDE_GLOBAL]);
