/*
 * Connects the window with the agents' workbench, whose code is loaded when a call needs it, when
 * `builtin` offers an agent action, or once the debugger, tests or insights are built. Calls that
 * can wait, such as `launch`, load it; what must answer at once, such as `supported` and the
 * menus, reads `workbench.current` and gives nothing until it is there. Changes and reports come
 * back through `neighbours`, which passes them to the listeners gathered here. `connectPlugins`
 * may come before or after the load, as both ways hand over the task ports.
 */
import type { IdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { lazy } from '#core/shared/lifecycle/lazy.ts';
import type { IdeAssistants } from '../../model/assistants/contract.ts';
import type { WindowPluginHost } from '../../plugin-host/contract.ts';
import type { MenuEntry } from '../../ui/menus/context-menu.ts';
import type { Code } from './compose-code.ts';
import type { Debugging } from './compose-debug.ts';
import type { Edits } from './compose-edits.ts';
import type { Insights } from './compose-insights.ts';
import type { Runs } from './compose-runs.ts';
import type { Tests } from './compose-tests.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

/** What agents do for a line of a file, which counts from zero. */
type LineItems = (filePath: string, line: number) => readonly MenuEntry[];

type ReportListener = (taskId: string, projection: unknown, origin: IdeRuntimeOrigin) => void;

interface Collaborators {
  readonly edits: Edits;
  readonly code: Pick<Code, 'hub'>;
  readonly runs: Pick<Runs, 'tasksAndRuns'>;
  readonly debugging: Debugging;
  readonly insights: Pick<Insights, 'workbench'>;
  readonly tests: Pick<Tests, 'workbench'>;
}

export interface AssistantNeighbours extends Collaborators {
  /** What can be asked of agents, or the tasks that run, are others now. */
  changed(): void;
  reported: ReportListener;
}

export interface Assistants extends WindowFeature {
  /** For the window's other features. No command is supported while no plugin runs agents' tasks. */
  readonly assistants: IdeAssistants;
  /** Told of each state of a task's report. */
  onReport(listener: ReportListener): void;
  /** Adds rows to the editors' menu of what agents do. */
  addMenuItems(items: LineItems): void;
  /** Once the window has its plugins. */
  connectPlugins(plugins: Pick<WindowPluginHost, 'coreIdeTaskPorts' | 'onAgentsChanged'> | undefined): void;
}

/**
 * What the workbench asks of agents: about a stop, a profile, a test or the selected text. Some of it needs no agent,
 * so it comes with the debugger, the tests and the profiles as well as with a plugin that runs agents' tasks.
 */
export function composeAssistants(services: WorkbenchServices, collaborators: Collaborators): Assistants {
  const { lifecycle, tabs, runBackground } = services;
  const { code, debugging, insights, tests } = collaborators;
  // A set, so a listener that is added twice is called once, and a single removal ends it.
  const listeners = new Set<() => void>();
  const reportListeners: ReportListener[] = [];
  const lineItems: LineItems[] = [];
  // Handed to the workbench when it is built. Both callbacks read the lists at the time of the
  // call, so listeners added after the load are told as well.
  const neighbours: AssistantNeighbours = {
    ...collaborators,
    changed: () => listeners.forEach((listener) => listener()),
    reported: (...report) => reportListeners.forEach((listener) => listener(...report)),
  };
  // Kept outside `connectPlugins` because the workbench may be built later, for a reason that has
  // nothing to do with plugins, and must still get their ports.
  let plugins: Parameters<Assistants['connectPlugins']>[0];
  const workbench = lazy(
    () => import('./workbenches/assistant-workbench.ts'),
    ({ AssistantWorkbench }) => {
      const built = new AssistantWorkbench(services, neighbours);
      // Without this a workbench loaded by `connect` below would have no ports: that function
      // starts the load and leaves the connecting to this line.
      built.connectPlugins(plugins?.coreIdeTaskPorts());
      return built;
    },
    lifecycle.signal,
  );
  type Workbench = Awaited<ReturnType<typeof workbench.load>>;
  // Waits for a neighbour's own workbench without causing its load, then loads the assistants' one
  // and joins the two. A window in which nobody debugs, for instance, never gets as far as
  // `connectDebugging`.
  const whenBuilt = <Part>(part: { readonly built: Promise<Part> }, connect: (loaded: Workbench, part: Part) => void) =>
    void part.built.then((built) =>
      runBackground('assistants', async () => {
        const loaded = await workbench.load();
        connect(loaded, built);
      }),
    );
  whenBuilt(debugging.workbench, (loaded, part) => loaded.connectDebugging(part));
  whenBuilt(tests.workbench, (loaded, part) => loaded.connectTests(part));
  whenBuilt(insights.workbench, (loaded, part) => loaded.connectInsights(part));

  // False for all commands until the workbench is loaded. Asking does not load it.
  const supported: IdeAssistants['supported'] = (command) => workbench.current?.supported(command) ?? false;
  const fileOf = (tabId: string): string | undefined => {
    const tab = tabs.groups.findTab(tabId)?.tab;
    return tab?.kind === 'file' ? tab.filePath : undefined;
  };
  // Rows for the file as a whole. They need a tab with an editor for it and a loaded workbench;
  // otherwise the list is empty, and the rows from `addMenuItems` still follow in `menuItems`.
  function fileItems(filePath: string): readonly MenuEntry[] {
    const view = tabs.groups.findFileTab(filePath);
    const editor = view && tabs.sessions.getEditor(view.tab.id);
    const loaded = workbench.current;
    if (!editor || !loaded) return [];
    return [
      ...(supported('refactoring')
        ? [
            {
              label: t('ai.refactoring.title'),
              action: () => runBackground('plan a refactoring', () => loaded.refactor(filePath)),
            },
          ]
        : []),
      ...(supported('inline-chat')
        ? [{ label: t('ai.inline.title'), action: () => loaded.openInlineChat(editor.view) }]
        : []),
    ];
  }
  const menuItems: LineItems = (filePath, line) => [
    ...fileItems(filePath),
    ...lineItems.flatMap((items) => items(filePath, line)),
  ];
  code.hub.connect({ aiMenuItems: menuItems });

  return {
    assistants: {
      supported,
      // This and the three calls below wait for the load, so a caller need not check first whether
      // the workbench is there.
      launch: async (...given) => (await workbench.load()).launch(...given),
      approve: async (source) => (await workbench.load()).approve(source),
      reviewAssistantEdit: async (...given) => (await workbench.load()).reviewAssistantEdit(...given),
      openTask: async (taskId) => (await workbench.load()).openTask(taskId),
      onAvailabilityChanged(listener) {
        listeners.add(listener);
        return () => void listeners.delete(listener);
      },
    },
    onReport: (listener) => void reportListeners.push(listener),
    addMenuItems: (items) => void lineItems.push(items),
    connectPlugins(given) {
      plugins = given;
      // Runs now and again whenever the agents change. It asks for the ports anew each time, since
      // the actions behind them may have become others.
      const connect = (): void => {
        const ports = plugins?.coreIdeTaskPorts();
        // Without an action of the product's there is nothing to ask of an agent.
        const isServed = ports
          ?.actions()
          .some(({ pluginId, kind }) => pluginId === 'builtin' && kind === 'agent.action@1');
        // A workbench that is there is told even of `undefined` ports, so that it learns when
        // plugins are gone. One that is not there is loaded just for a served action:
        // `agent.action@1` from `builtin` starts the load, the same kind from another plugin does
        // not.
        if (workbench.current) workbench.current.connectPlugins(ports);
        else if (isServed) runBackground('assistants', () => workbench.load());
      };
      plugins?.onAgentsChanged(connect);
      connect();
    },
    editorExtensions(tabId, filePath) {
      const loaded = workbench.current;
      return loaded && filePath !== undefined && supported('inline-chat') ? [loaded.inlineChat(tabId, filePath)] : [];
    },
    editorMenu(tabId, offset) {
      const filePath = fileOf(tabId);
      const doc = tabs.sessions.getEditor(tabId)?.view.state.doc;
      // The document counts lines from one, `LineItems` from zero: an offset in the first line has
      // number 1 and is passed as 0.
      const submenu = filePath === undefined || !doc ? [] : menuItems(filePath, doc.lineAt(offset).number - 1);
      // An empty submenu leaves out its parent row as well.
      return submenu.length > 0 ? [{ label: t('ai.menu'), submenu }] : [];
    },
    code: {
      documentSaved(tabId) {
        const filePath = fileOf(tabId);
        if (filePath !== undefined) workbench.current?.documentSaved(filePath);
      },
    },
    projectChanged(_roots, primaryChanged) {
      if (primaryChanged) workbench.current?.projectChanged();
    },
    dispose: () => workbench.current?.dispose(),
  };
}
