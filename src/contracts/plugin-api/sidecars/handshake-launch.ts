import { isPluginContractDigest } from '../services/requirement.ts';
import {
  having,
  oneOf,
  optional,
  shape,
  textLike,
  wholeNumber,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';

const protocolVersion = wholeNumber(1, 65_535);

/** How the supervisor confirms that a started sidecar is the process that the host launched. */
export const isPluginSidecarHandshakeLaunch = having(
  shape({
    protocol: textLike(/^[A-Za-z][\w.@/-]*$/, 128),
    protocolContractDigest: isPluginContractDigest,
    minVersion: protocolVersion,
    maxVersion: protocolVersion,
    handshakePath: textLike(/^\/(?!\/)[\w./-]*$/, 256),
    maxHandshakeBytes: optional(wholeNumber(1, 1024 * 1024)),
    timeoutMs: optional(wholeNumber(1, 5000)),
    pollIntervalMs: optional(wholeNumber(1, 1000)),
    /** Whether the line that announces the sidecar's address reaches the plugin; withheld unless given. */
    endpointOutput: optional(oneOf('withheld', 'forwarded')),
  }),
  ({ minVersion, maxVersion, handshakePath }) => minVersion <= maxVersion && !handshakePath.includes('..'),
);
export type PluginSidecarHandshakeLaunch = Tested<typeof isPluginSidecarHandshakeLaunch>;
