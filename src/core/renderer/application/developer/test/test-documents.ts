import { MAX_TEST_PREPARE_CANDIDATES } from '#contracts/shared/developer/test/limits.ts';
import type { TestPrepareRequest } from '#contracts/shared/developer/test/requests.ts';
import type { TestRunnerId } from '#contracts/shared/developer/test/runs.ts';
import type { FolderChanges } from '#contracts/shared/files/file-records.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import { workspaceRelativeDocumentPath } from '#core/shared/developer/document-path.ts';
import type { TestCandidate } from '#core/shared/developer/test/candidates.ts';
import { isNamedLikeTests } from '#core/shared/developer/test/file-names.ts';
import type { CancelTimer } from '#core/shared/lifecycle/clock.ts';
import { absolutePath } from '../../../model/developer/test/contract.ts';
import { DISCOVERY_DELAY_MS, MARK_DELAY_MS } from '../../../model/developer/test/limits.ts';
import type { TestProjectModel } from '../../../model/developer/test/project-model.ts';
import type { OpenTestDocument, TestRunRequest, TestWorkflowPorts } from './contract.ts';
import { discoverTestScope, exactScope, fileScope, languageOf } from './test-discovery.ts';

/** Of a closed file that is too long to be read into the window. It can still be run whole. */
const UNREAD = { source: '', revision: 'unread', dirty: false };

/** Reads test files for the tree, for the marks in their editors and for runs. */
export class TestDocuments {
  readonly #ports: TestWorkflowPorts;
  readonly #model: TestProjectModel;
  readonly #markTimers = new Map<string, CancelTimer>();
  /** The runners of the files whose tests are listed as they are on disk. */
  readonly #listed = new Map<string, TestRunnerId>();
  #cancelRenewal: CancelTimer | undefined;
  #discoveryEpoch = 0;
  #isDisposed = false;

  constructor(ports: TestWorkflowPorts, model: TestProjectModel) {
    this.#ports = ports;
    this.#model = model;
  }

  /** 0 until somebody has asked for the project's tests. */
  get discoveryEpoch(): number {
    return this.#discoveryEpoch;
  }

  /** Null for a file outside the project. */
  locate(filePath: string): { readonly root: string; readonly path: string } | null {
    const root = this.#ports.workspaceRoot();
    const path = root === null ? null : workspaceRelativeDocumentPath(root, filePath, this.#ports.host.platform);
    return root !== null && isWorkspaceRelativePath(path) ? { root, path } : null;
  }

  refreshDiscovery(): Promise<void> {
    this.#listed.clear();
    return this.#discover();
  }

  /** Lists anew what has changed on disk, if somebody has asked for the project's tests. */
  filesChanged({ paths, bulk }: FolderChanges): void {
    if (this.#discoveryEpoch === 0) return;
    if (bulk) this.#listed.clear();
    const changed = paths.flatMap((each) => this.locate(each)?.path ?? []);
    for (const path of changed) this.#listed.delete(path);
    const known = this.#model.paths();
    const isAboutTests = (path: string): boolean =>
      isNamedLikeTests(path) ||
      /(?:^|\/)package\.json$/.test(path) ||
      known.some((file) => file.path === path || file.path.startsWith(`${path}/`));
    if (!bulk && !changed.some(isAboutTests)) return;
    this.#cancelRenewal ??= this.#ports.clock.after(DISCOVERY_DELAY_MS, () => {
      this.#cancelRenewal = undefined;
      this.#discover().catch((error: unknown) => console.warn('[testing] the tests could not be listed anew:', error));
    });
  }

