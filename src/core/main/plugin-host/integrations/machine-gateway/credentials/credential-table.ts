/** What the gateway is told of tokens: their digests, by which it knows one without ever holding it. */
import { hash } from 'node:crypto';
import type { ProjectCredentialSet } from './token-record.ts';

/** A row replaces the earlier one of its key. */
export interface GatewayCredentialTable {
  readonly credentials: readonly { readonly key: string; readonly full: string; readonly read: string }[];
}

export function gatewayCredentialTable(sets: readonly ProjectCredentialSet[]): GatewayCredentialTable {
  const credentials = sets.map(({ projectKey, full, read }) => ({
    key: projectKey,
    full: hash('sha256', full),
    read: hash('sha256', read),
  }));
  return { credentials };
}
