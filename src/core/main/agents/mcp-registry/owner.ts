/** The MCP servers as one plugin in one window may see and change them. */
import { hash } from 'node:crypto';
import type { McpRegistryServer } from '#contracts/shared/agent-registries/mcp-servers.ts';
import type { RegistryScope } from '#contracts/shared/agent-registries/names.ts';
import type {
  McpRegistryRow,
  McpRegistrySnapshot,
  RegistryAnswer,
} from '#contracts/shared/channels/agents/registries.ts';
import type { DocumentSnapshot } from '../../filesystem/durable/document-contract.ts';
import { codedError } from '../../plugin-host/services/contract.ts';
import type { RegistryCaller } from '../registries/caller.ts';
import { withEntry, type RegistryStore } from '../registries/documents.ts';
import type { McpCredentials, StoredCredential } from './credentials.ts';

/** One document with its secrets. */
export interface McpRegistryPlace {
  readonly store: RegistryStore<McpRegistryServer>;
  readonly credentials: McpCredentials;
}

export interface McpRegistryOwnerPorts {
  readonly caller: RegistryCaller;
  /** Throws for the project's without a project. */
  readonly place: (scope: RegistryScope) => McpRegistryPlace;
  /** Answers the token that the person's sign-in gave. */
  readonly signIn: (url: string, signal: AbortSignal) => Promise<string>;
}

/** The place from which a secret may be read: a token that was given for one address isn't sent to another. */
const audienceOf = ({ url }: McpRegistryServer): string | null => (url === null ? null : new URL(url).origin);

export class McpRegistryOwner {
  readonly #ports: McpRegistryOwnerPorts;

  constructor(ports: McpRegistryOwnerPorts) {
    this.#ports = ports;
  }

  assertCurrent(): void {
    this.#ports.caller.assertCurrent();
  }

  inspect(): McpRegistrySnapshot {
    const scopes: readonly RegistryScope[] =
      this.#ports.caller.projectKey === null ? ['machine'] : ['machine', 'project'];
    const found = scopes.map((scope) => {
      const { store, credentials } = this.#ports.place(scope);
      const { status, digest, value } = store.read();
      const rows = (value ?? []).map((server): McpRegistryRow => ({
        ...server,
        scope,
        storedCredentials: credentials.namesOf(server),
      }));
      return { document: { scope, status, digest }, rows, revision: credentials.revision() };
    });
    const state = found.map(({ document, revision }) => [document, revision]);
    return {
      generation: hash('sha256', JSON.stringify([this.#ports.caller.projectKey, state]), 'base64url'),
      documents: found.map(({ document }) => document),
      rows: found.flatMap(({ rows }) => rows),
    };
  }

  /** The server, with the values of its credentials. Never for a plugin. */
  materialize({ scope, id }: Pick<McpRegistryRow, 'scope' | 'id'>): {
    readonly server: McpRegistryServer;
    readonly values: Readonly<Record<string, string>>;
  } {
    const { store, credentials } = this.#ports.place(scope);
    const server = this.#serverIn(store.read(), id);
    return { server, values: credentials.valuesOf(server) };
  }

  async save(scope: RegistryScope, expected: string | null, server: McpRegistryServer): Promise<RegistryAnswer> {
    const place = this.#ports.place(scope);
    const servers = place.store.read().value ?? [];
    const before = servers.find(({ id }) => id === server.id);
    const next = withEntry(servers, server);
    const moved = before !== undefined && audienceOf(before) !== audienceOf(server);
    return await this.#replace(place, expected, next, moved ? next.filter((one) => one !== server) : next);
  }

  async remove(scope: RegistryScope, expected: string | null, id: string): Promise<RegistryAnswer> {
    const place = this.#ports.place(scope);
    const next = (place.store.read().value ?? []).filter((server) => server.id !== id);
    return await this.#replace(place, expected, next, next);
  }

  /** Only the servers of `keeping` keep their credentials. */
  async #replace(
    { store, credentials }: McpRegistryPlace,
    expected: string | null,
    next: readonly McpRegistryServer[],
    keeping: readonly McpRegistryServer[],
  ): Promise<RegistryAnswer> {
    let stored: readonly StoredCredential[] = [];
    const answer = await store.replace(expected, next, () => {
      this.assertCurrent();
      // From the moment of the change on, another instance may add servers with credentials of their own.
      stored = credentials.stored();
    });
    if (answer.ok) await credentials.sweep(stored, keeping);
    return answer;
  }

  /** Stores the value, or with null forgets it. The registry must still be the one that the person looked at. */
  async credential(
    scope: RegistryScope,
    expected: string | null,
    id: string,
    name: string,
    value: string | null,
    assertCurrent: () => void,
  ): Promise<RegistryAnswer> {
    const { store, credentials } = this.#ports.place(scope);
    const assertSame = (): void => {
      assertCurrent();
      this.assertCurrent();
      const snapshot = store.read();
      if (snapshot.digest !== expected) throw codedError('document_concurrent_owner');
      this.#assertNamed(this.#serverIn(snapshot, id), name);
    };
    assertSame();
    await credentials.put(id, name, value, assertSame);
    return { ok: true, digest: expected! };
  }

  /** Opens the server's own sign-in page, and keeps the token that it gives. */
  async oauth(
    scope: RegistryScope,
    id: string,
    name: string,
    signal: AbortSignal,
  ): Promise<{ readonly ok: boolean; readonly code?: string }> {
    const { store } = this.#ports.place(scope);
    const server = this.#serverIn(store.read(), id);
    this.#assertNamed(server, name);
    if (server.url === null) return { ok: false, code: 'mcp_oauth_unsupported' };
    let token: string;
    try {
      token = await this.#ports.signIn(server.url, signal);
    } catch (error) {
      const code = error instanceof Error && 'code' in error ? String(error.code) : '';
      return { ok: false, code: code.startsWith('mcp_oauth_') ? code : 'mcp_oauth_failed' };
    }
    // Other entries may have changed while the person signed in.
    const now = store.read();
    if (this.#serverIn(now, id).url !== server.url) throw codedError('mcp_registry_stale');
    await this.credential(scope, now.digest, id, name, token, () => {});
    return { ok: true };
  }

  #serverIn({ value }: DocumentSnapshot<readonly McpRegistryServer[]>, id: string): McpRegistryServer {
    const server = value?.find((one) => one.id === id);
    if (!server) throw codedError('mcp_registry_server_unknown');
    return server;
  }

  #assertNamed({ credentialNames }: McpRegistryServer, name: string): void {
    if (!credentialNames.includes(name)) throw codedError('mcp_registry_credential_unknown');
  }
}
