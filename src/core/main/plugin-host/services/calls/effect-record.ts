/** One effect that a host service has outside the application, as the journal stores it. */
import { isPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import {
  having,
  oneOf,
  optional,
  shape,
  text,
  textLike,
  wholeNumber,
  type Tested,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { sha256Hex } from '#contracts/shared/json/index.ts';
import { hostSourceDigest } from '../host-sources.ts';

export const HOST_SERVICE_EFFECTS_VERSION = 1;

const digest = textLike(/^sha256:[0-9a-f]{64}$/, 71);
const name = text(1, 4096);

const subjectMembers = {
  installationId: name,
  packageDigest: digest,
  catalogueDigest: digest,
  /** Of the outside source that the call addresses. */
  sourceRevision: isPluginRefHandle,
  localId: name,
  operationId: name,
  effect: oneOf('idempotent-write', 'write'),
  /** Chosen by the plugin: a retry comes with the same. */
  idempotencyKey: isPluginRefHandle,
};

const isSubject = shape(subjectMembers);

/** What a dispatcher says of an effect before it makes it. Of the input, only a digest is kept. */
export type HostServiceEffectSubject = Tested<typeof isSubject> & { readonly input: unknown };

const isRecord = shape({
  schemaVersion: oneOf(HOST_SERVICE_EFFECTS_VERSION),
  ...subjectMembers,
  requestDigest: digest,
  state: oneOf('intent', 'dispatched', 'settled', 'outcome-unknown'),
  createdAt: wholeNumber(),
  updatedAt: wholeNumber(),
  result: optional((_value: unknown): _value is unknown => true),
  /** The process that works on it, while it is unfinished. */
  instance: optional(name),
});

export type HostServiceEffectRecord = Tested<typeof isRecord>;

export const isStoredRecord = having(
  isRecord,
  (record) => record.updatedAt >= record.createdAt && (record.state !== 'settled' || Object.hasOwn(record, 'result')),
);

/** Which effect a record or a subject is about: an installation may use each key once for each of its services. */
export function isSameEffect(
  left: Pick<HostServiceEffectRecord, 'installationId' | 'localId' | 'idempotencyKey'>,
  right: Pick<HostServiceEffectRecord, 'installationId' | 'localId' | 'idempotencyKey'>,
): boolean {
  return (
    left.idempotencyKey === right.idempotencyKey &&
    left.localId === right.localId &&
    left.installationId === right.installationId
  );
}

export function pluginHostServiceRequestDigest(subject: HostServiceEffectSubject): string {
  const { installationId, packageDigest, catalogueDigest, sourceRevision, localId, operationId, input } = subject;
  return hostSourceDigest('vorn.plugin.host-service.request.v1', {
    installationId,
    packageDigest,
    catalogueDigest,
    sourceRevision,
    localId,
    operationId,
    input,
  });
}

/** Names one unknown outcome in a window, which learns nothing of the plugin's key. A later attempt has another. */
export function hostServiceRecoveryId(record: HostServiceEffectRecord): string {
  const { installationId, localId, idempotencyKey, requestDigest, createdAt } = record;
  return sha256Hex([installationId, localId, idempotencyKey, requestDigest, createdAt].join('\0'));
}
