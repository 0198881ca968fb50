import { randomBytes } from 'node:crypto';
import path from 'node:path';
import { STAGING_MARK } from './limits.ts';

const BINDING_ID = /^[0-9a-f]{48}$/;

export function mintTransferId(): string {
  return randomBytes(24).toString('hex');
}

export function isTransferId(value: unknown): value is string {
  return typeof value === 'string' && BINDING_ID.test(value);
}

/** On the destination's file system, so that one rename puts it there. */
export function stagingPathFor(destination: string, bindingId: string): string {
  return path.join(path.dirname(destination), `.${bindingId}${STAGING_MARK}`);
}

/** Recovery removes nothing else, whatever the journal says. */
export function isStagingPath(value: unknown): value is string {
  if (typeof value !== 'string' || !path.isAbsolute(value)) return false;
  const base = path.basename(value);
  if (!base.startsWith('.') || !base.endsWith(STAGING_MARK)) return false;
  return isTransferId(base.slice(0, -STAGING_MARK.length).split('.').at(-1));
}
