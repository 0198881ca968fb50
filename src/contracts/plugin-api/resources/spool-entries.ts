/**
 * The record of bytes that the host keeps for a plugin: their room is reserved before any is copied, sealed when their
 * digest is known, and released at the end. Nothing here touches a file or counts: the caller brings the usage.
 */
import { isPluginRefHandle, mintPluginRefHandle } from '../contracts/refs.ts';
import { isPluginContractDigest } from '../services/requirement.ts';
import { isMediaType } from '../transfers/vocabulary.ts';
import { isNumber, isRecord, isWholeNumber, membersOf } from '../workers/argument-primitives/primitives.ts';
import { oneOf, textLike } from '../workers/argument-primitives/shapes.ts';
import { hasRoom, type Held } from '../secrets/refusals.ts';

const MIB = 1024 * 1024;
const GIB = 1024 * MIB;

/**
 * Four entries of the largest size fill an installation's bytes, so the limit of 256 entries
 * matters for small ones. Four full installations fill the application.
 */
export const PLUGIN_SPOOL_LIMITS = Object.freeze({
  /** The largest file that an editor opens. */
  entryBytes: 256 * MIB,
  entriesPerInstallation: 256,
  entriesPerApplication: 2048,
  installationBytes: GIB,
  applicationBytes: 4 * GIB,
  reservationMs: 10 * 60_000,
  /** Plugins never fill a disk so far that the person can't save. */
  volumeReserveFloorBytes: 64 * MIB,
  volumeReserveFraction: 0.02,
  volumeReserveCeilingBytes: GIB,
});

/**
 * `countQuota` serves both the installation's count and the application's; just the message tells
 * them apart.
 */
export const PLUGIN_SPOOL_CODES = Object.freeze({
  ownerMalformed: 'spool_owner_malformed',
  bytesMalformed: 'spool_bytes_malformed',
  entryTooLarge: 'spool_entry_too_large',
  countQuota: 'spool_count_quota',
  installationQuota: 'spool_installation_quota',
  applicationQuota: 'spool_application_quota',
  volumeReserve: 'spool_volume_reserve',
  entryMalformed: 'spool_entry_malformed',
  reservationSpent: 'spool_reservation_spent',
  reservationExpired: 'spool_reservation_expired',
  sealMismatch: 'spool_seal_mismatch',
  digestMalformed: 'spool_digest_malformed',
  mediaTypeMalformed: 'spool_media_type_malformed',
} as const);

/**
 * Both the type of `state` and the check of an entry at run time are taken from this list.
 */
export const PLUGIN_SPOOL_ENTRY_STATES = Object.freeze(['reserved', 'sealed', 'released'] as const);

/**
 * A frozen record of one moment: each step that changes something returns a new one and leaves the
 * old as it was. The caller has to go on with the returned record.
 */
export interface PluginSpoolEntry {
  readonly id: string;
  readonly installationId: string;
  readonly windowId: string;
  readonly state: (typeof PLUGIN_SPOOL_ENTRY_STATES)[number];
  /** Reserved, and once sealed, written. */
  readonly bytes: number;
  /**
   * Set together with `sealedAt`, and kept after the release.
   */
  readonly digest: string | null;
  /**
   * May be null in a sealed entry too, when the seal named no type.
   */
  readonly mediaType: string | null;
  readonly reservedAt: number;
  /**
   * A number while the entry is reserved; sealing and releasing both set it to null.
   */
  readonly expiresAt: number | null;
  /**
   * Null in a released entry means that the reservation was given up without being sealed.
   */
  readonly sealedAt: number | null;
  readonly releasedAt: number | null;
}

/**
 * What is held already, without the entry that is asked for. When `volume` is absent or null, the
 * disk is not checked.
 */
export type PluginSpoolUsage = Held<
  'installationEntries' | 'applicationEntries' | 'installationBytes' | 'applicationBytes'
> & { readonly volume?: { readonly freeBytes: number; readonly capacityBytes: number } | null };

/**
 * Refusals are returned and not thrown, so a caller has to look at `ok` before it reads an entry.
 */
export interface PluginSpoolRefusal {
  readonly ok: false;
  readonly code: (typeof PLUGIN_SPOOL_CODES)[keyof typeof PLUGIN_SPOOL_CODES];
  readonly message: string;
}

/** `released` is the room that the step gives back. */
export type PluginSpoolStep =
  | { readonly ok: true; readonly entry: PluginSpoolEntry; readonly released: number }
  | PluginSpoolRefusal;

