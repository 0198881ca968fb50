import { hasOnlyDataMembers, isRecord } from '#contracts/shared/records/members.ts';

const MAX_DEPTH = 8;
const MAX_TEXT_LENGTH = 8192;
const MAX_ITEMS = 256;
const MAX_MEMBERS = 128;
const MAX_KEY_LENGTH = 256;

/** Whether a value is what a run file may hold: plain records, lists and scalars, none of them large or computed. */
export function plainData(value: unknown, depth = 0): boolean {
  if (depth > MAX_DEPTH) return false;
  if (value === null || typeof value === 'boolean') return true;
  if (typeof value === 'number') return Number.isFinite(value);
  if (typeof value === 'string') return value.length <= MAX_TEXT_LENGTH && !value.includes('\0');
  if (Array.isArray(value)) {
    return value.length <= MAX_ITEMS && Array.from(value).every((item) => plainData(item, depth + 1));
  }
  if (!isRecord(value) || !hasOnlyDataMembers(value)) return false;
  const members = Object.entries(value);
  return (
    members.length <= MAX_MEMBERS &&
    members.every(([key, member]) => key.length <= MAX_KEY_LENGTH && plainData(member, depth + 1))
  );
}
