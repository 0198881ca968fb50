/** Passes the host's one port on to the page, and offers it nothing else. */
import {
  PLUGIN_MIGRATION_PORT_CHANNEL,
  PLUGIN_MIGRATION_PORT_MESSAGE,
} from '#contracts/plugin-api/updates/migration-port.ts';
import { BRIDGE_SIDE_GLOBAL, type IsolatedBridgeSide } from '#contracts/shared/shell/index.ts';

const side = Reflect.get(globalThis, BRIDGE_SIDE_GLOBAL) as IsolatedBridgeSide<MessagePort>;
let isSpent = false;

side.onPorts(PLUGIN_MIGRATION_PORT_CHANNEL, (_value, ports) => {
  if (isSpent) return;
  isSpent = true;
  if (ports.length === 1) window.postMessage(PLUGIN_MIGRATION_PORT_MESSAGE, location.origin, [...ports]);
});
