/*
 * Joins the navigation commands with the References view, whose code loads when results are first
 * shown or the view is opened. The dock gets an empty header and a lazy body at once, and the real
 * view fills both when it arrives. The hub talks to a presenter attached here, which loads the
 * view, reveals it and then passes the request on.
 */
import { lazy } from '#core/shared/lifecycle/lazy.ts';
import { element } from '../../ui/kit/element.ts';
import { relativeTo } from '../../ui/palette/paths.ts';
import { LazyView } from '../../ui/panels/lazy-view.ts';
import type { ReferencesPresenter } from '../../workbench/editor/navigation/contract.ts';
import { navigationCommandRoutes } from '../../workbench/editor/navigation/routes.ts';
import type { Code } from './compose-code.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

const REFERENCES_VIEW = 'references';

/** Joins the commands that lead from a name to other places, and the References view. */
export function composeNavigation(services: WorkbenchServices, { hub }: Code): WindowFeature {
  const { docks, lifecycle, notify, runBackground, tabs } = services;
  const header = element('div', { class: 'side-view-controls' });
  // Body and view need each other: the body loads the view, and the loaded view is adopted by the
  // body. The arrow function makes this possible, because `view` is read when the body asks for it
  // and not while it is still undeclared.
  const body: LazyView = new LazyView(() => view.load());
  const view = lazy(
    () => import('../../workbench/editor/navigation/references/references-view.ts'),
    ({ ReferencesView }) => {
      const made = new ReferencesView({
        displayPath: (path) => relativeTo(path, tabs.workspace.folders),
        notify,
        openLocation: hub.context.openLocation,
      });
      header.append(made.header);
      body.adopt(made);
      return made;
    },
    lifecycle.signal,
  );
  const present = (show: (presenter: ReferencesPresenter) => void): void =>
    runBackground('show references', async () => {
      // The load comes before the reveal, so a failed import does not bring an empty view to the
      // front.
      const loaded = await view.load();
      docks.panels.sideViewOf(REFERENCES_VIEW).reveal();
      show(loaded);
    });
  hub.references.attach({
    showReferences: (search, takesFocus) => present((presenter) => presenter.showReferences(search, takesFocus)),
    showHierarchy: (session, takesFocus) => present((presenter) => presenter.showHierarchy(session, takesFocus)),
    // A view that was never loaded has nothing to reset, and loading it for that would be waste.
    reset: () => view.current?.reset(),
  });

  const routes = navigationCommandRoutes(hub);
  const hasCodeTab = (): boolean => hub.context.resolve(tabs.groups.activeTab?.id ?? '') !== null;
  // In the conditions, the entry for the type hierarchy must follow the spread. It replaces the
  // general rule, which only asks whether the active tab resolves to code.
  return {
    routes,
    conditions: {
      ...Object.fromEntries(Object.keys(routes).map((action) => [action, hasCodeTab])),
      'show-type-hierarchy': () => hub.references.typeHierarchyAvailable(),
    },
    sideViews: [
      {
        id: REFERENCES_VIEW,
        titleKey: 'workbenchViews.references',
        icon: 'text-search',
        view: Object.assign(body, { header }),
      },
    ],
    dispose: () => hub.references.attach(null),
  };
}