const ID_PREFIX = 'spool_';
/**
 * Must name the same fields as `PluginSpoolEntry`. The entry check refuses a field that is not
 * listed here and a listed one that is absent, so a field added in one place alone would make
 * fresh reservations fail when they are sealed.
 */
const FIELDS = [
  'id',
  'installationId',
  'windowId',
  'state',
  'bytes',
  'digest',
  'mediaType',
  'reservedAt',
  'expiresAt',
  'sealedAt',
  'releasedAt',
];
/**
 * Control characters are refused, line breaks among them, and so is an empty name.
 */
const isName = textLike(/^\P{Cc}+$/u, 256);

/** Records are immutable, so one that was sealed or released still reads "reserved". */
const spent = new WeakSet<object>();

function refusal(key: keyof typeof PLUGIN_SPOOL_CODES, message: string): PluginSpoolRefusal {
  return Object.freeze({ ok: false, code: PLUGIN_SPOOL_CODES[key], message });
}

export function mintPluginSpoolEntryId(): string {
  return ID_PREFIX + mintPluginRefHandle();
}

/**
 * The prefix is cut off before the rest is checked, so a bare handle is not an entry id.
 */
export function isPluginSpoolEntryId(value: unknown): value is string {
  return typeof value === 'string' && value.startsWith(ID_PREFIX) && isPluginRefHandle(value.slice(ID_PREFIX.length));
}

/** The bytes that a volume of this capacity keeps free. */
export function pluginSpoolVolumeReserve(capacityBytes: unknown): number {
  const { volumeReserveFloorBytes, volumeReserveFraction, volumeReserveCeilingBytes } = PLUGIN_SPOOL_LIMITS;
  // A capacity that is not a number counts as 0, which leaves the floor as the reserve.
  const share = isNumber(capacityBytes) ? Math.floor(capacityBytes * volumeReserveFraction) : 0;
  // Two percent of 1 GiB is about 20 MiB and is raised to 64 MiB; of 10 GiB it is about 205 MiB
  // and stays; of 100 GiB it is 2 GiB and is cut to 1 GiB.
  return Math.max(volumeReserveFloorBytes, Math.min(share, volumeReserveCeilingBytes));
}

/**
 * Returns what is wrong, or null. A `windowId` that is left out passes here, so callers that need
 * one check it again.
 */
export function pluginSpoolOwnerIssue(owner: unknown): string | null {
  if (!isRecord(owner)) return 'a spool owner is an object';
  if (!isName(owner['installationId'])) return 'installationId is not an installation id';
  return owner['windowId'] === undefined || isName(owner['windowId']) ? null : 'windowId is not a name';
}

/**
 * Returns the first contradiction, or null. It goes from the set of fields to their values and
 * then to how they fit the state, so the later lines can rely on types that the earlier ones have
 * settled. Sealing and releasing both start with it.
 */
export function pluginSpoolEntryIssue(entry: unknown): string | null {
  if (!isRecord(entry)) return 'a spool entry is an object';
  const unknown = Object.keys(entry).find((name) => !FIELDS.includes(name));
  if (unknown !== undefined) return `a spool entry has no field ${unknown}`;
  // A field without a value has to be stated as null; one that is absent or merely inherited is
  // not accepted.
  const missing = FIELDS.find((name) => !Object.hasOwn(entry, name));
  if (missing !== undefined) return `a spool entry states ${missing}`;
  if (!isPluginSpoolEntryId(entry['id'])) return 'id is not a spool entry id';
  // An entry carries its owner's two names itself, so it can be passed as the owner.
  const ownerIssue = pluginSpoolOwnerIssue(entry);
  if (ownerIssue !== null) return ownerIssue;

  const { windowId, state, bytes, digest, mediaType, reservedAt, expiresAt, sealedAt, releasedAt } = entry;
  const { entryBytes } = PLUGIN_SPOOL_LIMITS;
  // The owner check has let an undefined window pass, but an entry must name one.
  if (!isName(windowId)) return 'windowId is not a name';
  if (!oneOf(...PLUGIN_SPOOL_ENTRY_STATES)(state)) return 'state is not one this entry may be in';
  if (!isWholeNumber(bytes)) return 'bytes is not a byte count';
  if (bytes > entryBytes) return `one entry holds at most ${entryBytes} bytes`;
  if (!isNumber(reservedAt)) return 'reservedAt is not a moment';
  if (sealedAt !== null && !isNumber(sealedAt)) return 'sealedAt is not a moment';
  if (state === 'sealed' && sealedAt === null) return 'a sealed entry was sealed at a moment';
  // This line and the next tie the digest to `sealedAt` in whatever state: both are set or both
  // are null. A released entry therefore still shows whether it was ever sealed.
  if (sealedAt !== null && !isPluginContractDigest(digest)) return 'digest is not a sha256 digest of the copy';
  if (sealedAt === null && digest !== null) return 'an unsealed entry has no digest';
  if (mediaType !== null && !isMediaType(mediaType)) return 'mediaType is not a type';
  if (state === 'reserved' && !isNumber(expiresAt)) return 'a reservation expires at a moment';
  if (state === 'reserved' && sealedAt !== null) return 'a reservation has not been sealed';
  // A released entry may have been sealed or not, so just the moment of its release is left to
  // check.
  if (state === 'released') return isNumber(releasedAt) ? null : 'a release happened at a moment';
  return releasedAt === null ? null : 'a live entry has not been released';
}

