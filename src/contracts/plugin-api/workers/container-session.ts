/** How a window gets the ports of a container session, and what it reports of the session's work. */

/** The `type` of the window message that brings a session's ports, beside `claim` and `sessionId`. */
export const PLUGIN_CONTAINER_WINDOW_MESSAGE = 'vorn.container.session';

/** The window gets the data lane, the control lane and the session's control port; the loader the first two. */
export const PLUGIN_CONTAINER_SESSION_PORTS = Object.freeze({ workbench: 3, loader: 2 });

/** The kinds of live work that keep a session from being idle, in the order in which they are reported. */
export const PLUGIN_CONTAINER_HOLDS = Object.freeze([
  'view',
  'provider',
  'subscription',
  'handle',
  'call',
  'unreported',
] as const);
export type PluginContainerHold = (typeof PLUGIN_CONTAINER_HOLDS)[number];

/** No longer than the list of kinds, and of known kinds only. A kind may stand twice. */
export function isPluginContainerHoldList(value: unknown): value is readonly PluginContainerHold[] {
  return (
    Array.isArray(value) &&
    value.length <= PLUGIN_CONTAINER_HOLDS.length &&
    [...value].every((hold) => PLUGIN_CONTAINER_HOLDS.includes(hold))
  );
}
