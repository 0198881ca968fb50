import type { HostViewHandle, PanelSide } from './contract.ts';
import type { SidePanelDock } from './side-panel-dock.ts';

/** The explorer, as the dock shows and hides it. */
export interface ExplorerPanel {
  show(): void;
  hide(): void;
  /** Answers whether a search stood in place of the tree. */
  hideSearchPanel(): boolean;
}

export interface ExplorerViewDependencies {
  readonly dock: SidePanelDock;
  readonly sidebar: ExplorerPanel;
  /** The explorer's element. */
  readonly panel: HTMLElement;
  /** The elements before which the panel stands on each side. */
  readonly anchors: Readonly<Record<PanelSide, HTMLElement>>;
}

export interface ExplorerView extends HostViewHandle {
  side(): PanelSide;
}

/** Gives the explorer an icon like any other view, on either side. */
export function registerExplorerView(dependencies: ExplorerViewDependencies): ExplorerView {
  const { dock, sidebar, panel, anchors } = dependencies;
  let current: PanelSide = 'left';
  const handle = dock.registerHostView({
    id: 'explorer',
    titleKey: 'sidebar.title',
    icon: 'files',
    defaultSide: 'left',
    place(side) {
      current = side;
      anchors[side].before(panel);
      panel.classList.toggle('on-right', side === 'right');
    },
    show: () => sidebar.show(),
    hide: () => sidebar.hide(),
    uncover: () => sidebar.hideSearchPanel(),
  });
  return {
    side: () => current,
    setShown: (visible) => handle.setShown(visible),
    dispose: () => handle.dispose(),
  };
}
