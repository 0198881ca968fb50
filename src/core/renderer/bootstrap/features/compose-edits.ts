/*
 * Brings find in files, its popup and the review of edits into the window, with the code for each
 * loaded on first use. The search panel needs the review's `startReplacement`, so loading `find`
 * also loads `workspaceEdits`, but not the other way round. `withSearch` opens either search and
 * catches what is typed until its code has arrived. The review appears in a side view, remembers
 * through `displaced` what it covered, and puts that back when it is finished.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { lazy, type Lazy } from '#core/shared/lifecycle/lazy.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import { editTargetsOf } from '../../application/tabs/edit-targets.ts';
import { element } from '../../ui/kit/element.ts';
import { relativeTo } from '../../ui/palette/paths.ts';
import { LazyView } from '../../ui/panels/lazy-view.ts';
import type { WorkspaceEdits } from '../../workbench/editor/refactoring/compose-workspace-edits.ts';
import type { ReviewOptions, ReviewOutcome } from '../../workbench/editor/refactoring/contract.ts';
import type { PreviewPlace } from '../../workbench/editor/refactoring/preview/refactor-preview-view.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

export interface Edits extends WindowFeature {
  readonly workspaceEdits: Lazy<WorkspaceEdits>;
  /** The way by which every edit of the project's files goes that was made for what they hold now. */
  readonly reviewEdit: (edit: unknown, options: ReviewOptions) => Promise<ReviewOutcome>;
}

/**
 * Both the lookups in `place` and the entry in `sideViews` use this id; they must agree for the
 * review to find its view.
 */
const PREVIEW_VIEW = 'refactor-preview';

