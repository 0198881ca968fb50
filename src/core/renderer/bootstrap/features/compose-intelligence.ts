/*
 * Connects editors, menus, the palette, settings and agents' reports to an intelligence workbench
 * that loads with its first use. What a person asks for goes through `withFoundation`, which loads
 * the workbench in a background task. What merely happens, such as typing, saving or a change of
 * files, reaches the workbench only if it is already loaded. Lenses stand between the two: an
 * editor's listener is kept in `followers`, and a timer loads the workbench for it later.
 */
import type { IdeRuntimeSource } from '#contracts/plugin-api/evidence/runtime-source.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { lazy, type Lazy } from '#core/shared/lifecycle/lazy.ts';
import type { DiagnosedProblem } from '../../application/intelligence/foundation.ts';
import { whyKey } from '../../application/intelligence/why-key.ts';
import { whenChanged } from '../../settings/settings-followers.ts';
import type { MenuEntry } from '../../ui/menus/context-menu.ts';
import type { Assistants } from './compose-assistants.ts';
import type { Code } from './compose-code.ts';
import type { Insights } from './compose-insights.ts';
import type { Terminals } from './compose-terminals.ts';
import type { Tests } from './compose-tests.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';
import type { IntelligenceWorkbench } from './workbenches/intelligence-workbench.ts';

export interface IntelligenceNeighbours {
  readonly code: Pick<Code, 'hub'>;
  readonly insights: Pick<Insights, 'workbench'>;
  readonly tests: Pick<Tests, 'workbench'>;
  readonly terminals: Pick<Terminals, 'terminalTabs'>;
  readonly assistants: Pick<Assistants, 'assistants' | 'onReport' | 'addMenuItems'>;
}

export interface Intelligence extends WindowFeature {
  readonly workbench: Lazy<IntelligenceWorkbench>;
  /** Has an agent explain a run that failed. */
  whyFailed(source: IdeRuntimeSource): Promise<void>;
}

/** Facts come after what the person sees at first. */
const FACTS_DELAY_MS = 1500;

