import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { hostViewKey, type PanelSide } from '../../ui/docks/contract.ts';
import type { SidePanelDock } from '../../ui/docks/side-panel-dock.ts';
import type { IconName } from '../../ui/kit/icon.ts';
import { SideView } from './side-view.ts';

export interface WorkbenchSideViewDependencies {
  readonly dock: SidePanelDock;
  readonly id: string;
  readonly titleKey: MessageKey;
  readonly icon: IconName;
  readonly defaultSide: PanelSide;
  readonly width: number;
  readonly defaultWidth: number;
  persistWidth(px: number): void;
  readonly anchors: Readonly<Record<PanelSide, HTMLElement>>;
  readonly onShow?: (() => void) | undefined;
}

export interface WorkbenchSideView {
  readonly view: SideView;
  /** The key of its icon in the dock. */
  readonly key: string;
  side(): PanelSide;
  visible(): boolean;
  /** Opens the view for a person who asked for it. */
  reveal(): void;
  toggle(): void;
  refreshLabels(): void;
  dispose(): void;
}

/** Gives a view of the workbench an ordinary icon in the dock, which the person can order and move to either side. */
export function registerWorkbenchSideView(dependencies: WorkbenchSideViewDependencies): WorkbenchSideView {
  const { dock, id, titleKey, icon, defaultSide, anchors, onShow } = dependencies;
  const key = hostViewKey(id);
  let isDisposed = false;
  const view = new SideView({ ...dependencies, onClose: () => registration.setShown(false) });
  const registration = dock.registerHostView({
    id,
    titleKey,
    icon,
    defaultSide,
    place: (side) => view.place(side, anchors[side]),
    show() {
      view.show();
      onShow?.();
    },
    hide: () => view.hide(),
  });
  return {
    view,
    key,
    side: () => view.side,
    visible: () => view.visible,
    reveal() {
      if (!isDisposed) dock.show(key, true);
    },
    toggle() {
      if (!isDisposed) dock.toggle(key);
    },
    refreshLabels: () => view.refreshLabels(),
    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      registration.dispose();
      view.dispose();
    },
  };
}
