/** What the host keeps of the uploads that sidecars stage on storage services. */
import {
  isRemoteStagingExpectation,
  isRemoteStagingReceipt,
  textWithin,
} from '#contracts/plugin-api/sidecars/transfer-protocol.ts';
import { PLUGIN_SIDECAR_CALL_LIMITS } from '#contracts/plugin-api/sidecars/limits.ts';
import { isPayloadMemberName } from '#contracts/plugin-api/sidecars/call-operations.ts';
import { isPluginSecretKey } from '#contracts/plugin-api/secrets/slots.ts';
import { isSha256, isSha256Digest } from '#contracts/shared/ai-tasks/values.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import {
  either,
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  textLike,
  wholeNumber,
  type Tested,
} from '#contracts/shared/records/shapes.ts';
import { isTransferId } from '../sidecar/staging-path.ts';
import * as limits from './limits.ts';

const isDisplayTarget = (value: unknown): value is string =>
  typeof value === 'string' && utf8Length(value) <= limits.MAX_DISPLAY_TARGET_BYTES;
const attempts = wholeNumber(0, limits.MAX_RECOVERY_ATTEMPTS);

export const isRemoteStagingSubject = shape({
  installationId: text(1, 128),
  packageDigest: either(isSha256, isSha256Digest),
  sidecarId: text(1, 256),
  operationId: text(1, 256),
  /** The id of the sidecar's process. */
  generation: text(1, 256),
});
export type RemoteStagingSubject = Tested<typeof isRemoteStagingSubject>;

export const isRemoteStagingJournalRow = shape({
  transfer: isTransferId,
  subject: isRemoteStagingSubject,
  inputDigest: isSha256Digest,
  displayTarget: isDisplayTarget,
  createdAt: wholeNumber(),
  /** "cleanup-unresolved": the application ended before it knew which stage there is, if any. */
  state: oneOf('intent', 'cleanup-pending', 'commit-pending', 'cleanup-unresolved'),
  recoveryAttempts: optional(attempts),
  artifact: optional(isSha256),
  sealedReceipt: optional(textLike(/^[A-Za-z0-9+/]+={0,2}$/, 2 * limits.MAX_SEALED_RECEIPT_BYTES)),
  /** The process that works on it. */
  instance: optional(text(1, 256)),
});
export type RemoteStagingJournalRow = Tested<typeof isRemoteStagingJournalRow>;

export const isRemoteStagingAuditRow = shape({
  code: oneOf('remote-staging-left'),
  transfer: isTransferId,
  installationId: text(1, 128),
  displayTarget: isDisplayTarget,
  priorState: oneOf('cleanup-pending', 'commit-pending', 'cleanup-unresolved'),
  recoveryAttempts: attempts,
  leftAt: wholeNumber(),
});
export type RemoteStagingAuditRow = Tested<typeof isRemoteStagingAuditRow>;

const isConfigValue = either(
  textWithinOrEmpty(2048),
  oneOf(true, false),
  wholeNumber(Number.MIN_SAFE_INTEGER),
  listOf(textWithinOrEmpty(256), 0, 64),
);

function textWithinOrEmpty(maxBytes: number) {
  const isWithin = textWithin(maxBytes);
  return (value: unknown): value is string => value === '' || isWithin(value);
}

/** How a sidecar opened a connection. It names the package's secrets, and holds none. */
export const isRemoteStagingConnection = having(
  shape({
    config: recordOf(isPayloadMemberName, isConfigValue, 32),
    secrets: recordOf(isPayloadMemberName, isPluginSecretKey, PLUGIN_SIDECAR_CALL_LIMITS.recoverySecrets),
    /** The project whose secrets these are, or null for none. */
    folder: optional(nullable(textWithin(limits.MAX_CONNECTION_BYTES))),
  }),
  (connection) =>
    Object.keys(connection.secrets).every((name) => !Object.hasOwn(connection.config, name)) &&
    utf8Length(JSON.stringify(connection)) <= limits.MAX_CONNECTION_BYTES,
);
export type RemoteStagingConnection = Tested<typeof isRemoteStagingConnection>;

/** What is sealed, and must fit its row when it is opened. */
export const isRemoteStagingMaterial = shape({
  transfer: isTransferId,
  subject: isRemoteStagingSubject,
  inputDigest: isSha256Digest,
  receipt: isRemoteStagingReceipt,
  artifact: optional(isSha256),
  connection: optional(isRemoteStagingConnection),
  expected: optional(isRemoteStagingExpectation),
});
export type RemoteStagingMaterial = Tested<typeof isRemoteStagingMaterial>;

export type RemoteStagingObservation = 'staged' | 'committed' | 'absent' | 'unknown';

/** Keeps the sidecars that have staged something, and how they were connected. */
export interface RemoteStagingPinStore<Opened = unknown> {
  /** Keeps the sidecar of a running process, if it can be started again as it is. */
  pinFor(generation: string): string | undefined;
  verify(artifact: string): boolean;
  open(artifact: string): Opened | undefined;
  connectionFor(generation: string, connId: string): RemoteStagingConnection | undefined;
  noteConnection(generation: string, connId: string, snapshot: RemoteStagingConnection): void;
  isLive(generation: string): boolean;
  /** Drops all others. */
  sweep(referenced: ReadonlySet<string>): void;
}
