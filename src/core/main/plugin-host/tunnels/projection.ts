/** How much of a saved connection a provider's program gets to see. */
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { TUNNEL_PROVIDER_LIMITS as LIMITS } from './limits.ts';

/** `true` passes a value that is no record or list; "presence" tells only whether a text is there. */
export interface TunnelProjection {
  readonly [field: string]: true | 'presence' | TunnelProjection;
}

const REDACTED = '[redacted]';

export function isTunnelProjection(value: unknown): value is TunnelProjection {
  return isProjectionWithin(value, LIMITS.projectionDepth);
}

function isProjectionWithin(value: unknown, depth: number): boolean {
  if (!isRecord(value) || depth === 0) return false;
  const members = Object.values(value);
  return (
    members.length <= LIMITS.projectionFields &&
    members.every((member) => member === true || member === 'presence' || isProjectionWithin(member, depth - 1))
  );
}

/** Every member stays: one that isn't named turns into a mark, so that the provider sees that it exists. */
export function project(value: unknown, projection: TunnelProjection): unknown {
  if (Array.isArray(value)) return value.map((element) => project(element, projection));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]: [string, unknown]) => [
      name,
      projectMember(member, Object.hasOwn(projection, name) ? projection[name] : undefined),
    ]),
  );
}

function projectMember(value: unknown, entry: TunnelProjection[string] | undefined): unknown {
  if (entry === undefined) return REDACTED;
  if (entry === 'presence') return typeof value === 'string' && value.trim() !== '' ? REDACTED : '';
  if (entry !== true) return project(value, entry);
  if (typeof value !== 'object' || value === null) return value;
  return Array.isArray(value) ? [] : {};
}
