import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { runCleanupSequence } from '#core/shared/lifecycle/cleanup-sequence.ts';
import type { WorkbenchDocks } from '../../ui/docks/workbench-docks.ts';
import type { IconName } from '../../ui/kit/icon.ts';
import type { BottomPanel } from '../../ui/panels/bottom-panel.ts';
import type { BottomPanelTab, BottomPanelTabHandle, WorkbenchView } from '../../ui/panels/contract.ts';
import type { OutputStore } from '../../ui/panels/output/output-store.ts';
import { OutputView } from '../../ui/panels/output/output-view.ts';
import type { ProblemsPorts, ProblemStore } from '../../ui/panels/problems/contract.ts';
import { ProblemsView } from '../../ui/panels/problems/problems-view.ts';
import { EnvironmentView } from '../../ui/views/environment/environment-view.ts';
import type { EnvironmentJournal } from '../../ui/views/environment/journal.ts';
import { PluginLogPanel } from '../../ui/views/plugin-log/plugin-log-panel.ts';
import type { PluginLogStore } from '../../ui/views/plugin-log/plugin-log-store.ts';
import type { TimelinePorts } from '../../ui/views/timeline/contract.ts';
import { TimelineView } from '../../ui/views/timeline/timeline-view.ts';
import { registerWorkbenchSideView, type WorkbenchSideView } from './workbench-side-view.ts';

export interface PanelRegistryPorts {
  readonly bottom: BottomPanel;
  readonly docks: WorkbenchDocks;
  readonly problemStore: ProblemStore;
  readonly problems: ProblemsPorts;
  readonly output: OutputStore;
  readonly timeline: TimelinePorts;
  readonly journal: EnvironmentJournal;
  /** Absent while the window runs no plugins; then there is no tab for it. */
  readonly pluginLog?: PluginLogStore | undefined;
  /** The width of a view beside the editors, which all of them share with the explorer. */
  sideBarWidth(): number;
  defaultSideBarWidth(): number;
  persistSideBarWidth(px: number): void;
}

/** A view beside the editors. `onShow` runs when the person opens it; without it `refresh` does. */
export interface SideViewBody extends WorkbenchView {
  onShow?(): void;
  /** Of the class "side-view-controls": once it holds something, it stands in the place of the title. */
  readonly header?: HTMLElement;
}

interface OwnedSideView {
  readonly id: string;
  readonly handle: WorkbenchSideView;
  readonly body: SideViewBody;
}

/** The one owner of the views in the bottom panel, and of the workbench's own views beside the editors. */
export class WorkbenchPanelRegistry {
  readonly bottom: BottomPanel;
  readonly problems: ProblemsView;
  readonly outputView: OutputView;
  readonly timeline: TimelineView;
  readonly environment: EnvironmentView;
  pluginLogPanel: PluginLogPanel | undefined;
  readonly #ports: PanelRegistryPorts;
  readonly #badges: (() => void)[] = [];
  /** In the order in which they came. */
  #views: readonly WorkbenchView[] = [];
  #sideViews: readonly OwnedSideView[] = [];
  readonly #tabs = new Map<string, BottomPanelTabHandle>();
  #isDisposed = false;

  constructor(ports: PanelRegistryPorts) {
    const { bottom, problemStore, output, journal, pluginLog } = ports;
    this.#ports = ports;
    this.bottom = bottom;
    this.problems = new ProblemsView(problemStore, ports.problems);
    this.outputView = new OutputView(output);
    this.timeline = new TimelineView(ports.timeline);
    this.environment = new EnvironmentView(journal);

    const problemsTab = bottom.add({ id: 'problems', titleKey: 'problems.title', view: this.problems });
    this.#badge(problemsTab, problemStore, () => problemStore.counts().errors + problemStore.counts().warnings);
    bottom.add({ id: 'output', titleKey: 'output.title', view: this.outputView });
    bottom.add({ id: 'timeline', titleKey: 'timeline.title', view: this.timeline });
    if (pluginLog) this.addPluginLog(pluginLog);
    const environmentTab = bottom.add({ id: 'environment', titleKey: 'journal.title', view: this.environment });
    this.#badge(environmentTab, journal, () => journal.unseenCount);
  }

