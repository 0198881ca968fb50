/** Runs in a world of its own in every visual's page, before the visual's code. */
import {
  VISUAL_BACKDROP,
  VISUAL_BACKDROP_ARGUMENT,
  VISUAL_PORT_CHANNEL,
} from '#contracts/plugin-api/views/visuals/port.ts';
import { BRIDGE_SIDE_GLOBAL, type IsolatedBridgeSide } from '#contracts/shared/shell/index.ts';
import { createBridge } from './bridge.ts';

const BACKDROP_PROPERTY = '--vorn-host-backdrop';

/**
 * Takes the first argument with the prefix, and answers null unless the rest of it matches the
 * pattern for a colour.
 */
function backdropFrom(values: readonly string[]): string | null {
  const given = values.find((each) => each.startsWith(VISUAL_BACKDROP_ARGUMENT));
  const colour = given?.slice(VISUAL_BACKDROP_ARGUMENT.length) ?? '';
  return VISUAL_BACKDROP.test(colour) ? colour : null;
}

function publishBackdrop(colour: string): void {
  // The document may have no root element yet. Then this returns, and the observer calls it again
  // when a child is added.
  const publish = (): void => {
    const root = document.documentElement as HTMLElement | null;
    if (!root) return;
    observer.disconnect();
    root.style.setProperty(BACKDROP_PROPERTY, colour);
  };
  const observer = new MutationObserver(publish);
  observer.observe(document, { childList: true });
  // Covers a root that is there already; it must follow the observer's creation, since publish
  // disconnects it.
  publish();
}

const side = Reflect.get(globalThis, BRIDGE_SIDE_GLOBAL) as IsolatedBridgeSide<MessagePort> | undefined;
if (side) {
  const backdrop = backdropFrom(side.arguments);
  if (backdrop) publishBackdrop(backdrop);
  const bridge = createBridge();
  // May deliver more than one port; the bridge keeps the first and ignores the others.
  side.onPorts(VISUAL_PORT_CHANNEL, (_value, [port]) => bridge.adopt(port));
  side.expose('vornVisual', bridge.api);
}
