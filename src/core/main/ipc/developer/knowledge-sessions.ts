/*
 * Lets a window use knowledge services that plugins provide, through sessions that it names by id.
 * prepare opens a consumer for one service, finds its providers and stores the consumer under a
 * new id; call then needs that id with the same root and service. Preparing the same pair again
 * closes the earlier session, and dispose closes those that remain. Each stored consumer belongs
 * to its session and is disposed with it.
 */
import { randomUUID } from 'node:crypto';
import { PLUGIN_API_VERSION } from '#contracts/plugin-api/contracts/identity.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { BuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import { DEBUG_KNOWLEDGE_ASSET, SYMBOL_KNOWLEDGE_ASSET } from '#contracts/plugin-api/services/knowledge/contracts.ts';
import type { KnowledgeService, KnowledgeSession } from '#contracts/shared/channels/agents/ide-intelligence.ts';
import type { Disposable } from '#core/shared/lifecycle/resource-scope.ts';
import type { PluginPlannerEntry } from '#core/shared/plugin-api/activation/planner.ts';
import type { PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import type { ApplicationServiceConsumer } from '../../plugin-host/services/plugin-services/host/application-consumers.ts';

/** How the application itself uses services that plugins provide. */
export interface ApplicationServices {
  /**
   * The caller owns the consumer and must dispose of it.
   */
  openConsumer(
    owner: PluginServiceOwner,
    manifest: PluginManifest,
    assets: readonly BuiltinServiceAsset[],
  ): ApplicationServiceConsumer;
  /** The plugins among which a provider is chosen. */
  catalogue(owner: PluginServiceOwner): Promise<readonly PluginPlannerEntry[]>;
}

const APPLICATION_ID = 'application.knowledge';
/**
 * The keys are the service names that windows use, and serve as the ids of the requirements in the
 * manifest too.
 */
const ASSETS = { 'symbol-knowledge': SYMBOL_KNOWLEDGE_ASSET, knowledge: DEBUG_KNOWLEDGE_ASSET } as const;
/** It names one service alone: a project may have a provider of one of them only. */
function manifestFor(service: KnowledgeService): PluginManifest {
  const { name, consumerVersion: version } = ASSETS[service].normalized;
  const services = { requires: [{ id: service, name, version }] };
  return { id: APPLICATION_ID, api: PLUGIN_API_VERSION, services } as unknown as PluginManifest;
}
/** Nobody provides the service, or the person has not chosen among several. */
const ABSENT: ReadonlySet<string> = new Set(['service_unavailable', 'service_selection_required', 'plugin_revoked']);

/** Whom a session works for. */
export type KnowledgeOwner = Pick<PluginServiceOwner, 'ownerId' | 'projectBinding' | 'signal' | 'assertCurrent'>;

/** A window's use of the project's knowledge, one service a session. It ends with the window's project. */
export class KnowledgeSessions implements Disposable {
  /**
   * A function, since the services may be absent at one time and there at another; each prepare
   * asks anew.
   */
  readonly #services: () => ApplicationServices | null;
  /**
   * By session id. The key holds the root and service that the session was made for.
   */
  readonly #sessions = new Map<string, { readonly key: string; readonly consumer: ApplicationServiceConsumer }>();
  /**
   * Counts up with each consumer, so that no two owners made here share a generation:
   * "knowledge:1", then "knowledge:2".
   */
  #generations = 0;

  constructor(services: () => ApplicationServices | null) {
    this.#services = services;
  }

  /** Null when nobody provides the service. */
  async prepare(root: string, service: KnowledgeService, owner: KnowledgeOwner): Promise<KnowledgeSession | null> {
    const services = this.#services();
    if (!services) return null;
    const key = keyOf(root, service);
    // The old session ends before the new one is tried, so it is gone even if no provider is found
    // now. A Map allows deleting entries while it is walked.
    for (const [id, session] of this.#sessions) if (session.key === key) this.#close(id);
    const whole: PluginServiceOwner = {
      ...owner,
      // Called through the owner, so that it keeps its "this", and is there even when the owner
      // inherits it, which a spread would not copy.
      assertCurrent: () => owner.assertCurrent(),
      kind: 'application',
      pluginId: APPLICATION_ID,
      installationId: 'application',
      generation: `${service}:${(this.#generations += 1)}`,
      principal: APPLICATION_ID,
    };
    const consumer = services.openConsumer(whole, manifestFor(service), [ASSETS[service]]);
    try {
      const providers = await consumer.providers(await services.catalogue(whole), { id: service });
      const session = randomUUID();
      // Stored only once providers are known; a failed prepare leaves no session behind.
      this.#sessions.set(session, { key, consumer });
      return { session, providers };
    } catch (error) {
      // No session holds this consumer yet, so nobody else would dispose of it. That is due for an
      // absent provider as much as for a real error.
      consumer.dispose();
      if (ABSENT.has(errorCode(error) ?? '')) return null;
      throw error;
    }
  }

  call(
    root: string,
    session: string,
    service: KnowledgeService,
    operation: string,
    args: readonly unknown[],
  ): Promise<unknown> {
    const held = this.#sessions.get(session);
    // An unknown id has no key and fails the same comparison as a wrong root or service. The error
    // is thrown at once, not as a rejected promise.
    if (held?.key !== keyOf(root, service)) throw new Error('The knowledge session has ended');
    return held.consumer.call({ id: service }, operation, args);
  }

  dispose(): void {
    for (const id of this.#sessions.keys()) this.#close(id);
  }

  #close(id: string): void {
    // Does nothing for an id that is already gone.
    this.#sessions.get(id)?.consumer.dispose();
    this.#sessions.delete(id);
  }
}

function keyOf(root: string, service: KnowledgeService): string {
  // A path can not hold a NUL character, so service and root can not run into each other:
  // "knowledge" and "/p" give one key that no other pair gives.
  return `${service}\0${root}`;
}
