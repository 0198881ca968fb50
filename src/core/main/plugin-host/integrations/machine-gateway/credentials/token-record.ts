/** The tokens by which outside agents are let in: a pair for the machine, and one for each recent project. */
import { randomBytes } from 'node:crypto';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  oneOf,
  recordOf,
  shape,
  textLike,
  wholeNumber,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { AGENT_GATEWAY_MAX_PROJECT_SETS } from '../limits.ts';
import { isAgentGatewayProjectKey } from '../project-key.ts';

export interface GatewayTokenPair {
  /** Lets an agent call every tool. */
  readonly full: string;
  readonly read: string;
}

export interface GatewayTokenRecord {
  readonly schemaVersion: 2;
  /** Raised by every rotation. */
  readonly generation: number;
  readonly machine: GatewayTokenPair;
  /** Whoever was used last stands last. */
  readonly projects: ReadonlyMap<string, GatewayTokenPair>;
}

/** One project's tokens, as they are told to the gateway. */
export interface ProjectCredentialSet extends GatewayTokenPair {
  readonly projectKey: string;
}

/** 192 random bits, in a form that every header and file takes. */
export const createGatewayToken = (): string => randomBytes(24).toString('hex');
export const isGatewayToken = textLike(/^[0-9a-f]{48}$/, 48);

const isPair = shape({ full: isGatewayToken, read: isGatewayToken });
const isStored = shape({
  schemaVersion: oneOf(2),
  generation: wholeNumber(1),
  machine: isPair,
  projects: recordOf(isAgentGatewayProjectKey, isPair, AGENT_GATEWAY_MAX_PROJECT_SETS),
});

const tokensOf = ({ machine, projects }: Pick<GatewayTokenRecord, 'machine' | 'projects'>): string[] =>
  [machine, ...projects.values()].flatMap(({ full, read }) => [full, read]);

function freshPair(taken: Iterable<string> = []): GatewayTokenPair {
  const known = new Set(taken);
  const fresh = (): string => {
    const token = createGatewayToken();
    if (known.has(token)) return fresh();
    known.add(token);
    return token;
  };
  return Object.freeze({ full: fresh(), read: fresh() });
}

/** Null for whatever isn't a whole and sound record. */
export function readGatewayTokenRecord(stored: unknown): GatewayTokenRecord | null {
  if (!isRecord(stored) || !isStored(stored)) return null;
  const { schemaVersion, generation, machine } = stored;
  const record = { schemaVersion, generation, machine, projects: new Map(Object.entries(stored.projects)) };
  const tokens = tokensOf(record);
  return new Set(tokens).size === tokens.length ? Object.freeze(record) : null;
}

export function gatewayTokenRecordText({ generation, machine, projects, schemaVersion }: GatewayTokenRecord): string {
  return JSON.stringify({ generation, machine, projects: Object.fromEntries(projects), schemaVersion });
}

export function createGatewayTokenRecord(): GatewayTokenRecord {
  return Object.freeze({ schemaVersion: 2, generation: 1, machine: freshPair(), projects: new Map() });
}

/** Makes the project the last used one. The one unused for longest loses its pair when there are too many. */
export function updateGatewayProject(
  record: GatewayTokenRecord,
  projectKey: string,
  pair?: GatewayTokenPair,
): GatewayTokenRecord {
  const projects = new Map(record.projects);
  const known = projects.get(projectKey);
  projects.delete(projectKey);
  projects.set(projectKey, pair ?? known ?? freshPair(tokensOf(record)));
  for (const oldest of projects.keys()) {
    if (projects.size <= AGENT_GATEWAY_MAX_PROJECT_SETS) break;
    projects.delete(oldest);
  }
  return Object.freeze({ ...record, projects });
}

/** No token of the old record is good any more. */
export function rotateGatewayTokens(record: GatewayTokenRecord): GatewayTokenRecord {
  const empty: GatewayTokenRecord = {
    ...record,
    generation: record.generation + 1,
    machine: freshPair(),
    projects: new Map(),
  };
  return [...record.projects.keys()].reduce((next, projectKey) => updateGatewayProject(next, projectKey), empty);
}
