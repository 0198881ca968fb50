import type { Tabs } from '../application/tabs/compose-tabs.ts';
import { hostViewKey } from '../ui/docks/contract.ts';
import type { Skeleton } from '../ui/skeleton.ts';
import type { Panels } from './compose-panels.ts';

export interface ExplorerTogglePorts {
  readonly explorer: Pick<Skeleton['explorer'], 'panel' | 'tree'>;
  readonly docks: Pick<Panels, 'sidePanels'>;
  readonly tabs: Pick<Tabs, 'groups'>;
}

/** Shows the explorer and gives it the keyboard, or hides it and gives the keyboard back to the text. */
export function toggleExplorer({ explorer: { panel, tree }, docks, tabs }: ExplorerTogglePorts): void {
  const hadFocus = panel.contains(document.activeElement);
  docks.sidePanels.toggle(hostViewKey('explorer'));
  // Without a folder there is no tree but a button that opens one.
  if (panel.checkVisibility()) (tree.tabIndex < 0 ? tree.querySelector('button') : tree)?.focus();
  else if (hadFocus) tabs.groups.activeTab?.onActivate?.(true);
}
