/** Keeps the gateway's tokens among the machine's secrets. All instances of a profile share them. */
import { codedError } from '../../../services/contract.ts';
import type { SecretsStore } from '../../../../settings/secrets/secrets-store.ts';
import type { GatewayCredentials } from '../../../config/catalog/gateway-source.ts';
import type { MachineGatewayDescriptor } from '../descriptor.ts';
import {
  createGatewayTokenRecord,
  gatewayTokenRecordText,
  readGatewayTokenRecord,
  rotateGatewayTokens,
  updateGatewayProject,
  type GatewayTokenRecord,
  type ProjectCredentialSet,
} from './token-record.ts';

const RECORD_KEY = 'vorn.agent-gateway:tokens';
/** The keys of the secrets store that no plugin's question ever answers, whatever the plugin is called. */
export const AGENT_GATEWAY_HOST_OWNED_SECRET_KEYS: readonly string[] = Object.freeze([RECORD_KEY]);

/** The tokens of one place: of the project, or of the machine without one. */
export interface GatewayTokenChoice {
  readonly access: 'full' | 'read';
  readonly projectKey: string | null;
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** A record that can't be read is never replaced: every question about it fails, or is answered with nothing. */
export class AgentGatewayCredentialOwner implements GatewayCredentials {
  readonly #secrets: Pick<SecretsStore, 'get' | 'updateMachine'>;
  readonly #launchSlots: MachineGatewayDescriptor['launchSlots'];

  constructor(
    secrets: Pick<SecretsStore, 'get' | 'updateMachine'>,
    launchSlots: MachineGatewayDescriptor['launchSlots'],
  ) {
    this.#secrets = secrets;
    this.#launchSlots = launchSlots;
  }

  /** Makes the record at its first use. */
  current(): Promise<GatewayTokenRecord> {
    return this.#change((record) => record);
  }

  /** Read anew at every call: another instance may have changed it. */
  peek(): { readonly sourceGeneration: number } | null {
    const record = this.#read();
    return record && { sourceGeneration: record.generation };
  }

  peekProject(projectKey: string): { readonly readToken: string } | null {
    const pair = this.#read()?.projects.get(projectKey);
    return pair ? { readToken: pair.read } : null;
  }

  async ensureProject(projectKey: string): Promise<ProjectCredentialSet> {
    const { projects } = await this.#change((record) => updateGatewayProject(record, projectKey));
    return { projectKey, ...projects.get(projectKey)! };
  }

  /** The credential port of the gateway's service. */
  list(): readonly ProjectCredentialSet[] {
    return Array.from(this.#read()?.projects ?? [], ([projectKey, pair]) => ({ projectKey, ...pair }));
  }

  ensure(projectKey: string): Promise<ProjectCredentialSet> {
    return this.ensureProject(projectKey);
  }

  /** What a launch gets in a slot. Null for any other key, and for a project without tokens. */
  peekLaunchSecret(key: string, projectKey: string | null): string | null {
    const access = (['full', 'read'] as const).find((name) => this.#launchSlots[name] === key);
    return access ? this.peekToken({ access, projectKey }) : null;
  }

  peekToken({ access, projectKey }: GatewayTokenChoice): string | null {
    const record = this.#read();
    const pair = projectKey === null ? record?.machine : record?.projects.get(projectKey);
    return pair?.[access] ?? null;
  }

  /** From now on every token is another one. Answers the new generation. */
  async rotate(): Promise<number> {
    return (await this.#change(rotateGatewayTokens)).generation;
  }

  #read(): GatewayTokenRecord | null {
    const text = this.#secrets.get(RECORD_KEY, 'machine');
    return text === null ? null : readGatewayTokenRecord(parsed(text));
  }

  #change(decide: (record: GatewayTokenRecord) => GatewayTokenRecord): Promise<GatewayTokenRecord> {
    return this.#secrets.updateMachine(RECORD_KEY, (text) => {
      const stored = text === null ? createGatewayTokenRecord() : readGatewayTokenRecord(parsed(text));
      if (!stored) throw codedError('agent_gateway_credentials_corrupt');
      const result = decide(stored);
      const next = gatewayTokenRecordText(result);
      return next === text ? { result } : { next, result };
    });
  }
}
