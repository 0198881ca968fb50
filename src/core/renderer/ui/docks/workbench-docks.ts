import type { SettingsPatch, SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { Skeleton } from '../skeleton.ts';
import type { PanelSide, UnboundPanel } from './contract.ts';
import { registerExplorerView, type ExplorerPanel, type ExplorerView } from './explorer-view.ts';
import { MIN_RIGHTPANEL_PX, MIN_SIDEBAR_PX } from './limits.ts';
import { installPanelResizer, type PanelResizer } from './panel-resizer.ts';
import { SidePanelDock } from './side-panel-dock.ts';

const ORDER_KEYS = { left: 'leftPanelOrder', right: 'panelOrder' } as const;

type WidthKey = 'sidebarWidth' | 'leftPanelWidth' | 'rightPanelWidth';
export type DockSettings = Pick<SettingsSnapshot, WidthKey | 'leftPanelOrder' | 'panelOrder'>;

export interface WorkbenchDockPorts {
  /** The settings in force. */
  settings(): DockSettings;
  /** What holds where nobody chose anything. */
  defaults(): DockSettings;
  /** Stores a patch with the project. The page shows it already. */
  persist(patch: SettingsPatch): void;
  readonly sidebar: ExplorerPanel;
  /** Starts the plugin of a panel that is opened before the plugin runs. */
  activatePanel(panel: UnboundPanel): unknown;
}

export interface WorkbenchDocks {
  readonly sidePanels: SidePanelDock;
  readonly explorerView: ExplorerView;
  /** The elements before which a view of the workbench stands on each side. */
  readonly anchors: Readonly<Record<PanelSide, HTMLElement>>;
  /** Shows the widths and the arrangement that the settings hold now. */
  applySettings(): void;
  dispose(): void;
}

/** The docks at both edges, with the explorer among their views and widths that a person sets. */
export function createWorkbenchDockComposition(page: Skeleton, ports: WorkbenchDockPorts): WorkbenchDocks {
  const { docks, explorer } = page;
  const anchors = { left: docks.left.panel, right: docks.right.bar };
  const sidePanels = new SidePanelDock(docks, {
    order: {
      get: (side) => ports.settings()[ORDER_KEYS[side]],
      set: ({ left, right }) =>
        ports.persist({ ...(left && { leftPanelOrder: left }), ...(right && { panelOrder: right }) }),
    },
    activate: (panel) => ports.activatePanel(panel),
  });
  const { sidebar } = ports;
  const explorerView = registerExplorerView({
    dock: sidePanels,
    sidebar,
    panel: explorer.panel,
    anchors,
  });

  const resizer = (
    key: WidthKey,
    elements: { readonly panel: HTMLElement; readonly resizer: HTMLElement },
    minPx: number,
    fromRight: () => boolean,
  ): readonly [WidthKey, PanelResizer] => {
    const { panel, resizer: handle } = elements;
    const defaultPx = (): number => ports.defaults()[key];
    const persist = (px: number): void => ports.persist({ [key]: px });
    return [key, installPanelResizer({ panel, resizer: handle, minPx, fromRight, defaultPx, persist })];
  };
  const resizers = [
    resizer('sidebarWidth', explorer, MIN_SIDEBAR_PX, () => explorerView.side() === 'right'),
    resizer('leftPanelWidth', docks.left, MIN_RIGHTPANEL_PX, () => false),
    resizer('rightPanelWidth', docks.right, MIN_RIGHTPANEL_PX, () => true),
  ];
  const applyWidths = (): void => {
    for (const [key, { apply }] of resizers) apply(ports.settings()[key]);
  };
  applyWidths();

  return {
    sidePanels,
    explorerView,
    anchors,
    applySettings() {
      applyWidths();
      sidePanels.reloadOrder();
    },
    dispose() {
      for (const [, { dispose }] of resizers) dispose();
      explorerView.dispose();
      sidePanels.dispose();
    },
  };
}
