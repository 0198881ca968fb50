import type { PluginViewLayoutEntry } from '#contracts/plugin-api/views/layout.ts';
import type { TabLifecycle } from './tab-lifecycles.ts';

export interface PluginTabLifecyclePorts {
  readonly viewForTab: (tabId: string) => PluginViewLayoutEntry | undefined;
  /** The plugin opens the tab itself, perhaps later. */
  readonly restoreView: (entry: PluginViewLayoutEntry) => unknown;
}

/** A plugin's tab has no file to save to, and its plugin host asks the questions of its close. */
export function createPluginTabLifecycle({ viewForTab, restoreView }: PluginTabLifecyclePorts): TabLifecycle {
  return {
    kind: 'plugin',
    inputFor(tab) {
      const view = viewForTab(tab.id);
      return view && { identity: { kind: 'plugin', key: view.record.recordId }, state: { view } };
    },
    restore({ identity, state: { view } }) {
      if (view?.record.recordId === identity.key) restoreView(view);
      return undefined;
    },
    isDirty: (tab) => tab.dirty,
    save: async () => true,
    focus: () => false,
  };
}
