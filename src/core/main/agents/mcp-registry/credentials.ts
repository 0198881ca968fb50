/** The values behind the credentials' names, among the machine's secrets. */
import { hash } from 'node:crypto';
import type { McpRegistryServer } from '#contracts/shared/agent-registries/mcp-servers.ts';
import type { SecretsStore } from '../../settings/secrets/secrets-store.ts';

const PREFIX = 'vorn.mcp-registry:';

/** No plugin's question about its own secrets ever answers these, whatever the plugin is called. */
export const isMcpRegistrySecret = (key: string): boolean => key.startsWith(PREFIX);

export interface StoredCredential {
  readonly key: string;
  readonly blob: string;
}

/** Of one registry document: the machine's, or a project's. */
export class McpCredentials {
  readonly #secrets: Pick<SecretsStore, 'get' | 'set' | 'delete' | 'storedEntries'>;
  readonly #prefix: string;

  constructor(secrets: Pick<SecretsStore, 'get' | 'set' | 'delete' | 'storedEntries'>, projectKey: string | null) {
    this.#secrets = secrets;
    this.#prefix = `${PREFIX}${projectKey === null ? 'machine' : hash('sha256', projectKey)}:`;
  }

  /** Another text after every change of any value, and nothing of the values in it. */
  revision(): string {
    return hash('sha256', JSON.stringify(this.stored()));
  }

  namesOf({ id, credentialNames }: McpRegistryServer): string[] {
    const known = new Set(this.stored().map(({ key }) => key));
    return credentialNames.filter((name) => known.has(this.#keyOf(id, name)));
  }

  /** Those that are there and can be opened. */
  valuesOf({ id, credentialNames }: McpRegistryServer): Record<string, string> {
    return Object.fromEntries(
      credentialNames.flatMap((name) => {
        const value = this.#secrets.get(this.#keyOf(id, name), 'machine');
        return value ? [[name, value]] : [];
      }),
    );
  }

  async put(id: string, name: string, value: string | null, assertCurrent: () => void): Promise<void> {
    const key = this.#keyOf(id, name);
    await (value === null
      ? this.#secrets.delete(key, 'machine', assertCurrent)
      : this.#secrets.set(key, value, 'machine', assertCurrent));
  }

  /** Of the values that were stored before, drops those that none of the servers names and nobody has changed since. */
  async sweep(before: readonly StoredCredential[], servers: readonly McpRegistryServer[]): Promise<void> {
    const wanted = new Set(
      servers.flatMap(({ id, credentialNames }) => credentialNames.map((name) => this.#keyOf(id, name))),
    );
    for (const { key, blob } of before) {
      if (wanted.has(key)) continue;
      const isSame = this.stored().some((one) => one.key === key && one.blob === blob);
      if (isSame) await this.#secrets.delete(key, 'machine');
    }
  }

  /** As they lie there, unopened. */
  stored(): readonly StoredCredential[] {
    return this.#secrets.storedEntries({ scope: 'machine' }, this.#prefix);
  }

  #keyOf(id: string, name: string): string {
    return `${this.#prefix}${id}:${name}`;
  }
}