  /** A window gets this view when it has plugins. */
  addPluginLog(log: PluginLogStore): void {
    this.pluginLogPanel = new PluginLogPanel(log);
    const tab = this.bottom.add({ id: 'plugin-log', titleKey: 'pluginLog.title', view: this.pluginLogPanel });
    this.#badge(tab, log, () => log.unseenErrorCount);
  }

  /** Puts a view of another part into the bottom panel, and owns it from then on. */
  addView(tab: BottomPanelTab): BottomPanelTabHandle {
    this.#views = [...this.#views, tab.view];
    const handle = this.bottom.add(tab);
    this.#tabs.set(tab.id, handle);
    return handle;
  }

  /** The tab of a view that came by `addView`. */
  bottomTab(id: string): BottomPanelTabHandle {
    const handle = this.#tabs.get(id);
    if (!handle) throw new Error(`the bottom panel has no view "${id}"`);
    return handle;
  }

  /** The handle of a view that came by `sideView`. */
  sideViewOf(id: string): WorkbenchSideView {
    const handle = this.#sideViews.find((each) => each.id === id)?.handle;
    if (!handle) throw new Error(`there is no side view "${id}"`);
    return handle;
  }

  /** Gives a view beside the editors its icon and its frame, and owns it from then on. */
  sideView(id: string, titleKey: MessageKey, icon: IconName, body: SideViewBody): WorkbenchSideView {
    const { docks } = this.#ports;
    const handle = registerWorkbenchSideView({
      dock: docks.sidePanels,
      id,
      titleKey,
      icon,
      defaultSide: 'left',
      width: this.#ports.sideBarWidth(),
      defaultWidth: this.#ports.defaultSideBarWidth(),
      persistWidth: (px) => this.#ports.persistSideBarWidth(px),
      anchors: docks.anchors,
      onShow: () => (body.onShow ? body.onShow() : body.refresh()),
    });
    handle.view.content.append(body.el);
    if (body.header) handle.view.addControls(body.header);
    this.#sideViews = [...this.#sideViews, { id, handle, body }];
    return handle;
  }

  /** Call it when another file became active, or a file was saved. */
  activeFileChanged(): void {
    if (this.bottom.isShown && this.bottom.activeTab === 'timeline') this.timeline.refresh();
  }

  /** Shows the sizes that the settings hold now. */
  applySizes(bottomPanelHeight: number): void {
    this.bottom.applyHeight(bottomPanelHeight);
    for (const { handle } of this.#sideViews) handle.view.applyWidth(this.#ports.sideBarWidth());
  }

  refreshLabels(): void {
    const { bottom, problems, outputView, timeline, pluginLogPanel, environment } = this;
    for (const part of [bottom, problems, outputView, timeline, pluginLogPanel, environment]) part?.refreshLabels();
    for (const { handle } of this.#sideViews) handle.refreshLabels();
    for (const { body } of this.#sideViews) body.refreshLabels();
    for (const view of this.#views) view.refreshLabels();
  }

  /** Call it before the docks go: the icons leave them first. */
  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    runCleanupSequence('Workbench panel cleanup', [
      ...this.#badges,
      () => this.pluginLogPanel?.dispose(),
      () => this.outputView.dispose(),
      () => this.problems.dispose(),
      () => this.#ports.output.dispose(),
      ...this.#sideViews.map(
        ({ handle }) =>
          () =>
            handle.dispose(),
      ),
      ...this.#sideViews.map(
        ({ body }) =>
          () =>
            body.dispose(),
      ),
      ...this.#views.map((view) => () => view.dispose()),
      () => this.timeline.dispose(),
      () => this.environment.dispose(),
      () => this.bottom.dispose(),
    ]);
  }

  #badge(tab: BottomPanelTabHandle, source: { onChange(listener: () => void): () => void }, count: () => number): void {
    const draw = (): void => tab.setCount(count());
    this.#badges.push(source.onChange(draw));
    draw();
  }
}
