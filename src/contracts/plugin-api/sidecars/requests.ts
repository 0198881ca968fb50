import {
  oneOf,
  matching,
  optional,
  recordOf,
  shape,
  text,
  wholeNumber,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';
import { PLUGIN_WORKER_LIMITS } from '../workers/limits.ts';

export const MAX_SIDECAR_TIMEOUT_MS = 60_000;
const MAX_SIDECAR_HEADERS = 16;
const MAX_SIDECAR_HEADER_LENGTH = 4096;

/** A request to a running sidecar. One that carries secrets has the stricter form of `secret-lanes.ts`. */
export const isSidecarRequest = shape({
  method: oneOf('GET', 'POST'),
  timeoutMs: wholeNumber(1, MAX_SIDECAR_TIMEOUT_MS),
  body: optional(text(0, PLUGIN_WORKER_LIMITS.stringLength)),
  headers: optional(
    recordOf(matching(/^[a-z0-9][a-z0-9-]{0,63}$/i), text(0, MAX_SIDECAR_HEADER_LENGTH), MAX_SIDECAR_HEADERS),
  ),
});
export type SidecarRequest = Tested<typeof isSidecarRequest>;
