import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { canonicalWorkspaceRoots, selectRootForPath } from '#core/shared/platform/workspace-roots.ts';
import type { DiagnosticsStore } from '../../../model/diagnostics/diagnostics-store.ts';
import { isServerProvider } from '../../../model/diagnostics/file-entry.ts';
import { LANGUAGE_SLICE_STEPS } from '../../../model/diagnostics/limits.ts';
import type { CodeContext, CodeSymbols } from '../code/contract.ts';
import type { DiagnosticPublications } from '../code/diagnostic-publications.ts';
import type { LanguageDocumentSync } from './document-sync.ts';
import type { LanguageFeatureController } from './language-features.ts';

/** Whatever holds something that is true only of the servers that ran until now. */
export interface ResetTargets {
  readonly sync: LanguageDocumentSync;
  readonly features: Pick<LanguageFeatureController, 'resetSteps' | 'resetForSteps'>;
  readonly symbols: Pick<CodeSymbols, 'invalidateSteps'>;
  readonly diagnostics: DiagnosticsStore;
  readonly diagnosticPublications: Pick<DiagnosticPublications, 'invalidate' | 'retireAll'>;
}

/** Makes the window forget servers that were restarted: all of them, or the Python servers of one folder. */
export class LanguageServiceResets {
  readonly #context: CodeContext;
  readonly #targets: ResetTargets;
  readonly #runs = new Map<string, Steps>();
  readonly #running = new Set<Promise<unknown>>();
  #isDisposed = false;

  constructor(context: CodeContext, targets: ResetTargets) {
    this.#context = context;
    this.#targets = targets;
  }

  /** Takes the first step at once. A newer run under the same key ends this one; others go on beside it. */
  async run(key: string, steps: Steps): Promise<void> {
    if (this.#isDisposed) return;
    this.#runs.set(key, steps);
    const isCurrent = (): boolean => this.#runs.get(key) === steps;
    const running = runSteps(steps, new CooperativeTask(LANGUAGE_SLICE_STEPS, MessageChannel), isCurrent);
    this.#running.add(running);
    try {
      await running;
    } finally {
      this.#running.delete(running);
      if (isCurrent()) this.#runs.delete(key);
    }
  }

  async restart(isOtherProject: boolean): Promise<void> {
    const { diagnostics, diagnosticPublications } = this.#targets;
    const restarted = this.#context.host.lspRestart();
    if (isOtherProject) {
      diagnosticPublications.retireAll();
      void this.run('project', diagnostics.clearAllSteps());
    }
    try {
      await restarted;
    } finally {
      // New servers have taken over even where an old one could not be ended.
      await this.run('all', this.#restartSteps());
    }
  }

  async refreshPython(workspaceRoot: string, platform: string): Promise<void> {
    const { paths, workspaceFolders } = this.#context;
    this.#targets.diagnosticPublications.invalidate(pythonRootMatcher(workspaceFolders(), workspaceRoot, platform));
    const steps = refreshPythonLanguageServersForRootSteps(this.#context, this.#targets, workspaceRoot, platform);
    await this.run(`python:${paths.comparable(workspaceRoot)}`, steps);
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    this.#runs.clear();
    await Promise.allSettled(this.#running);
  }

  *#restartSteps(): Steps {
    const { diagnostics, diagnosticPublications, sync, features, symbols } = this.#targets;
    const { version } = diagnostics;
    const tabs = this.#context.allTabs();
    diagnosticPublications.invalidate(() => true);
    // A file that reached the new servers while the old ones ended starts afresh too, or its findings would not return.
    for (const { filePath } of tabs) if (filePath !== undefined) sync.closeDocument(filePath);
    yield* languageResetSteps(sync, features, symbols);
    for (const { filePath } of diagnostics.fileMetadata().take(diagnostics.fileCount)) {
      yield* diagnostics.clearFileBeforeSteps(filePath, version, isServerProvider);
    }
    for (const { id } of tabs) {
      void sync.openDocument(id);
      yield;
    }
  }
}

/** After the first step nobody sees anything of the old servers; the rest is tidying. */
export function* languageResetSteps(
  sync: Pick<LanguageDocumentSync, 'resetFailures'>,
  features: Pick<LanguageFeatureController, 'resetSteps'>,
  symbols: Pick<CodeSymbols, 'invalidateSteps'>,
): Steps {
  sync.resetFailures();
  const parts = [features.resetSteps(), symbols.invalidateSteps()];
  try {
    for (const part of parts) part.next();
    yield;
    for (const part of parts) yield* part;
  } finally {
    for (const part of parts) part.return();
  }
}

/** Tells the Python files whose innermost workspace folder is this one. */
export function pythonRootMatcher(
  folders: readonly string[],
  workspaceRoot: string,
  platform: string,
): (filePath: string) => boolean {
  const [wanted] = canonicalWorkspaceRoots([workspaceRoot], platform);
  return (filePath) => {
    if (!/\.pyi?$/i.test(filePath)) return false;
    const selection = selectRootForPath(folders, filePath, platform);
    return selection.state === 'selected' && selection.root.id === wanted?.id;
  };
}

export function* refreshPythonLanguageServersForRootSteps(
  ports: Pick<CodeContext, 'workspaceFolders' | 'allTabs' | 'findTab'>,
  { sync, features, diagnostics }: Pick<ResetTargets, 'sync' | 'features' | 'diagnostics'>,
  workspaceRoot: string,
  platform: string,
): Steps {
  const { version } = diagnostics;
  const matches = pythonRootMatcher(ports.workspaceFolders(), workspaceRoot, platform);
  const pathByTab = new Map<string, string>();
  for (const { id, kind, filePath } of ports.allTabs()) {
    if (kind === 'file' && filePath !== undefined && matches(filePath)) {
      // One that has reached the new servers already must be opened afresh, or its findings would not return.
      sync.closeDocument(filePath);
      pathByTab.set(id, filePath);
    }
    yield;
  }
  yield* features.resetForSteps(pathByTab.values(), pathByTab.keys());
  for (const { filePath } of diagnostics.fileMetadata().take(diagnostics.fileCount)) {
    if (matches(filePath)) yield* diagnostics.clearFileBeforeSteps(filePath, version);
    yield;
  }
  for (const [tabId, filePath] of pathByTab) {
    const tab = ports.findTab(tabId);
    if (tab?.kind === 'file' && tab.filePath === filePath) void sync.openDocument(tabId);
    yield;
  }
}
