/**
 * Channels of the layer itself between its two halves. The application's channels begin with the name
 * of a family, never with this prefix.
 */
export const NOTE_PREFIX = 'shell:';

/** A request with the number of a file in `shellFiles`; answers its path or null. */
export const FILE_PATH = 'shell:file-path';
/** The page never saw this key press. */
export const KEY_STOPPED = 'shell:key-stopped';
/** A key press with a modifier that the page left alone: a shortcut of the application menu, perhaps. */
export const KEY_LEFT = 'shell:key-left';
/** An event with the list of `KeyPattern`s to stop, and the selector of the elements that get them all the same. */
export const STOP_KEYS = 'shell:stop-keys';
/** The page asked for a new window with this address. */
export const POPUP = 'shell:popup';
/** True when the window got the focus, false when it lost it. */
export const FOCUS = 'shell:focus';
/** The width and height of the page's area: at first, after each change, and after each move of the window. */
export const RESIZED = 'shell:resized';
/** A request that only asks whether the page still answers, sent by the host as an event. */
export const PING = 'shell:ping';
export const PONG = 'shell:pong';

/** What the first port of a document carries: to the bridge's listener of a channel, or with null to the page itself. */
export type PortDelivery = readonly [channel: string | null, value: unknown];