/** Search by meaning, "why", the layers on code, and the facts above declarations. Their code comes with the first use. */
export function composeIntelligence(services: WorkbenchServices, neighbours: IntelligenceNeighbours): Intelligence {
  const { settings, tabs, lifecycle, runBackground } = services;
  const { code } = neighbours;
  const { assistants, onReport, addMenuItems } = neighbours.assistants;
  const workbench = lazy(
    () => import('./workbenches/intelligence-workbench.ts'),
    ({ buildIntelligence }) => buildIntelligence(services, neighbours),
    lifecycle.signal,
  );
  const withFoundation = (label: string, act: (loaded: IntelligenceWorkbench) => unknown): void =>
    runBackground(label, async () => act(await workbench.load()));
  const showsFacts = (): boolean => settings.current['ai.codeLens.facts'];
  const canAssist = (fix: boolean): boolean => assistants.supported(fix ? 'diagnostics.fix' : 'diagnostics.explain');
  const assist = (file: string, problem: DiagnosedProblem, fix: boolean): void =>
    withFoundation(fix ? 'fix diagnostic' : 'explain diagnostic', ({ foundation }) =>
      foundation.diagnostic(file, problem, fix),
    );
  /** The lenses of an editor, and how they stop following its facts. */
  const followers = new Map<() => void, { readonly file: string; stop: () => void }>();
  // Starts the delayed following for a listener that is already in `followers`, and does nothing
  // while the facts are switched off. `stop` first cancels the timer and is later replaced by the
  // function that ends the real following, so whoever calls it need not know how far things have
  // come.
  function follow(listener: () => void): void {
    const follower = followers.get(listener);
    if (!follower || !showsFacts()) return;
    follower.stop = systemClock.after(FACTS_DELAY_MS, () =>
      withFoundation('code facts', (loaded) => {
        // The workbench may take a while to load. If the editor closed meanwhile, or registered
        // its listener anew, the map no longer holds this follower, and following now would leave
        // something that nobody stops.
        if (followers.get(listener) === follower) follower.stop = loaded.follow(follower.file, listener);
      }),
    );
  }

  code.hub.connect({
    codeFacts: {
      // Drawing never triggers the load. An editor gets an empty list until the workbench is
      // there, and its listener tells it when to ask again.
      facts: (file) => (showsFacts() ? (workbench.current?.foundation.lenses(file) ?? []) : []),
      onFacts(file, listener) {
        // Registered even while the facts are off, with a `stop` that does nothing, so that
        // switching the setting on later finds the editor in the map.
        followers.set(listener, { file, stop: () => undefined });
        follow(listener);
        return () => {
          followers.get(listener)?.stop();
          followers.delete(listener);
        };
      },
    },
    diagnosticAssistant: assist,
    diagnosticAssistantAvailable: canAssist,
  });
  /** The line counts from one. */
  const whyItem = (file: string, line: number): MenuEntry => ({
    label: t('ai.intelligence.why'),
    action: () => withFoundation('peek why', ({ foundation }) => foundation.why(file, line)),
  });
  const agentsTellWhy = (): boolean => assistants.supported('code.why');
  addMenuItems((file, line) => {
    const why = agentsTellWhy() ? [whyItem(file, line + 1)] : [];
    const diagnostic = code.hub.diagnostics
      .recordsFor(file)
      .flatMap(({ diagnostics }) => diagnostics)
      .find(({ range }) => range.start.line <= line && line <= range.end.line);
    if (!diagnostic) return why;
    // False stands for explaining and true for fixing, so the explanation comes first in the menu.
    // Each is dropped on its own if no agent supports it.
    const ofDiagnostic = [false, true].filter(canAssist).map((fix) => ({
      label: t(fix ? 'ai.intelligence.fix' : 'ai.intelligence.explain'),
      action: () => assist(file, diagnostic, fix),
    }));
    return [...why, ...ofDiagnostic];
  });
  // Both answers as one string, such as "true,false", so that a single comparison shows whether
  // either has changed.
  const offered = (): string => [canAssist(false), canAssist(true)].join();
  let shown = offered();
  assistants.onAvailabilityChanged(() => {
    // Availability may be reported without a difference for these two actions. The problem rows
    // are then left alone.
    if (offered() === shown) return;
    shown = offered();
    // Its rows have the buttons.
    services.docks.panels.problems.refreshLabels();
  });
  // What an agent found while it worked is shown where it is.
  onReport((...report) =>
    withFoundation('review findings', ({ foundation }) => foundation.acceptActionReport(...report)),
  );
  // Either of the two settings is enough to refresh the index, since the selected values are
  // compared as a pair.
  const followIndex = whenChanged(
    settings.current,
    (each) => [each['ai.semanticIndex'], each['ai.semanticIndex.externalConsent']],
    () => withFoundation('refresh the index', ({ foundation }) => foundation.refreshIndex()),
  );
  // Each editor is stopped first, so that it is never followed twice. `follow` then starts a new
  // delay, or returns at once if the facts are now off. The final call makes the editor ask again,
  // which clears its lenses when the setting was switched off.
  const followLenses = whenChanged(settings.current, showsFacts, () => {
    for (const [tell, { stop }] of followers) {
      stop();
      follow(tell);
      tell();
    }
  });

  return {
    workbench,
    whyFailed: async (source) => (await workbench.load()).foundation.whyFailed(source),
    editorExtensions(_tabId, filePath) {
      if (filePath === undefined) return [];
      // Without a layer there is nothing to follow, and typing costs nothing.
      const foundation = workbench.current?.foundation;
      // With a layer enabled the foundation supplies the extensions of the editor. Otherwise the
      // editor gets just the key for "why", which loads the workbench when it is pressed.
      if (foundation && foundation.facts.enabled.size > 0) return [foundation.extensions(filePath)];
      return [whyKey((line) => withFoundation('peek why', (loaded) => loaded.foundation.why(filePath, line)))];
    },
    // The entry for "why" has two possible places. If agents support it, the items added through
    // `addMenuItems` already contain it, and a second one here would be a duplicate.
    editorMenu(tabId, offset) {
      const filePath = tabs.groups.findTab(tabId)?.tab.filePath;
      const doc = tabs.sessions.getEditor(tabId)?.view.state.doc;
      // CodeMirror numbers lines from one, as `whyItem` expects, so nothing is added here.
      if (filePath === undefined || !doc) return [];
      // With agents it stands among what they do.
      return agentsTellWhy() ? [] : [whyItem(filePath, doc.lineAt(offset).number)];
    },
    paletteCommands: () => [
      {
        id: 'core.ai.code-layers',
        label: t('ai.intelligence.layers'),
        run: () => withFoundation('code layers', ({ foundation }) => foundation.layers()),
      },
      ...(assistants.supported('run.configure')
        ? [
            {
              id: 'core.ai.configure-run',
              label: t('ai.intelligence.configure'),
              run: () => withFoundation('configure run', ({ foundation }) => foundation.configure()),
            },
          ]
        : []),
    ],
    ports: {
      semanticIntent: async (query) => (await workbench.load()).intent(query),
      diagnosticAssistant: assist,
      diagnosticAssistantAvailable: canAssist,
    },
    settingsScreen: async () => ({ renderSemanticIndex: (await workbench.load()).renderSemanticIndex }),
    code: {
      // Runs on every edit, so it must not cause a load. A workbench that comes later has missed
      // these calls.
      documentChanged: (tabId) => workbench.current?.documentChanged(tabId),
      documentSaved: (tabId) => workbench.current?.documentSaved(tabId),
    },
    folderChanged: () => workbench.current?.filesChanged(),
    projectChanged(_roots, primaryChanged) {
      // Adding or removing a folder beside the primary one keeps the foundation's state.
      if (primaryChanged) workbench.current?.foundation.reset();
    },
    applySettings(...applied) {
      // Both followers see every change of settings and decide for themselves whether their own
      // values differ.
      followIndex.applySettings?.(...applied);
      followLenses.applySettings?.(...applied);
    },
    dispose: () => workbench.current?.dispose(),
  };
}
