/** Lines on a tool's output that are no JSON. A few are its chatter, so many in a row are not its protocol. */
export const MAX_FOREIGN_LINES = 100;

/** Of the tool gateway: requests that wait for the person, or for the sidecar. */
export const MAX_GATEWAY_REQUESTS = 128;
export const GATEWAY_FORWARD_TIMEOUT_MS = 10 * 60 * 1000;
