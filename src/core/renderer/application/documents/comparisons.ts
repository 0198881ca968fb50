import type { Text } from '@codemirror/state';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { ComputeDiff } from '../../workbench/editor/diff/diff-jobs.ts';
import { DiffPane } from '../../workbench/editor/diff/diff-pane.ts';
import { nextTabId, type GroupManager } from '../../workbench/tabs/contract.ts';
import type { TabLifecycle } from '../tabs/tab-lifecycles.ts';

export interface ComparisonPorts {
  readonly groups: GroupManager;
  readonly settings: () => SettingsSnapshot;
  readonly compute: ComputeDiff;
}

export interface ComparedText {
  readonly title: string;
  /** Read when the comparison opens and whenever its tab is shown again. */
  readonly text: () => string | Text;
}

/** The tabs in which two texts stand side by side. */
export class Comparisons {
  readonly #ports: ComparisonPorts;
  readonly #panes = new Map<string, DiffPane>();

  constructor(ports: ComparisonPorts) {
    this.#ports = ports;
  }

  open(title: string, left: ComparedText, right: ComparedText): void {
    const { compute, groups, settings } = this.#ports;
    const { fontFamily, fontSize } = settings();
    const texts = (): readonly [string, string] => [left.text().toString(), right.text().toString()];
    const [leftText, rightText] = texts();
    const pane = new DiffPane(
      {
        leftText,
        rightText,
        leftTitle: left.title,
        rightTitle: right.title,
        fontFamily,
        fontSize,
        ...layoutOf(settings()),
      },
      compute,
    );
    const id = nextTabId();
    this.#panes.set(id, pane);
    groups.active.tabManager.addTab({
      id,
      kind: 'diff',
      title,
      dirty: false,
      pane: pane.el,
      onVisibilityChanged(visible) {
        if (!visible) return;
        pane.update(...texts());
        pane.onShow();
      },
    });
  }

  applySettings(): void {
    const settings = this.#ports.settings();
    for (const pane of this.#panes.values()) {
      pane.applyFont(settings.fontFamily, settings.fontSize);
      pane.applyLayout(layoutOf(settings));
    }
  }

  refreshLabels(): void {
    for (const pane of this.#panes.values()) pane.refreshLabels();
  }

  /** Comparisons are gone with their window. */
  lifecycle(): TabLifecycle {
    return {
      kind: 'diff',
      inputFor: () => undefined,
      restore: () => undefined,
      isDirty: () => false,
      save: async () => false,
      focus: (tab) => this.#ports.groups.activateTab(tab.id),
      onClosed: (tab) => this.#close(tab.id),
    };
  }

  dispose(): void {
    for (const tabId of this.#panes.keys()) this.#close(tabId);
  }

  #close(tabId: string): void {
    this.#panes.get(tabId)?.dispose();
    this.#panes.delete(tabId);
  }
}

function layoutOf(settings: SettingsSnapshot): {
  readonly sideBySide: boolean;
  readonly ignoreTrimWhitespace: boolean;
} {
  return {
    sideBySide: settings['diff.renderSideBySide'],
    ignoreTrimWhitespace: settings['diff.ignoreTrimWhitespace'],
  };
}
