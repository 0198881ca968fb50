import type { PluginSecretDraftWire } from '#contracts/plugin-api/secrets/changes.ts';
import {
  normalizeSecretDraftValue,
  PLUGIN_SECRET_DRAFT_LIMITS,
  type PluginSecretDraftIngress,
} from '#contracts/plugin-api/secrets/drafts.ts';
import type { PluginSecretDraftProjection } from '#contracts/plugin-api/secrets/projections.ts';
import { PluginSecretError } from './errors.ts';

type Announce = (handle: string, state: PluginSecretDraftProjection['state']) => void;

/** The window may tell of a new draft before it tells of the end of the one that made room for it. */
const MAX_MIRRORED_DRAFTS = 2 * PLUGIN_SECRET_DRAFT_LIMITS.draftsPerPlugin;

/** The host's copy of the drafts that a window holds for one container session. */
export class PluginSessionSecretDrafts {
  readonly #announce: Announce;
  readonly #drafts = new Map<string, { readonly wire: PluginSecretDraftWire; readonly generation: number }>();
  readonly #staged = new Set<string>();
  #sequence = 0;

  constructor(announce: Announce) {
    this.#announce = announce;
  }

  accept(update: PluginSecretDraftIngress): void {
    const { handle, sequence } = update;
    if (sequence <= this.#sequence) throw new PluginSecretError('invalid_secret_draft_ref', 'that update came late');
    this.#sequence = sequence;
    if (update.type === 'release') return void this.#forget(handle);
    if (!this.#drafts.has(handle) && this.#drafts.size >= MAX_MIRRORED_DRAFTS) {
      throw new PluginSecretError('ref_capacity_exhausted', 'this session holds as many drafts as it may');
    }
    const wire =
      update.type === 'typed'
        ? { text: normalizeSecretDraftValue(update.value, update.normalize) }
        : { imported: update.imported };
    this.#drafts.set(handle, { wire, generation: update.draftGeneration });
  }

  /** For one operation of the host, inside the person's action. With `generation`, only as the plugin last saw it. */
  wire(handle: string, generation?: number): PluginSecretDraftWire {
    const draft = this.#drafts.get(handle);
    if (!draft || (generation !== undefined && generation !== draft.generation)) {
      throw new PluginSecretError('invalid_secret_draft_ref', 'this session holds no such draft');
    }
    if (this.#staged.has(handle)) {
      throw new PluginSecretError('secret_draft_staged', 'that draft is staged in an open transaction');
    }
    if ('text' in draft.wire && draft.wire.text === '') {
      throw new PluginSecretError('secret_empty', 'an empty field is not a credential');
    }
    return draft.wire;
  }

  markStaged(handle: string): void {
    this.#staged.add(handle);
    this.#announce(handle, 'staged');
  }

  unmarkStaged(handle: string): void {
    if (this.#staged.delete(handle)) this.#announce(handle, 'returned');
  }

  /** Its value is stored: the window empties the field. */
  release(handle: string): void {
    if (this.#forget(handle)) this.#announce(handle, 'released');
  }

  dispose(): void {
    this.#drafts.clear();
    this.#staged.clear();
  }

  #forget(handle: string): boolean {
    this.#staged.delete(handle);
    return this.#drafts.delete(handle);
  }
}

/** The drafts of every open session, by window, plugin and generation. */
export class PluginSecretDraftSessions {
  readonly #sessions = new Map<string, PluginSessionSecretDrafts>();

  open(session: SessionName, announce: Announce): { readonly drafts: PluginSessionSecretDrafts; close(): void } {
    const drafts = new PluginSessionSecretDrafts(announce);
    const key = keyOf(session);
    this.#sessions.set(key, drafts);
    const close = (): void => {
      drafts.dispose();
      if (this.#sessions.get(key) === drafts) this.#sessions.delete(key);
    };
    return { drafts, close };
  }

  /** A session and a broker call's actor both name one. */
  of(session: SessionName): PluginSessionSecretDrafts {
    const drafts = this.#sessions.get(keyOf(session));
    if (!drafts) throw new PluginSecretError('invalid_secret_draft_ref', 'that session has ended');
    return drafts;
  }
}

interface SessionName {
  readonly ownerId: string;
  readonly pluginId: string;
  readonly generation: string;
}

function keyOf({ ownerId, pluginId, generation }: SessionName): string {
  return [ownerId, pluginId, generation].join('\0');
}