  async #discover(): Promise<void> {
    const epoch = ++this.#discoveryEpoch;
    const root = this.#ports.workspaceRoot();
    if (root === null || this.#isDisposed) return this.#model.setProject(null, []);
    const isCurrent = (): boolean => epoch === this.#discoveryEpoch && this.#shows(root);
    const files = await this.#ports.host.devTestDiscover(root).catch((error: unknown) => {
      if (isCurrent()) throw error;
      return [];
    });
    if (!isCurrent()) return;
    // A file that goes on running is not lost for having an unusual name.
    const isUnlisted = (path: string): boolean => !files.some((file) => file.path === path);
    const inUse = this.#model.paths().filter((file) => (file.running || file.continuous) && isUnlisted(file.path));
    this.#model.setProject(root, root === this.#model.projectRoot() ? [...files, ...inUse] : files);
    for (const { path, runner } of files) {
      const { result } = this.#model.file(path) ?? {};
      if (result === undefined || this.#listed.get(path) === runner) continue;
      // A file that can't be read stays in the tree, without tests.
      const read = await this.#read(root, path, runner, 1).catch(() => null);
      if (!isCurrent()) return;
      this.#listed.set(path, runner);
      if (read?.found.kind === 'ready') this.#model.discovered(path, read.found.candidates);
      const revisions = [result?.ref.revision, read?.document.revision];
      if (revisions.every((each) => each?.startsWith('disk:')) && revisions[0] !== revisions[1])
        this.#model.invalidate(path);
    }
  }

  /** What the host is to prepare for a request, or the code of why there is nothing. */
  async describe(request: TestRunRequest, runGeneration: number): Promise<TestPrepareRequest | string> {
    const { workspaceRoot, path, cursorLine, coverage, repeat, playwright } = request;
    if (workspaceRoot === null || !isWorkspaceRelativePath(path)) return 'test_workspace_unavailable';
    const read = await this.#read(workspaceRoot, path, request.selectedRunner, cursorLine ?? 1);
    if (!read) return 'test_file_unsupported';
    const { document, found } = read;
    if (found.kind !== 'ready') return 'test_runner_undeclared';
    if (!this.#shows(workspaceRoot)) return 'test_workspace_unavailable';
    const { runner, candidates: all } = found;
    this.#model.include(workspaceRoot, { path, runner });
    if (document.dirty) this.#ports.warnUnsaved(path);

    // The line of a mark means its own test, even where the one before seems to reach over it.
    const marked = all.filter(({ startLine }) => startLine === cursorLine);
    const inText = request.kind === 'file' ? fileScope(path) : (exactScope(path, marked, all) ?? found.scope);
    // A result's names have no blanks at their end.
    const isNamed = ({ name, selector }: TestCandidate): boolean =>
      [selector, name.replaceAll(' > ', ' ')].some((each) => each.trimEnd() === request.selector);
    const listed = marked.find(isNamed) ?? all.find(isNamed);
    const named = listed?.selector ?? request.selector;
    const scope = named === undefined ? inText : ({ kind: 'node', path, selector: named } as const);
    const isTooMany = all.length > MAX_TEST_PREPARE_CANDIDATES && scope.kind === 'node';
    const candidates = (isTooMany ? all.filter(({ selector }) => selector === scope.selector) : all)
      .slice(0, MAX_TEST_PREPARE_CANDIDATES)
      .map(({ startLine, selector }) => ({ line: startLine, selector }));
    const options = { ...(coverage && { coverage }), ...(repeat && { repeat }), ...(playwright && { playwright }) };
    return { workspaceRoot, runGeneration, revision: document.revision, runner, scope, candidates, ...options };
  }

  /** Gives the editors of a test file their marks, with the last result if that is still about this text. */
  mark(filePath: string): void {
    this.#mark(filePath).catch((error: unknown) => {
      if (!this.#isDisposed) console.warn(`[testing] the tests of ${filePath} could not be marked:`, error);
    });
  }

  markAfterPause(filePath: string): void {
    this.#markTimers.get(filePath)?.();
    const cancel = this.#ports.clock.after(MARK_DELAY_MS, () => {
      this.#markTimers.delete(filePath);
      this.mark(filePath);
    });
    this.#markTimers.set(filePath, cancel);
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#cancelRenewal?.();
    for (const cancel of this.#markTimers.values()) cancel();
  }

  async #mark(filePath: string): Promise<void> {
    const { host, document: open, gutter } = this.#ports;
    const place = this.locate(filePath);
    if (!place || !open(filePath)) return;
    const { root, path } = place;
    const known = this.#model.file(path);
    if (!known && !isNamedLikeTests(path)) return;
    // A run of the closed file names the text on disk.
    const saved = known?.result?.ref.revision.startsWith('disk:') ? await host.devTestSource(root, path) : null;
    const read = await this.#read(root, path, known?.runner ?? null, 1);
    if (read?.found.kind !== 'ready' || !this.#shows(root)) return;
    const { document, found } = read;
    if (open(filePath)?.revision !== document.revision) return;
    this.#model.include(root, { path, runner: found.runner });
    this.#model.discovered(path, found.candidates);
    const { result = null, edited } = this.#model.file(path) ?? {};
    const isOfThisText = [document.revision, saved?.revision].includes(result?.ref.revision ?? '');
    const shown = isOfThisText && !edited && !document.dirty ? result : null;
    const lines = found.candidates.map(({ startLine }) => ({ line: startLine }));
    gutter.show({ workspaceRoot: root, path, revision: shown?.ref.revision ?? document.revision }, lines, shown);
  }

  /** An open editor's text is taken last, so that it is the one of the moment of the answer. */
  async #read(root: string, path: string, selected: TestRunnerId | null, cursorLine: number) {
    const { host } = this.#ports;
    const language = languageOf(path);
    if (!language) return null;
    const facts = await host.devTestFacts(root, path);
    const document: Omit<OpenTestDocument, 'filePath'> = this.#ports.document(absolutePath(root, path)) ?? {
      ...UNREAD,
      ...(await host.devTestSource(root, path)),
    };
    const { source, revision } = document;
    const runner = selected ?? facts.javaRunner ?? null;
    const javascript = { ...facts, selected };
    return { document, found: discoverTestScope({ path, source, revision, language, runner, cursorLine, javascript }) };
  }

  #shows(root: string): boolean {
    return !this.#isDisposed && root === this.#ports.workspaceRoot();
  }
}
