/** How a sidecar was told to open a connection, as far as it may be kept. */
import { parseJsonObject } from '#contracts/plugin-api/sidecars/json-object.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { isRemoteStagingConnection, type RemoteStagingConnection } from './contract.ts';
import { MAX_OPEN_BODY_BYTES } from './limits.ts';

export interface OpenCoordinate {
  readonly operation: string;
  readonly connId: string;
  readonly config: Readonly<Record<string, unknown>> | undefined;
}

/** Undefined for a request that opens nothing. */
export function openCoordinate(body: unknown): OpenCoordinate | undefined {
  // Every call of every sidecar is asked.
  if (typeof body !== 'string' || !body.includes('"connId"') || utf8Length(body) > MAX_OPEN_BODY_BYTES)
    return undefined;
  const { operation, payload } = parseJsonObject(body) ?? {};
  if (typeof operation !== 'string' || !isRecord(payload)) return undefined;
  const { connId, config } = payload;
  if (typeof connId !== 'string' || connId === '') return undefined;
  return { operation, connId, config: isRecord(config) ? config : undefined };
}

/** Without the members that hold credentials: of these only the names of the package's secrets. */
export function connectionSnapshot(
  { config, connId }: OpenCoordinate,
  recoverySecrets: Readonly<Record<string, string>> | undefined,
  folder: string | null,
): RemoteStagingConnection | undefined {
  if (!config || !recoverySecrets) return undefined;
  const connection = {
    config: Object.fromEntries(Object.entries(config).filter(([name]) => !Object.hasOwn(recoverySecrets, name))),
    secrets: Object.fromEntries(
      Object.entries(recoverySecrets).map(([name, key]) => [name, key.replaceAll('{connId}', () => connId)]),
    ),
    folder,
  };
  return isRemoteStagingConnection(connection) ? connection : undefined;
}
