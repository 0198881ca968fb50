/*
 * Answers the engine's questions about symbols, decisions, tests, history and commits, and starts
 * assistant tasks for it, by way of the window's ports. Several answers depend on the window's
 * generation or a file's revision, so that what was made for former folders or an older text is
 * refused or not remembered. The knowledge session, the entries found with it and the open source
 * tabs are shared by all methods of one composition. Tasks go through one launcher, which ties
 * them to the caller's signal.
 */
import { captureIdeRuntimeSource } from '#core/shared/plugin-api/evidence/runtime-capture.ts';
import type { IdeAssistantCommand } from '#contracts/plugin-api/agents/ide-assistants.ts';
import {
  type IdeRuntimeOrigin,
  type IdeRuntimeSource,
  isIdeRuntimeSource,
} from '#contracts/plugin-api/evidence/runtime-source.ts';
import { isSymbolKnowledgeQuery, type SymbolCitation } from '#contracts/plugin-api/services/knowledge/contracts.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { KnowledgeSession } from '#contracts/shared/channels/agents/ide-intelligence.ts';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { IntelligenceSymbol } from '#contracts/shared/intelligence/semantic-index.ts';
import { workspaceRelativeDocumentPath } from '#core/shared/developer/document-path.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { pathOfFileUri } from '#core/shared/files/file-uri.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import type { IdeAssistants } from '../../model/assistants/contract.ts';
import { type DocumentSymbolSnapshot, isCurrentServerSnapshot, type SymbolTree } from '../../model/symbols/contract.ts';
import { element } from '../../ui/kit/element.ts';
import type { CoreView } from '../tabs/core-view.ts';
import type { IntelligencePorts } from './contract.ts';

export interface IntelligenceCompositionPorts {
  readonly host: Pick<
    HostApi,
    | 'platform'
    | 'ideIntelligenceSearch'
    | 'ideIntelligenceHistory'
    | 'ideIntelligenceCommit'
    | 'ideKnowledgePrepare'
    | 'ideKnowledgeCall'
    | 'lspWorkspaceSymbols'
  >;
  readonly folders: () => readonly string[];
  /** The window's project. */
  readonly root: () => string | null;
  /** The open folder that holds a file. */
  readonly rootOf: (file: string) => string | null;
  /** Moves on whenever the window's folders do. */
  readonly generation: () => number;
  /** Undefined for a file that is not open. */
  readonly revisionOf: (file: string) => string | undefined;
  /** Undefined for a file whose text is the one on disk. */
  readonly unsavedText: (file: string) => string | undefined;
  /** Of the file's tab; undefined without one. */
  readonly symbolsOf: (file: string) => DocumentSymbolSnapshot | undefined;
  /** The run whose coverage is shown. */
  readonly coverageRunId: () => string | undefined;
  readonly testHistory: () => readonly TestRunResult[];
  readonly assistants: IdeAssistants;
  /** Starts the plugins that serve the application. */
  readonly activateProviders: (ids: readonly string[]) => Promise<void>;
  readonly openCoreView: (
    title: string,
    render: (root: HTMLElement) => void,
    onClose: () => void,
  ) => Pick<CoreView, 'reveal'>;
  readonly reportBackgroundError: (label: string, error: unknown) => void;
}

/** The use of a project's knowledge provider. */
interface TeamKnowledge {
  readonly root: string;
  /**
   * Compared along with the folder: the same folder at a later generation gets a new session.
   */
  readonly generation: number;
  /** Null when nobody provides any. */
  readonly session: Promise<KnowledgeSession | null>;
  /**
   * The start of the session's providers, shared by its lookups. It is set by the first lookup, so
   * asking whether there is knowledge starts no plugin.
   */
  started?: Promise<void>;
}

const PALETTE_SYMBOLS = 50;
const FIX_INSTRUCTION =
  'Prepare the diagnostic fix in the isolated snapshot and verify diagnostics, build and affected tests; return the canonical prepared edit.';
/** What a report on a failed run holds, in words for the agent. */
const FAILURE_REPORT = {
  cause: 'environment|code|unknown',
  explanation: 'string',
  sources: 'Array<FactSource>',
  commands: 'Array<{id,command,cwd,shell,changesEnvironment,explanation}>',
  configurationFix: 'unknown|null',
};

