import type { SettingsPatch, SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { WorkbenchPanelRegistry, type PanelRegistryPorts } from './panel-registry.ts';
import { BottomPanel } from '../../ui/panels/bottom-panel.ts';
import type { Skeleton } from '../../ui/skeleton.ts';
import {
  createWorkbenchDockComposition,
  type WorkbenchDockPorts,
  type WorkbenchDocks,
} from '../../ui/docks/workbench-docks.ts';

type Settings = ReturnType<WorkbenchDockPorts['settings']> & Pick<SettingsSnapshot, 'bottomPanelHeight'>;

export interface DocksPorts
  extends
    Omit<WorkbenchDockPorts, 'settings' | 'defaults'>,
    Pick<PanelRegistryPorts, 'problemStore' | 'problems' | 'output' | 'timeline' | 'journal' | 'pluginLog'> {
  /** The settings in force. */
  settings(): Settings;
  /** What holds where nobody chose anything. */
  defaults(): Settings;
  /** Stores sizes and the order of icons with the project; the page shows them already. */
  persist(patch: SettingsPatch): void;
  /** The bottom panel opened, closed, or shows another view. */
  bottomChanged(): void;
}

/** `applySettings` takes over the sizes of all panels too. */
export interface Docks extends WorkbenchDocks {
  readonly panels: WorkbenchPanelRegistry;
  /** Call it when the language changed. */
  refreshLabels(): void;
}

/** The panels at three edges of the window with the workbench's own views. */
export function composeDocks(page: Skeleton, ports: DocksPorts): Docks {
  const { settings, defaults, persist } = ports;
  const docks = createWorkbenchDockComposition(page, ports);
  const bottom = new BottomPanel(page.bottomPanel, {
    defaultHeight: () => defaults().bottomPanelHeight,
    persistHeight: (px) => persist({ bottomPanelHeight: px }),
    changed: () => ports.bottomChanged(),
  });
  const panels = new WorkbenchPanelRegistry({
    ...ports,
    bottom,
    docks,
    sideBarWidth: () => settings().sidebarWidth,
    defaultSideBarWidth: () => defaults().sidebarWidth,
    persistSideBarWidth: (px) => persist({ sidebarWidth: px }),
  });
  panels.applySizes(settings().bottomPanelHeight);
  return {
    ...docks,
    panels,
    applySettings() {
      docks.applySettings();
      panels.applySizes(settings().bottomPanelHeight);
    },
    refreshLabels() {
      docks.sidePanels.refreshLabels();
      panels.refreshLabels();
    },
    dispose() {
      panels.dispose();
      docks.dispose();
    },
  };
}