/**
 * Goes from counts to bytes to the disk and returns the first refusal, so an installation that is
 * out of entries hears of that even when the application's bytes are used up too.
 */
function roomRefusal(bytes: number, usage: PluginSpoolUsage | undefined): PluginSpoolRefusal | null {
  const { entriesPerInstallation, entriesPerApplication, installationBytes, applicationBytes } = PLUGIN_SPOOL_LIMITS;
  // Each pair is what the new entry takes and the most that may be held: with 255 entries held one
  // more fits, with 256 none does.
  if (!hasRoom<'installationEntries'>(usage, { installationEntries: [1, entriesPerInstallation] })) {
    return refusal('countQuota', `this installation holds ${entriesPerInstallation} spool entries`);
  }
  if (!hasRoom<'applicationEntries'>(usage, { applicationEntries: [1, entriesPerApplication] })) {
    return refusal('countQuota', `this application holds ${entriesPerApplication} spool entries`);
  }
  if (!hasRoom<'installationBytes'>(usage, { installationBytes: [bytes, installationBytes] })) {
    return refusal('installationQuota', `this installation has spooled its ${installationBytes} bytes`);
  }
  if (!hasRoom<'applicationBytes'>(usage, { applicationBytes: [bytes, applicationBytes] })) {
    return refusal('applicationQuota', `this application has spooled its ${applicationBytes} bytes`);
  }
  const { volume = null } = membersOf(usage);
  if (volume === null) return null;
  const { freeBytes, capacityBytes } = membersOf(volume);
  // A volume that is given has to be measured completely. Without this check NaN free bytes would
  // get through, since the comparison below is false for NaN.
  if (!isNumber(freeBytes) || !isNumber(capacityBytes)) {
    return refusal('volumeReserve', 'a measured volume states its free and capacity bytes');
  }
  const reserve = pluginSpoolVolumeReserve(capacityBytes);
  // Leaving exactly the reserve is allowed: with 64 MiB and one byte free on a small volume, an
  // entry of one byte fits and one of two does not.
  return freeBytes - bytes < reserve ? refusal('volumeReserve', `this volume keeps ${reserve} bytes free`) : null;
}

/**
 * Records nothing about the usage: two calls with the same `usage` can both succeed. The caller
 * has to add the entry and its bytes to what it counts before it asks again.
 */
export function reservePluginSpoolEntry(request: {
  readonly owner: { readonly installationId: string; readonly windowId: string };
  readonly bytes: number;
  readonly usage?: PluginSpoolUsage;
  readonly now?: number;
}): { readonly ok: true; readonly reservation: PluginSpoolEntry; readonly bytes: number } | PluginSpoolRefusal {
  const { owner, bytes, now } = membersOf(request);
  const { entryBytes, reservationMs } = PLUGIN_SPOOL_LIMITS;
  const ownerIssue = pluginSpoolOwnerIssue(owner);
  if (ownerIssue !== null) return refusal('ownerMalformed', ownerIssue);
  const { installationId, windowId } = request.owner;
  // The owner check accepts an owner without a window; a reservation needs one, because the entry
  // check would refuse the record later.
  if (!isName(windowId)) return refusal('ownerMalformed', 'a reservation names the window holding it');
  if (!isWholeNumber(bytes)) return refusal('bytesMalformed', 'a reservation is made for a number of bytes');
  if (bytes > entryBytes) return refusal('entryTooLarge', `one entry holds at most ${entryBytes}`);
  const noRoom = roomRefusal(bytes, request.usage);
  if (noRoom) return noRoom;

  // Without a moment the reservation starts at 0 and expires at 600000. A seal that then states
  // the real time would come too late, so `now` belongs in both calls or in neither.
  const reservedAt = isNumber(now) ? now : 0;
  const reservation: PluginSpoolEntry = Object.freeze({
    id: mintPluginSpoolEntryId(),
    installationId,
    windowId,
    state: 'reserved',
    bytes,
    digest: null,
    mediaType: null,
    reservedAt,
    expiresAt: reservedAt + reservationMs,
    sealedAt: null,
    releasedAt: null,
  });
  return Object.freeze({ ok: true, reservation, bytes });
}

