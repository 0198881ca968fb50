/*
 * Feeds the explorer's outline and two palette lists with symbols. The outline section starts to
 * load at once, but gets its data only when a document opens: then `hub.run` brings the symbols,
 * which are kept in `symbols` and connected to the section. Until that moment `symbols` is
 * undefined, and refreshing the views does nothing.
 */
import { MAX_SYMBOL_QUERY_CHARS } from '#contracts/shared/lsp/limits.ts';
import { isLspCancellation } from '#contracts/shared/lsp/records.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { lazy } from '#core/shared/lifecycle/lazy.ts';
import { whenChanged } from '../../settings/settings-followers.ts';
import type { CodeWorkbenchSymbols } from '../../workbench/editor/symbols/code-symbols.ts';
import type { Code } from './compose-code.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

/** More than anybody reads in the palette, which ranks them again. */
const PALETTE_WORKSPACE_SYMBOLS = 500;

/** Joins the symbols of documents with the explorer, which shows their outline, and with the palette. */
export function composeSymbols(services: WorkbenchServices, { hub }: Code): WindowFeature {
  const { hostApi, lifecycle, page, runBackground, settings, tabs } = services;
  let symbols: CodeWorkbenchSymbols | undefined;
  const outline = lazy(
    () => import('../../workbench/editor/symbols/outline/outline-section.ts'),
    ({ OutlineSection }) =>
      new OutlineSection(page.explorer.panel, {
        clock: systemClock,
        diagnostics: hub.diagnostics,
        config: {
          // A getter, so that the section sees the settings of the moment and not those at its
          // making.
          get current() {
            return settings.current;
          },
          update: (patch) => runBackground('store outline', () => settings.update(patch)),
        },
      }),
    lifecycle.signal,
  );
  runBackground('show outline', () => outline.load());

  const refreshViews = (): void => symbols?.refreshViews();
  const editorViews = whenChanged(settings.current, (each) => [each.breadcrumbs, each.stickyScroll], refreshViews);

  return {
    code: {
      documentOpened() {
        hub.run(async (loaded) => {
          // Set before the outline is awaited, so `refreshViews` already works while the section
          // is still loading.
          symbols = loaded.symbols;
          const section = await outline.load();
          section.connect(loaded.symbols);
          section.schedule(true, false);
        });
      },
    },
    ports: {
      documentSymbols() {
        const { activeTab } = tabs.groups;
        // `null` means that the active tab is no file with an editor; an empty list means that
        // there is one, but without known symbols.
        if (activeTab?.kind !== 'file' || !services.activeEditor()) return null;
        return hub.services().then((loaded) => loaded.symbols.flatSymbols(activeTab.id) ?? []);
      },
      async workspaceSymbols(query) {
        // What was typed a moment ago is to be found too.
        if (symbols) (await hub.services()).sync.flushPendingChanges();
        const answer = await hostApi.lspWorkspaceSymbols(
          query.slice(0, MAX_SYMBOL_QUERY_CHARS),
          PALETTE_WORKSPACE_SYMBOLS,
        );
        // A cancelled query counts as one without matches, as a newer one may have replaced it.
        // Any other failure is thrown to the caller.
        if (answer.ok) return answer.value;
        if (isLspCancellation(answer)) return [];
        throw new Error(answer.error);
      },
    },
    tabsChanged: () => outline.current?.schedule(false, false),
    projectChanged: refreshViews,
    applySettings(next, change) {
      editorViews.applySettings?.(next, change);
      // Applied at each call, whatever changed, but only if the section has loaded; otherwise it
      // reads the current settings later through `config`.
      outline.current?.applyLayout();
    },
    dispose: () => outline.current?.dispose(),
  };
}