/** Lets the engine reach the editors, the host, the team's knowledge, the tests and the assistants of a window. */
export function createIdeIntelligenceComposition(ports: IntelligenceCompositionPorts): IntelligencePorts {
  const { host, root, rootOf, generation, revisionOf, assistants } = ports;
  const paths = pathComparison(host.platform);
  const relativeOf = (folder: string, file: string): string | null =>
    workspaceRelativeDocumentPath(folder, file, host.platform);

  // On Windows "C:\p\" and "src/a.ts" give "C:\p\src\a.ts". One separator at the folder's end is
  // dropped, so that it isn't doubled.
  function absolute(folder: string, relative: string): string {
    const separator = host.platform === 'win32' ? '\\' : '/';
    return `${folder.replace(/[/\\]$/, '')}${separator}${relative.replaceAll('/', separator)}`;
  }

  let knowledge: TeamKnowledge | null = null;
  /** One session serves every question: the host ends it when another is opened. */
  function knowledgeOf(folder: string): TeamKnowledge {
    if (knowledge?.root === folder && knowledge.generation === generation()) return knowledge;
    const session = host.ideKnowledgePrepare(folder, 'symbol-knowledge');
    const opened: TeamKnowledge = { root: folder, generation: generation(), session };
    knowledge = opened;
    // A session that is null or fails is not kept, so the next question asks the host again.
    // Whoever awaits `session` still gets the failure itself.
    void session.then(
      (found) => found ?? forget(opened),
      () => forget(opened),
    );
    return opened;
  }
  function forget(known: TeamKnowledge): void {
    // An old session may fail after a newer one has taken its place, which must then stay.
    if (knowledge === known) knowledge = null;
  }

  /** The tabs of commits and entries: one that is asked for again comes to the front. */
  const sources = new Map<string, Pick<CoreView, 'reveal'>>();
  function openSource(key: string, title: string, render: (pane: HTMLElement) => void): void {
    // A tab is made when none is known under the key or the known one can't be revealed. Closing
    // it removes the key, so that the next request opens it anew.
    if (!sources.get(key)?.reveal())
      sources.set(
        key,
        ports.openCoreView(title, render, () => sources.delete(key)),
      );
  }

  /** What the layers' marks and the answers to "why" were made from, so that these can show it whole. */
  let entries = { generation: -1, byId: new Map<string, SymbolCitation>() };
  function remember(found: readonly SymbolCitation[]): void {
    // Entries of another generation go all at once. Within a generation they add up over the
    // lookups, and a later entry replaces one with the same id.
    if (entries.generation !== generation()) entries = { generation: generation(), byId: new Map() };
    for (const citation of found) entries.byId.set(citation.id, citation);
  }

  // Null means that nobody could answer: the file lies outside the window's project, the query is
  // not valid, or there is no provider. An empty list means that a provider answered and found
  // nothing.
  async function citations(symbol: IntelligenceSymbol): Promise<readonly SymbolCitation[] | null> {
    const folder = rootOf(symbol.filePath);
    const file = folder && relativeOf(folder, symbol.filePath);
    if (!folder || folder !== root() || !file) return null;
    const query = { schemaVersion: 1, projectId: folder, file, symbol: symbol.name };
    // Checked before a session is asked for, so that an unusable symbol doesn't open one.
    if (!isSymbolKnowledgeQuery(query)) return null;
    const known = knowledgeOf(folder);
    const prepared = await known.session;
    if (!prepared) return null;
    try {
      // Lookups that run side by side wait for the same start. If it fails, the session is
      // forgotten along with it, and the next lookup starts afresh.
      await (known.started ??= ports.activateProviders(prepared.providers));
      const answer = await host.ideKnowledgeCall(folder, prepared.session, 'symbol-knowledge', 'lookup', [query]);
      if (!answer) return null;
      const found = answer.value as readonly SymbolCitation[];
      // The caller still gets an answer that comes after the folders changed, but `openKnowledge`
      // must not find its entries among those of the new generation.
      if (known.generation === generation()) remember(found);
      return found;
    } catch (error) {
      // Its provider may have ended, and another begun.
      forget(known);
      throw error;
    }
  }

  /** Ends the task with the signal, also one that aborts before the task has begun. */
  async function launched(
    command: IdeAssistantCommand,
    origin: IdeRuntimeOrigin,
    source: IdeRuntimeSource | null,
    instruction: string,
    signal: AbortSignal,
    failureLabel: string,
  ) {
    signal.throwIfAborted();
    if (!source) throw new Error(t('ai.intelligence.routeUnavailable'));
    const task = await assistants.launch(command, { origin, sources: [source], instruction });
    // The caller waits for the task's result, not for its cancelling, so a failure to cancel is
    // reported on its own.
    const cancel = (): void =>
      void task.cancel().catch((error: unknown) => ports.reportBackgroundError(failureLabel, error));
    // The signal may have aborted while the launch was awaited. A listener added now would not
    // hear of that, so the task is cancelled directly.
    if (signal.aborted) cancel();
    else signal.addEventListener('abort', cancel, { once: true });
    try {
      const result = await task.result;
      // A task may finish in spite of the abort. Its result is withheld all the same, so that the
      // caller sees an abort and nothing else.
      signal.throwIfAborted();
      return { task, result };
    } finally {
      // Without this, a later abort of the same signal would cancel a task that has already ended.
      signal.removeEventListener('abort', cancel);
    }
  }

  return {
    // Null unless the folder is open in the window at this moment and the joined path counts as
    // inside it.
    resolveReviewFile(folder, relative) {
      if (!ports.folders().includes(folder)) return null;
      const file = absolute(folder, relative);
      return paths.isInside(file, folder) ? file : null;
    },

    symbols(file) {
      // A file that is not open has no revision and gives no symbols, nor does a snapshot that is
      // no longer current. The revision read here is put on each symbol, and `tests` later
      // compares it with the file's.
      const revision = revisionOf(file);
      const snapshot = revision === undefined ? undefined : ports.symbolsOf(file);
      return snapshot && isCurrentServerSnapshot(snapshot) ? [...flattened(snapshot.symbols, file, revision!)] : [];
    },

    // Passes null on, so that the caller can tell a missing provider from an empty answer;
    // `knowledge` below makes both an empty list.
    async decisions(symbol) {
      const known = await citations(symbol);
      return (
        known &&
        known.map(({ id, title, text }) => ({ text: `${title}\n${text}`, source: { kind: 'knowledge' as const, id } }))
      );
    },
    knowledge: async (symbol) => (await citations(symbol)) ?? [],
    async hasKnowledge() {
      const folder = root();
      return folder !== null && (await knowledgeOf(folder).session) !== null;
    },

    async tests(symbol, signal) {
      signal.throwIfAborted();
      const folder = rootOf(symbol.filePath);
      const runId = ports.coverageRunId();
      // Null says that coverage can't be told: none is shown, the file is outside the project, or
      // the symbol comes from another revision, whose lines may have moved. Further down, an empty
      // list says that the run doesn't cover the symbol.
      if (!folder || folder !== root() || runId === undefined || revisionOf(symbol.filePath) !== symbol.revision) {
        return null;
      }
      const relative = relativeOf(folder, symbol.filePath);
      const run = ports.testHistory().find(({ coverage }) => coverage?.report.runId === runId);
      // The symbol's lines count from 0 and those of the report from 1, so a range from 9 to 11 is
      // looked up as 10 to 12.
      const [first, last] = [symbol.range.start.line + 1, symbol.range.end.line + 1];
      // `currentFiles` holds indexes into the report's files, and files not listed there are
      // passed over. One line of the symbol with a hit is enough.
      const isRelated = run?.coverage?.currentFiles.some((index) => {
        const file = run.coverage!.report.files[index];
        return (
          file?.path === relative && file.lines.some(({ line, hits }) => line >= first && line <= last && hits > 0)
        );
      });
      if (!run || !isRelated) return [];
      const { scope, outcome, ref } = run;
      const selector = 'selector' in scope && typeof scope.selector === 'string' ? [scope.selector] : [];
      // The run names the test's file but no place in it, so the source points to its beginning.
      const start = { line: 0, character: 0 };
      return [
        {
          text: [scope.path, ...selector, outcome, ref.runId].join(' · '),
          title: t('ai.intelligence.coveringTest', { test: [scope.path, ...selector].join(' · ') }),
          source: { kind: 'location', filePath: absolute(folder, scope.path), range: { start, end: start } },
        },
      ];
    },

    async history(symbol) {
      const folder = rootOf(symbol.filePath);
      return folder ? host.ideIntelligenceHistory(folder, symbol, ports.unsavedText(symbol.filePath)) : null;
    },
    async search(query) {
      const folder = root();
      if (folder === null) return { state: { kind: 'disabled', reason: t('ai.intelligence.noProject') }, matches: [] };
      return host.ideIntelligenceSearch(folder, query);
    },
    async named(query) {
      const answer = await host.lspWorkspaceSymbols(query, PALETTE_SYMBOLS);
      if (!answer.ok) return [];
      return answer.value.flatMap(({ name, kind, location }) => {
        const filePath = pathOfFileUri(location.uri, host.platform);
        // A location that is no file path here is left out. No revision is taken from the answer,
        // so each match gets "0", and `tests` gives null for it unless the open file has that same
        // revision.
        return filePath ? [{ filePath, name, kind, range: location.range, revision: '0' }] : [];
      });
    },

    async openCommit(commit, file) {
      const key = `${commit} ${file}`;
      // Looks for an open tab first, which spares the host a request. `openSource` checks the key
      // again after the wait, so two quick requests for one commit still end in one tab.
      if (sources.get(key)?.reveal()) return;
      const folder = rootOf(file);
      const asked = generation();
      const unavailable = (): Error => new Error(t('ai.intelligence.unavailable'));
      if (!folder) throw unavailable();
      const content = await host.ideIntelligenceCommit(folder, commit, file);
      // While the host was reading, the window may have changed its folders. The content then
      // belongs to a project that has been left, and no tab is opened for it.
      if (content === null || asked !== generation() || !ports.folders().includes(folder)) throw unavailable();
      openSource(key, `${commit.slice(0, 8)} · ${baseName(file)}`, (pane) =>
        pane.append(element('pre', { class: 'commit-content', tabindex: 0 }, content)),
      );
    },

    async openKnowledge(id) {
      // Finds only what a lookup in this generation has remembered; it asks no provider itself.
      const entry = entries.generation === generation() ? entries.byId.get(id) : undefined;
      if (!entry) throw new Error(t('ai.intelligence.unavailable'));
      const { kind, title, text } = entry;
      // The key holds the text too, so an entry that was changed under the same id gets a tab of
      // its own instead of bringing up the one with the old text.
      openSource(`${id} ${title} ${text}`, title || t(`ai.intelligence.${kind}`), (pane) => {
        pane.classList.add('run-assistant');
        const label = element('p', { class: 'v-hint' }, t(`ai.intelligence.${kind}`));
        pane.append(element('h2', {}, title), label, element('p', {}, text));
      });
    },

    supported: (command) => assistants.supported(command),

    async action(command, payload, file, signal) {
      const folder = file === null ? root() : rootOf(file);
      const runtime = isIdeRuntimeSource(payload) ? payload : null;
      const revision = file === null ? undefined : revisionOf(file);
      // A runtime source brings its own origin and so needs no open file. Any other payload about
      // a file needs the file's present revision for the origin built below.
      if (!folder || (!runtime && file !== null && revision === undefined)) {
        throw new Error(t('ai.intelligence.routeUnavailable'));
      }
      // For the command "run.explain-failure" the identity is "ide-project:run.explain-failure"
      // without a file and "ide-document:run.explain-failure" with one.
      const origin: IdeRuntimeOrigin = runtime?.origin ?? {
        projectId: folder,
        identity: `${file === null ? 'ide-project' : 'ide-document'}:${command}`,
        revision: String(generation()),
        frameId: null,
        documents: file === null ? [] : [{ uri: file, revision: revision! }],
      };
      // If no source can be captured, `launched` refuses the null before a task starts. The form
      // of the report is added for a failed run alone.
      const source = runtime
        ? captureIdeRuntimeSource(runtime.kind, origin, {
            ...(command === 'run.explain-failure' && { expectedReport: FAILURE_REPORT }),
            runtime: runtime.data,
          })
        : captureIdeRuntimeSource('diagnostics.file', origin, payload);
      return (await launched(command, origin, source, command, signal, 'cancel assistant')).result;
    },

    async reviewFix(input, fix, signal) {
      const folder = rootOf(input.filePath);
      // The fix was suggested for one revision of the text. If the file has changed since or is
      // closed, the revisions differ and no task is started.
      if (!folder || revisionOf(input.filePath) !== input.revision) throw new Error('ide_action_source_stale');
      const origin: IdeRuntimeOrigin = {
        projectId: folder,
        identity: 'ide-document:diagnostics.fix',
        revision: String(generation()),
        frameId: null,
        documents: [{ uri: input.filePath, revision: input.revision }],
      };
      const source = captureIdeRuntimeSource('diagnostics.file', origin, { diagnostic: input, suggestion: fix });
      // Returns after the task has finished, so the edit is there when its review opens. A failed
      // or aborted task throws here and opens none.
      const { task } = await launched(
        'diagnostics.fix',
        origin,
        source,
        FIX_INSTRUCTION,
        signal,
        'cancel diagnostic fix',
      );
      await assistants.reviewAssistantEdit(task.taskId);
    },
  };
}

/** Each symbol before those inside it. */
function* flattened(nodes: SymbolTree, filePath: string, revision: string): Generator<IntelligenceSymbol, void, void> {
  // A class A with a method b, followed by a function c, comes out as A, b, c. The nesting is
  // lost, but the order stays that of the tree.
  for (const { name, kind, range, children } of nodes) {
    yield { filePath, name, kind, range, revision };
    yield* flattened(children, filePath, revision);
  }
}