/**
 * Turns a reservation into a sealed entry once the copy's size and digest are known. Each refusal
 * returns before the reservation is marked as spent, so the caller can correct the result and try
 * again with the same one.
 */
export function sealPluginSpoolEntry(
  reservation: PluginSpoolEntry,
  result: {
    readonly digest: string;
    readonly bytes: number;
    readonly mediaType?: string | null;
    readonly now?: number;
  },
): PluginSpoolStep {
  const issue = pluginSpoolEntryIssue(reservation);
  if (issue !== null) return refusal('entryMalformed', issue);
  // The state catches a record that sealing or releasing returned; the set catches the reservation
  // that went into such a step.
  if (reservation.state !== 'reserved' || spent.has(reservation)) {
    return refusal('reservationSpent', 'this reservation has already been sealed or released');
  }
  const { digest, bytes, mediaType = null, now } = membersOf(result);
  // Without a moment the seal takes the time of the reservation, which is within its term.
  const sealedAt = isNumber(now) ? now : reservation.reservedAt;
  // Sealing at `expiresAt` itself is still in time. The entry check has made sure that a
  // reservation has this number, so the fallback just satisfies the type.
  if (sealedAt > (reservation.expiresAt ?? 0)) return refusal('reservationExpired', 'this reservation was collected');
  if (!isWholeNumber(bytes)) return refusal('bytesMalformed', 'a seal states how many bytes were written');
  // Fewer bytes than reserved are fine, and the rest is given back. More would take room that was
  // not checked against the quotas.
  if (bytes > reservation.bytes) return refusal('sealMismatch', `${reservation.bytes} bytes were reserved`);
  if (!isPluginContractDigest(digest)) return refusal('digestMalformed', 'a seal states the sha256 digest of the copy');
  if (mediaType !== null && !isMediaType(mediaType)) {
    return refusal('mediaTypeMalformed', 'a media type is one host-decided type and subtype');
  }
  // Comes after the last refusal and before the new record is made, so exactly a successful seal
  // uses the reservation up.
  spent.add(reservation);
  // `bytes` changes from the reserved to the written count, which a later release gives back. With
  // 10 reserved and 7 written, the seal returns 3 and the release 7, which makes 10 again.
  const entry = Object.freeze({ ...reservation, state: 'sealed', bytes, digest, mediaType, expiresAt: null, sealedAt });
  return Object.freeze({ ok: true, entry, released: reservation.bytes - bytes });
}

/**
 * Ends a sealed entry or gives up a reservation. Expiry is not checked, so a reservation that ran
 * out can still be released and its room counted back.
 */
export function releasePluginSpoolEntry(entry: PluginSpoolEntry, options?: { readonly now?: number }): PluginSpoolStep {
  const issue = pluginSpoolEntryIssue(entry);
  if (issue !== null) return refusal('entryMalformed', issue);
  // Keeps a reservation that was given up from being sealed afterwards, as its own record goes on
  // reading "reserved".
  spent.add(entry);
  // Handing in the released record again returns that same record and no bytes, so its room is not
  // given back twice.
  if (entry.state === 'released') return Object.freeze({ ok: true, entry, released: 0 });
  const { now } = membersOf(options);
  // Without a moment the release takes the latest one that the entry knows: when it was sealed, or
  // else reserved.
  const releasedAt = isNumber(now) ? now : (entry.sealedAt ?? entry.reservedAt);
  const released = Object.freeze({ ...entry, state: 'released', expiresAt: null, releasedAt });
  // For a reservation this is all the reserved room; for a sealed entry it is the written bytes,
  // as sealing has given back the rest.
  return Object.freeze({ ok: true, entry: released, released: entry.bytes });
}