/** Joins find in files and the review of edits with the window, each in a place beside the editors. */
export function composeEdits(services: WorkbenchServices): Edits {
  const { hostApi, settings, lifecycle, tabs, docks, sidebar, activeEditor, notify, runBackground } = services;
  const displayPath = (path: string): string => relativeTo(path, tabs.workspace.folders);
  // Names `find`, which is declared further down. That works because the function is first called
  // after the declarations have run.
  const isFindShown = (): boolean => find.current?.el.checkVisibility() ?? false;

  /** What stood in the place of the review before it came. */
  let displaced: string | undefined;
  const place: PreviewPlace = {
    show() {
      const side = docks.panels.sideViewOf(PREVIEW_VIEW);
      // Noted just when the review is not in sight yet. On a second `show` the active view would
      // be the review itself, and `finished` would then bring back the review instead of what it
      // covered.
      if (!side.visible()) displaced = docks.sidePanels.activeKey(side.side());
      side.reveal();
    },
    finished() {
      const side = docks.panels.sideViewOf(PREVIEW_VIEW);
      // If the person has turned to another view meanwhile, neither the side nor the focus is
      // touched.
      if (!side.visible()) return;
      if (displaced === undefined) docks.sidePanels.hide(side.side());
      else docks.sidePanels.show(displaced, true);
      // Comes after the old view is back, because find may be that view and cannot take the focus
      // while hidden.
      if (isFindShown()) find.current?.focus();
      else activeEditor()?.focus();
    },
  };
  const previewView: LazyView = new LazyView(async () => (await workspaceEdits.load()).preview);
  // The factory also does the joining that needs loaded code: it hands the preview to its view,
  // the review to the timeline, and its history to the search.
  const workspaceEdits = lazy(
    () => import('../../workbench/editor/refactoring/compose-workspace-edits.ts'),
    ({ composeWorkspaceEdits }) => {
      const edits = composeWorkspaceEdits(
        {
          host: hostApi,
          clock: systemClock,
          ...editTargetsOf(tabs),
          comparablePath: pathComparison(hostApi.platform).comparable,
          defaultEol: () => settings.current.defaultEol,
          notify,
          displayPath,
        },
        place,
      );
      // The load may have been caused by `reviewEdit` or an undo and not by the view, so the view
      // is given its content here.
      previewView.adopt(edits.preview);
      docks.panels.timeline.connectRefactoring(edits.review);
      // Owned by the window's lifecycle. Of the review's topics just `history` concerns the
      // search, and a search out of sight is left alone.
      lifecycle.own(edits.review.onChange((topic) => topic === 'history' && isFindShown() && find.current?.schedule()));
      return edits;
    },
    lifecycle.signal,
  );
  // Loads both parts side by side. The last argument tells the panel whether it is the search in
  // use: false while hidden or while the popup is open over it.
  const find = lazy(
    () => Promise.all([import('./workbenches/find-in-files.ts'), workspaceEdits.load()]),
    ([{ createFindInFiles }, { startReplacement }]) =>
      createFindInFiles(services, displayPath, startReplacement, () => isFindShown() && !popup.current?.isOpen),
    lifecycle.signal,
  );
  const popup = lazy(
    () => import('./workbenches/find-in-files.ts'),
    ({ createFindPopup }) =>
      createFindPopup(services, displayPath, (query, options) =>
        withSearch(find, query, (panel, text) => {
          sidebar.showSearchPanel();
          panel.adopt(text, options);
        }),
      ),
    lifecycle.signal,
  );

  // The text to start a search with. A selected `foo` gives `foo`; a selection over several lines,
  // an empty one or no editor gives an empty string.
  const selectedLine = (): string => {
    const state = activeEditor()?.view.state;
    const selected = state?.sliceDoc(state.selection.main.from, state.selection.main.to) ?? '';
    return selected.includes('\n') ? '' : selected;
  };
  const showFind = (withReplace: boolean): void => {
    popup.current?.close();
    withSearch(find, selectedLine(), (panel, query) => {
      // The panel must be in sight before it is focused, as a hidden element cannot take the
      // focus.
      sidebar.showSearchPanel();
      panel.focus(query, withReplace);
    });
  };

  /** Has the keyboard while a search's code is on its way, so that the query is not typed into a document. */
  let early: HTMLInputElement | undefined;
  // Shows a loaded search at once. Otherwise a small input takes the keyboard until the code is
  // there, and what was typed becomes the query.
  function withSearch<Search>(search: Lazy<Search>, seed: string, show: (search: Search, query: string) => void): void {
    if (search.current) {
      show(search.current, seed);
      return;
    }
    // A load is already being waited for and has the input, so a further request is dropped.
    if (early) return;
    const focused = document.activeElement;
    const field = element('input', { class: 'early-input', 'aria-label': t('sidebar.search') });
    early = field;
    services.page.app.append(field);
    field.focus({ preventScroll: true });
    runBackground('find in files', async () => {
      // `finally` covers a failed load as well: the input goes and the focus returns to where it
      // was, but `show` is not reached. On success the focus is back before `show` moves it on.
      const loaded = await search.load().finally(() => {
        // While one types in the field, nothing else gets the keyboard.
        field.remove();
        if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
        early = undefined;
      });
      // Typed text wins over the selection: with `foo` selected and `ba` typed the query is `ba`,
      // with nothing typed it is `foo`. The field still has its value after being removed.
      show(loaded, field.value || seed);
      // The person goes on typing behind what is there.
      if (field.value && document.activeElement instanceof HTMLInputElement) {
        // Sets the caret behind the text, at 2 for `ba`, so the next letter does not land in front
        // of it or replace it.
        document.activeElement.setSelectionRange(field.value.length, field.value.length);
      }
    });
  }

  return {
    workspaceEdits,
    async reviewEdit(edit, options) {
      // What is typed while the code is on its way moves the edit's places.
      const madeFor = tabs.sessions.editorFiles.markTexts();
      // A `madeFor` in the options comes last and so replaces the mark taken here, for callers
      // that marked the texts earlier.
      return (await workspaceEdits.load()).review.review(edit, { madeFor, ...options });
    },
    routes: {
      'find-in-files': () => withSearch(popup, selectedLine(), (search, query) => search.open(query)),
      'replace-in-files': () => showFind(true),
      'undo-refactoring': () =>
        runBackground('undo refactoring', async () => (await workspaceEdits.load()).review.undoLatest()),
    },
    sideViews: [{ id: PREVIEW_VIEW, titleKey: 'refactorPreview.title', icon: 'diff', view: previewView }],
    ports: {
      toggleFind: () => (isFindShown() ? sidebar.hideSearchPanel() : showFind(false)),
      // Does not load the review: without its code nothing can be in the middle of being written.
      editsWritten: async () => workspaceEdits.current?.review.written(),
    },
    projectChanged() {
      popup.current?.close();
      workspaceEdits.current?.review.discard();
    },
    folderChanged({ paths, bulk }) {
      // One path outside `.git` is enough to tell the search. `/p/.git/index` alone does not
      // count, while `/p/.gitignore` does, because `.git` must be a whole part of the path.
      if (bulk || paths.some((path) => !/[\\/]\.git(?:[\\/]|$)/.test(path))) find.current?.filesChanged();
    },
    closeGuard: {
      name: 'edits',
      // Null means that nothing stands in the way of closing, which is also the answer when no
      // edit was ever reviewed.
      busyReason: () => (workspaceEdits.current?.review.isWriting ? t('refactorPreview.stillWriting') : null),
      prepare: async () => workspaceEdits.current?.review.stopWriting(),
    },
    dispose() {
      find.current?.dispose();
      popup.current?.dispose();
      workspaceEdits.current?.dispose();
    },
  };
}
