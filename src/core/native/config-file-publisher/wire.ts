/** What the host and the publisher's process say to each other: a length of four bytes, then that much JSON. */
import { createHash } from 'node:crypto';
import type { BigIntStats } from 'node:fs';

export const CONFIG_FILE_PUBLISHER_PROTOCOL = 'vorn.config-file-publisher.v1';
/** Two names and a directory, or two identities. */
export const MAX_FRAME_BYTES = 64 * 1024;

export type ConfigFilePublisherOperation = 'exchange' | 'create-no-replace';

export interface ConfigFilePublisherFrame {
  readonly protocol: string;
  readonly operation: ConfigFilePublisherOperation;
  readonly directory: string;
  readonly targetName: string;
  readonly imageName: string;
}

export function frameOf(json: object): Buffer {
  const body = Buffer.from(JSON.stringify(json));
  const frame = Buffer.alloc(4 + body.length);
  frame.writeUInt32BE(body.length);
  body.copy(frame, 4);
  return frame;
}

/** Null for anything but one whole frame. */
export function frameBody(frame: Buffer): unknown {
  if (frame.length < 6 || frame.length > 4 + MAX_FRAME_BYTES || frame.readUInt32BE() !== frame.length - 4) return null;
  try {
    return JSON.parse(frame.toString('utf8', 4));
  } catch {
    return null;
  }
}

/** What tells this file from any other, and from itself with another text. */
export function fileIdentityOf(status: BigIntStats, bytes: Uint8Array) {
  return {
    digest: `sha256:${createHash('sha256').update(bytes).digest('hex')}`,
    bytes: bytes.byteLength,
    device: `${status.dev}`,
    inode: `${status.ino}`,
    mtimeNs: `${status.mtimeNs}`,
    mode: Number(status.mode),
    linkCount: Number(status.nlink),
  };
}
