/** The frames that travel to the publisher's process and back. Whatever is not as agreed counts as no answer. */
import path from 'node:path';
import { hasExactKeys, isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  CONFIG_FILE_PUBLISHER_PROTOCOL,
  type ConfigFilePublisherFrame,
  type ConfigFilePublisherOperation,
  frameBody,
  frameOf,
  MAX_FRAME_BYTES,
} from '../../../../../native/config-file-publisher/wire.ts';
import { ABSENT, isPluginConfigImageIdentity, type PluginConfigImageIdentity } from '../images.ts';

/**
 * Four bytes beyond the body limit, the same bound that the encoder sets for a whole request
 * frame.
 */
export const CONFIG_FILE_PUBLISHER_MAX_RESPONSE_BYTES = MAX_FRAME_BYTES + 4;

/** How the host names an operation, the process's own name for it, and whether target and slot change places. */
const OPERATIONS = {
  exchange: ['exchange', false],
  'restore-exchange': ['exchange', false],
  create: ['create-no-replace', false],
  'restore-displace': ['create-no-replace', false],
  displace: ['create-no-replace', true],
  'restore-create': ['create-no-replace', true],
} as const satisfies Record<string, readonly [ConfigFilePublisherOperation, boolean]>;
export type ConfigFileOperation = keyof typeof OPERATIONS;

export interface ConfigFilePublisherRequest {
  readonly operation: ConfigFileOperation;
  readonly target: string;
  readonly slot?: string;
}

export interface ConfigFilePublisherResponse {
  readonly status: 'ok' | 'unsupported' | 'stale' | 'invalid' | 'io';
  /** The process can't tell whether anything changed. */
  readonly uncertain: boolean;
  /** Of the names in the order in which they were sent; absent unless it went well. */
  readonly target: PluginConfigImageIdentity;
  readonly slot: PluginConfigImageIdentity;
}

/**
 * Sorts the process's codes into the few cases that callers tell apart. A code without a row here
 * is decoded as 'io'.
 */
const CODES = new Map<string, ConfigFilePublisherResponse['status']>([
  ['platform_unavailable', 'unsupported'],
  ['primitive_unavailable', 'unsupported'],
  ['different_filesystem', 'unsupported'],
  ['target_absent', 'stale'],
  ['target_exists', 'stale'],
  ['image_absent', 'stale'],
  ['entry_unsupported', 'stale'],
  ['stale', 'stale'],
  ['invalid_request', 'invalid'],
]);

/**
 * The frame carries one directory and two base names, so both paths must be absolute and lie in
 * the same directory. The slot is optional in the type, yet a request without one throws.
 */
export function encodeConfigFilePublisherRequest({ operation, target, slot }: ConfigFilePublisherRequest): Buffer {
  if (slot === undefined || !path.isAbsolute(target) || !path.isAbsolute(slot)) {
    throw new TypeError('config-file publisher mutation request is incomplete');
  }
  const directory = path.dirname(target);
  if (path.dirname(slot) !== directory) throw new TypeError('config-file publisher entries are not colocated');
  const [wireOperation, isReversed] = OPERATIONS[operation];
  // The process knows no displacing of its own: it's a create-no-replace with the names swapped.
  // Displacing /a/c.json into slot /a/s sends targetName "s" and imageName "c.json", so the file
  // moves to where no file is.
  const [targetName, imageName] = (isReversed ? [slot, target] : [target, slot]).map((file) => path.basename(file));
  const frame = frameOf({
    protocol: CONFIG_FILE_PUBLISHER_PROTOCOL,
    operation: wireOperation,
    directory,
    targetName: targetName!,
    imageName: imageName!,
  } satisfies ConfigFilePublisherFrame);
  if (frame.length > MAX_FRAME_BYTES + 4) throw new TypeError('config-file publisher request is too large');
  return frame;
}

/**
 * The identities come back in wire order and aren't swapped back here. After 'displace', `target`
 * therefore describes the slot's path and `slot` the path of the configuration file.
 */
export function decodeConfigFilePublisherResponse(frame: Buffer): ConfigFilePublisherResponse | null {
  const body = frameBody(frame);
  if (!isRecord(body) || body['protocol'] !== CONFIG_FILE_PUBLISHER_PROTOCOL) return null;
  const { outcome, code, receipt } = body;
  // Each outcome string other than 'published' is a failure, and only 'outcome-unknown' makes it
  // uncertain. That outcome with an unlisted code gives status 'io' and uncertain true.
  if (outcome !== 'published') {
    if (typeof outcome !== 'string' || typeof code !== 'string') return null;
    if (!hasExactKeys(body, ['protocol', 'operation', 'outcome', 'code'])) return null;
    const status = CODES.get(code) ?? 'io';
    // ABSENT only fills the two fields here and says nothing about the disk.
    return { status, uncertain: outcome === 'outcome-unknown', target: ABSENT, slot: ABSENT };
  }
  if (!hasExactKeys(body, ['protocol', 'operation', 'outcome', 'receipt']) || !isRecord(receipt)) return null;
  if (!hasExactKeys(receipt, ['actualTarget', 'actualDisplaced'])) return null;
  const { actualTarget, actualDisplaced } = receipt;
  if (!isPluginConfigImageIdentity(actualTarget) || !isPluginConfigImageIdentity(actualDisplaced)) return null;
  // Either wire operation leaves a file under targetName, so a success with nothing there
  // contradicts itself. The displaced side may be absent, as it is after create-no-replace.
  if (actualTarget.state === 'absent') return null;
  return { status: 'ok', uncertain: false, target: actualTarget, slot: actualDisplaced };
}
