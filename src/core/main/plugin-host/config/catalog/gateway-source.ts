/** Makes the machine gateway a host source: agent tools learn of it from their own files, and no plugin sees a token. */
import { hash } from 'node:crypto';
import { isConfigGatewayInput } from '#contracts/plugin-api/configuration/materialization.ts';
import { hasExactKeys, isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { ConfigGatewayInput, ConfigHostSourceProvider, ConfigSourceRequest } from './contract.ts';
import { PluginConfigHostSourceRegistry } from './host-sources.ts';

/** Where contracts name the gateway. */
export type GatewaySourceCoordinate = Pick<ConfigHostSourceProvider, 'slotId' | 'sourceId' | 'compatibility'>;

/** Who owns the gateway's tokens. */
export interface GatewayCredentials {
  /** Creates or migrates the record. Rejects for a corrupt one, which it leaves alone. */
  current(): Promise<unknown>;
  /** Never creates one. */
  peek(): { readonly sourceGeneration: string | number } | null | undefined;
  /**
   * A rejection is tolerated by `#initialize`: that project then simply has no snapshot.
   */
  ensureProject(projectKey: string): Promise<unknown>;
  peekProject(projectKey: string): { readonly readToken: string } | null | undefined;
}

/** A product without a gateway, or one whose tokens nobody keeps. */
export const NO_GATEWAY_CREDENTIALS: GatewayCredentials = Object.freeze<GatewayCredentials>({
  current: () => Promise.reject(new Error('agent_gateway_credentials_unavailable')),
  peek: () => null,
  ensureProject: () => Promise.reject(new Error('agent_gateway_credentials_unavailable')),
  peekProject: () => null,
});

export interface GatewaySnapshot extends ConfigGatewayInput {
  readonly generation: string;
}

type PortRequest = Pick<ConfigSourceRequest, 'generation' | 'operationId'>;

export interface AgentGatewayConfigSourcePort {
  currentGeneration(): string | null;
  materialize(request: PortRequest): unknown;
}

/**
 * `current` is asked anew at each call and nothing is kept, so a change of project or credentials
 * shows at once.
 */
export function createAgentGatewayConfigSourcePort(
  current: () => GatewaySnapshot | null,
): AgentGatewayConfigSourcePort {
  return Object.freeze<AgentGatewayConfigSourcePort>({
    currentGeneration: () => current()?.generation ?? null,
    materialize({ generation, operationId }) {
      const snapshot = current();
      // A request made under an earlier generation gets nothing, so a token of the new project
      // can't end up in an edit planned for the old one. Without a snapshot the left side is
      // undefined, which fails as well.
      if (snapshot?.generation !== generation) return null;
      const { endpoint, readToken } = snapshot;
      return Object.freeze({ operation: operationId, gateway: Object.freeze({ endpoint, readToken }) });
    },
  });
}

/** The port's answer as a record of its own; null unless it has exactly the form that was asked for. */
export function safeMaterialization(
  value: unknown,
  operationId: string,
): { readonly operation: string; readonly gateway: ConfigGatewayInput; readonly secret: true } | null {
  // Reading a property of an unknown value can throw, for instance in a getter; that counts as a
  // wrong form too.
  try {
    if (!isRecord(value) || !hasExactKeys(value, ['operation', 'gateway'])) return null;
    const { operation, gateway } = value;
    if (operation !== operationId || !isConfigGatewayInput(gateway)) return null;
    const { endpoint, readToken } = gateway;
    // Builds new frozen objects, so a later change to the port's answer has no effect on what was
    // checked.
    return Object.freeze({ operation, gateway: Object.freeze({ endpoint, readToken }), secret: true });
  } catch {
    return null;
  }
}

/**
 * A port that throws, say because the tokens are locked, counts as a source that isn't there.
 */
function liveGeneration(port: AgentGatewayConfigSourcePort): string | null {
  try {
    return port.currentGeneration();
  } catch {
    return null;
  }
}

export function createGatewayConfigSourceProvider(
  { slotId, sourceId, compatibility }: GatewaySourceCoordinate,
  port: AgentGatewayConfigSourcePort,
): ConfigHostSourceProvider {
  return Object.freeze<ConfigHostSourceProvider>({
    slotId,
    sourceId,
    compatibility,
    inspection: 'availability',
    currentGeneration: () => liveGeneration(port),
    async materialize({ generation, catalogCoordinate, operationId }) {
      const request = { generation, catalogCoordinate, operationId };
      // `await` takes a plain answer as well as a promise. A port that throws or rejects isn't
      // caught here: the returned promise rejects.
      const checked = safeMaterialization(await port.materialize(request), operationId);
      // Only the gateway goes on; `operation` and `secret` have done their part in the check.
      return checked && { gateway: checked.gateway };
    },
  });
}

export type GatewayReadiness = 'pending' | 'ready' | 'unavailable';

export interface AgentGatewaySourceOptions {
  /** Absent when the product has no gateway. */
  readonly source?: GatewaySourceCoordinate | undefined;
  readonly activeProject: () => string | null;
  readonly credentials: GatewayCredentials;
  readonly endpoint: () => string | null | undefined;
}

export class AgentGatewaySourceComposition {
  readonly credentials: GatewayCredentials;
  readonly hostSources: PluginConfigHostSourceRegistry;
  readonly #options: AgentGatewaySourceOptions;
  /**
   * Read once, at construction. It is the only project that `#initialize` makes credentials for;
   * snapshots ask for the active project each time.
   */
  readonly #firstProject: string | null;
  #status: GatewayReadiness = 'pending';
  #initialization: Promise<'ready' | 'unavailable'> | undefined;

  constructor(options: AgentGatewaySourceOptions) {
    this.#options = options;
    this.#firstProject = options.source ? options.activeProject() : null;
    this.credentials = options.credentials;
    // The arrow function puts off `#snapshot` until the port is asked, so the port can be made
    // while the status is still "pending".
    const port = createAgentGatewayConfigSourcePort(() => this.#snapshot());
    this.hostSources = new PluginConfigHostSourceRegistry(
      options.source ? [createGatewayConfigSourceProvider(options.source, port)] : [],
    );
  }

  get status(): GatewayReadiness {
    return this.#status;
  }

  /** The first call does the work; every other shares its answer. */
  initialize(): Promise<'ready' | 'unavailable'> {
    // The status is set inside the shared promise, so whoever awaits it finds the snapshot already
    // enabled. "unavailable" is kept just like "ready": a later call doesn't try again.
    this.#initialization ??= this.#initialize().then((status) => (this.#status = status));
    return this.#initialization;
  }

  /** Never creates credentials, and never throws. */
  sourceGeneration(): string | null {
    const { source } = this.#options;
    return source ? this.hostSources.currentSourceGeneration(source.sourceId) : null;
  }

  async #initialize(): Promise<'ready' | 'unavailable'> {
    if (!this.#options.source) return 'unavailable';
    try {
      // Comes before any project's credentials, as the record must exist and be sound first. A
      // rejection makes the whole source unavailable, whereas one for a single project below
      // doesn't.
      await this.credentials.current();
    } catch {
      return 'unavailable';
    }
    // A project without credentials has no snapshot; the next activation tries again.
    if (this.#firstProject !== null) await this.credentials.ensureProject(this.#firstProject).catch(() => {});
    return 'ready';
  }

  /**
   * Each step is asked only if the one before gave something, and any gap means no snapshot. An
   * empty endpoint counts as none.
   */
  #snapshot(): GatewaySnapshot | null {
    if (this.#status !== 'ready' || !this.#options.source) return null;
    const record = orNothing(() => this.credentials.peek());
    const endpoint = record && orNothing(this.#options.endpoint);
    const project = endpoint ? this.#options.activeProject() : null;
    // Not wrapped in `orNothing`, so an error leaves this method. `liveGeneration` turns it into
    // null, while a materialization rejects.
    const credentials = project === null ? null : this.credentials.peekProject(project);
    if (!record || !endpoint || project === null || !credentials) return null;
    // The zero character keeps the parts from running together: generation 1 with project "23"
    // differs from generation 12 with project "3". Switching back to a project under an unchanged
    // record gives its earlier generation again.
    const generation = hash('sha256', `${record.sourceGeneration}\0${project}`, 'base64url');
    return { generation, endpoint, readToken: credentials.readToken };
  }
}

function orNothing<Answer>(ask: () => Answer): Answer | null {
  try {
    return ask();
  } catch {
    return null;
  }
}
