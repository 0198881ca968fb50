/** The two files through which an author's tool and its development instance talk. */
import { isPluginId } from '../contracts/identity.ts';
import {
  oneOf,
  optional,
  shape,
  type Tested,
  text,
  textLike,
  wholeNumber,
} from '../workers/argument-primitives/shapes.ts';

/**
 * Both records admit this number alone, so raising it makes each test refuse records written with
 * the old one.
 */
export const PLUGIN_DEV_SESSION_SCHEMA_VERSION = 1;

/**
 * The 32 hex digits and four hyphens make exactly 36 characters.
 */
const isSessionId = textLike(/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i, 36);
/**
 * A drive letter needs a slash after its colon, so `C:work` is refused.
 */
const isAbsolutePath = textLike(/^(?:\/|[A-Za-z]:[\\/]|\\\\)[^\0]*$/, 4096);

/**
 * The digest's cap of 71 is 7 characters of prefix and 64 hex digits.
 */
export const isPluginDevSessionDescriptor = shape({
  schemaVersion: oneOf(PLUGIN_DEV_SESSION_SCHEMA_VERSION),
  sessionId: isSessionId,
  ownerPid: wholeNumber(1),
  revision: wholeNumber(1),
  pluginId: isPluginId,
  root: isAbsolutePath,
  builtOutput: isAbsolutePath,
  userData: isAbsolutePath,
  /** The artifact inventory digest of the built output. */
  digest: textLike(/^sha256:[0-9a-f]{64}$/, 71),
  inspect: oneOf(true, false),
  status: oneOf('ready', 'closed'),
});
export type PluginDevSessionDescriptor = Tested<typeof isPluginDevSessionDescriptor>;

/**
 * It carries a session id and revision in the descriptor's form, so the two can be paired.
 */
export const isPluginDevSessionReceipt = shape({
  schemaVersion: oneOf(PLUGIN_DEV_SESSION_SCHEMA_VERSION),
  sessionId: isSessionId,
  revision: wholeNumber(1),
  status: oneOf('applied', 'refused', 'closed'),
  message: optional(text(0, 4096)),
});
export type PluginDevSessionReceipt = Tested<typeof isPluginDevSessionReceipt>;
