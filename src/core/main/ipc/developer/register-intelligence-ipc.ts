/*
 * Gives each window a semantic index and a set of run proposals per canonical root, and answers
 * questions about git history and runtime consent. Indexes and proposals are made on first use,
 * kept with the window's room, and dropped when their root closes or the room ends. History
 * requests keep no state and get their ports built for the single call. Folders arrive as the
 * window spells them and are resolved to a root before use; search results are spelled back.
 */
import path from 'node:path';
import type { Call, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { ideIntelligenceChannels, type RunManifest } from '#contracts/shared/channels/agents/ide-intelligence.ts';
import { IDE_INTELLIGENCE_LIMITS } from '#contracts/shared/intelligence/limits.ts';
import {
  SEMANTIC_INDEX_REASONS,
  type IntelligenceSymbol,
  type SemanticIndexState,
} from '#contracts/shared/intelligence/semantic-index.ts';
import type { EmbeddingConfiguration, SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import {
  type CodeHistoryPorts,
  fileAtCommit,
  fileChurn,
  symbolHistory,
} from '../../developer/intelligence/code-history.ts';
import { createEmbeddingProvider } from '../../developer/intelligence/embedding-provider.ts';
import type { IndexStorage } from '../../developer/intelligence/index-storage.ts';
import { MAX_MANIFEST_BYTES } from '../../developer/intelligence/limits.ts';
import type { LspIndexPort } from '../../developer/intelligence/lsp-index-port.ts';
import { isRunManifestPath, MANIFEST_BUDGET, RunProposals } from '../../developer/intelligence/run-proposals.ts';
import { SemanticIndex } from '../../developer/intelligence/semantic-index.ts';
import type { FileAccess } from '../../filesystem/access/file-access.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../filesystem/reads/authorized-read.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import type { SecretsStore } from '../../settings/secrets/secrets-store.ts';
import type { PageRoom } from '../../windows/page-room.ts';

export interface IdeIntelligencePorts {
  readonly access: Pick<FileAccess, 'assert' | 'resolveWithin'>;
  /** Answers the canonical form of a folder that the window has open, or throws. */
  readonly rootOf: (requested: string) => string;
  /** The settings of a root, and what the person has allowed for that project alone. */
  readonly settings: (root: string) => SettingsSnapshot;
  readonly runtimeConsent: (root: string) => SettingsSnapshot['ai.runtimeContext'];
  readonly setRuntimeConsent: (root: string, value: SettingsSnapshot['ai.runtimeContext']) => void;
  readonly externalConsent: (root: string, providerId: string) => boolean;
  readonly secrets: Pick<SecretsStore, 'get'>;
  readonly resourcesFor: (page: Page) => PageRoom;
  /**
   * May answer undefined, unlike resourcesFor, so a window without a room can be told apart.
   */
  readonly resourcesOf: (page: Page) => PageRoom | undefined;
  /** Throws when the running call's window shows another project. */
  readonly assertCurrent: () => void;
  readonly execute: ExecuteProcess;
  readonly environment: Environment;
  readonly dataDirectory: string;
  readonly storage: IndexStorage;
  readonly fetch: typeof fetch;
  /** What the ignore rules and the project's settings leave of its files. */
  readonly listFiles: (root: string, signal: AbortSignal) => Promise<readonly string[]>;
  readonly isIndexed: (filePath: string) => boolean;
  readonly createSymbols: (page: Page, root: string) => LspIndexPort;
}

interface RootIntelligence {
  /** Whose configuration the index was made for. */
  readonly maxBytes: number;
  /** Or why there can be none. */
  readonly index: SemanticIndex | SemanticIndexState;
}

/** What one life of a window has of intelligence, by the canonical root. */
class WindowIntelligence {
  readonly indexes = new Map<string, RootIntelligence>();
  readonly proposals = new Map<string, RunProposals>();

  /**
   * Drops whatever belongs to a root outside the given set, which must hold canonical roots, since
   * those are the keys. Deleting during the loop is sound for a Map. The disposal of an index is
   * started but not waited for.
   */
  retain(roots: ReadonlySet<string>): void {
    for (const [root, { index }] of this.indexes) {
      if (roots.has(root)) continue;
      this.indexes.delete(root);
      if (index instanceof SemanticIndex) void index.dispose();
    }
    for (const [root, proposals] of this.proposals) {
      if (roots.has(root)) continue;
      this.proposals.delete(root);
      proposals.dispose();
    }
  }

  async dispose(): Promise<void> {
    // Listed before retain empties the map, or there would be nothing left to wait for. Each index
    // is thereby disposed twice, so SemanticIndex has to bear a repeated call.
    const indexes = [...this.indexes.values()]
      .map(({ index }) => index)
      .filter((index) => index instanceof SemanticIndex);
    this.retain(new Set());
    await Promise.all(indexes.map((index) => index.dispose()));
  }
}

export interface IdeIntelligenceIpc {
  /** The window has these folders open from now on. */
  retain(page: Page, roots: readonly string[]): void;
}

/** Serves the window's code intelligence: search by meaning, what git tells, and proposals for run configurations. */
export function registerIdeIntelligenceIpc(
  channels: ChannelRegistrar,
  ports: IdeIntelligencePorts,
): IdeIntelligenceIpc {
  const { access, rootOf, resourcesFor, settings } = ports;
  // Keyed by room, not by page: a page that gets a new room starts with fresh intelligence, and
  // the weak key lets the old entry go with its room.
  const windows = new WeakMap<PageRoom, WindowIntelligence>();
  function windowOf(page: Page): WindowIntelligence {
    const room = resourcesFor(page);
    const known = windows.get(room);
    if (known) return known;
    const intelligence = new WindowIntelligence();
    windows.set(room, intelligence);
    // Ties the disposal to the room's scope, so it is registered once, when the intelligence is
    // made.
    room.scope.own(() => intelligence.dispose());
    return intelligence;
  }
  const authorize = (file: string): string => access.assert(file, 'read');

  // Finds or makes the index of a root. The requested spelling is used only for the state events,
  // which keep the spelling of the call that made the index; everything else goes by the canonical
  // root.
  function indexOf({ page }: Call, requested: string, root: string): RootIntelligence['index'] {
    const { indexes } = windowOf(page);
    const configuration = (): EmbeddingConfiguration | null => settings(root)['ai.semanticIndex'];
    // With no semantic index configured, the general limit applies, so an index object can exist
    // without a provider.
    const maxBytes = configuration()?.maxIndexBytes ?? IDE_INTELLIGENCE_LIMITS.maximumIndexBytes;
    const known = indexes.get(root);
    if (known?.maxBytes === maxBytes) return known.index;
    // Reached when the limit has changed, say from 100 to 200 bytes: the old index is let go and a
    // new one made. A stored disabled state has nothing to dispose.
    if (known?.index instanceof SemanticIndex) void known.index.dispose();
    const symbols = ports.createSymbols(page, root);
    const create = (): SemanticIndex =>
      new SemanticIndex({
        root,
        dataDirectory: ports.dataDirectory,
        maxBytes,
        // Reads the settings and secrets each time it is asked, so a changed provider or key needs
        // no new index. Without a configuration it answers null.
        provider() {
          const configured = configuration();
          // As the setting itself: a project's own first.
          const secret = (key: string): string | null => ports.secrets.get(key) ?? ports.secrets.get(key, 'machine');
          return configured && createEmbeddingProvider(configured, { secret, fetch: ports.fetch });
        },
        externalConsent: (id) => ports.externalConsent(root, id),
        changed: (state) => sendEvent(page, ideIntelligenceChannels.onIdeIntelligenceState, { root: requested, state }),
        authorize,
        listFiles: async (signal) => (await ports.listFiles(root, signal)).filter(ports.isIndexed),
        symbols,
        confirm: (...given) => symbols.confirm(...given),
        storage: ports.storage,
      });
    let index: RootIntelligence['index'];
    try {
      index = create();
    } catch (error) {
      // The constructor's refusal is known by its message alone. That one case becomes a disabled
      // state; any other error is thrown on, and nothing is stored for the root.
      if ((error as Error).message !== SEMANTIC_INDEX_REASONS.insideProject) throw error;
      // As when a home folder is opened. What git tells is there all the same.
      index = { kind: 'disabled', reason: SEMANTIC_INDEX_REASONS.insideProject };
    }
    // The disabled state is kept too, so later requests do not try the constructor again until the
    // limit changes or the root is dropped.
    indexes.set(root, { maxBytes, index });
    return index;
  }

  // Built per call, because the abort signal and the check for a current window belong to that
  // call and must not outlive it.
  function historyPorts(call: Call, requested: string): CodeHistoryPorts {
    const { execute, environment } = ports;
    const { signal } = call;
    return {
      root: rootOf(requested),
      execute,
      environment,
      authorize,
      signal,
      assertCurrent: () => call.assertCurrent(),
    };
  }

  // One object per root has to last across calls: preparing, listing and saving proposals are
  // separate requests that work on the same prepared set.
  function proposalsOf({ page }: Call, requested: string): RunProposals {
    const root = rootOf(requested);
    const { proposals } = windowOf(page);
    const known = proposals.get(root);
    if (known) return known;
    // Resolves a target to its canonical path inside the root, for the given mode, so reading and
    // writing are authorized separately.
    const within = (mode: 'read' | 'write') => (target: string) =>
      access.resolveWithin(target, root, mode).canonicalPath;
    // Yields manifests one by one, reading a file only when the consumer asks for the next.
    async function* manifests(signal: AbortSignal): AsyncGenerator<RunManifest> {
      for (const filePath of await ports.listFiles(root, signal)) {
        // The test gets a path relative to the root with forward slashes, so 'app\tool.json' is
        // judged as 'app/tool.json' on Windows.
        if (!isRunManifestPath(path.relative(root, filePath).replaceAll('\\', '/'))) continue;
        const { bytes } = await readAuthorizedFileBounded(filePath, within('read'), MAX_MANIFEST_BYTES).catch(
          (error: unknown) => {
            // A manifest over the size limit ends the whole listing with the budget error; it is
            // not skipped. Other read errors keep their own form.
            throw errorCode(error) === 'EFBIG' ? new Error(MANIFEST_BUDGET) : error;
          },
        );
        yield { filePath, content: bytes.toString('utf8') };
      }
    }
    // Takes the check from the ports, not from the call that happens to create it, since the
    // object serves later calls as well.
    const created = new RunProposals({
      root,
      assertCurrent: ports.assertCurrent,
      authorizeRead: within('read'),
      authorizeWrite: within('write'),
      manifests,
    });
    proposals.set(root, created);
    return created;
  }

  channels.handle(ideIntelligenceChannels.ideIntelligenceRefresh, async (call, requested) => {
    const index = indexOf(call, requested, rootOf(requested));
    // With a disabled state there is nothing to refresh, and the call simply succeeds.
    if (index instanceof SemanticIndex) await index.refresh();
  });
  channels.handle(ideIntelligenceChannels.ideIntelligenceSearch, async (call, requested, query) => {
    const root = rootOf(requested);
    const index = indexOf(call, requested, root);
    // The state tells the window why there are no matches.
    if (!(index instanceof SemanticIndex)) return { state: index, matches: [] };
    const { state, matches } = await index.search(query, call.signal);
    // The index knows files by canonical path, the window by the folder it opened. With root
    // /real/app opened as /link/app, /real/app/src/a.ts comes back as /link/app/src/a.ts.
    const respelled = (symbol: IntelligenceSymbol): IntelligenceSymbol => ({
      ...symbol,
      filePath: path.join(requested, path.relative(root, symbol.filePath)),
    });
    return { state, matches: matches.map((match) => ({ ...match, symbol: respelled(match.symbol) })) };
  });
  channels.handle(ideIntelligenceChannels.ideIntelligenceHistory, (call, requested, symbol, unsaved) =>
    symbolHistory(historyPorts(call, requested), symbol, unsaved),
  );
  channels.handle(ideIntelligenceChannels.ideIntelligenceCommit, (call, requested, commit, file) =>
    fileAtCommit(historyPorts(call, requested), commit, file),
  );
  channels.handle(ideIntelligenceChannels.ideIntelligenceChurn, (call, requested, file) =>
    fileChurn(historyPorts(call, requested), file),
  );
  channels.handle(ideIntelligenceChannels.ideRunManifests, (call, requested) =>
    proposalsOf(call, requested).manifests(call.signal),
  );
  channels.handle(ideIntelligenceChannels.ideRunPrepareProposals, (call, requested, digest, proposals) =>
    proposalsOf(call, requested).prepare(digest, proposals, call.signal),
  );
  // Before anything has been prepared the answer is an empty list.
  channels.handle(
    ideIntelligenceChannels.ideRunProposals,
    (call, requested) => proposalsOf(call, requested).prepared ?? [],
  );
  channels.handle(ideIntelligenceChannels.ideRunSave, (call, requested, ids) =>
    proposalsOf(call, requested).save(ids, call.signal),
  );
  // Consent is kept under the canonical root, so different spellings of one folder share a single
  // choice.
  channels.handle(ideIntelligenceChannels.ideRuntimeConsent, (_call, requested, value) =>
    ports.setRuntimeConsent(rootOf(requested), value),
  );
  channels.handle(ideIntelligenceChannels.ideRuntimeReadConsent, (_call, requested) =>
    ports.runtimeConsent(rootOf(requested)),
  );
  return {
    retain(page, roots) {
      // Uses the lookup that may find nothing: a window without a room or without intelligence has
      // nothing to drop, and none is made for it here.
      const room = ports.resourcesOf(page);
      if (room) windows.get(room)?.retain(new Set(roots));
    },
  };
}
