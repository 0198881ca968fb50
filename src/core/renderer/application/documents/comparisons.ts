import type { Text } from '@codemirror/state';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { ComputeDiff } from '../../workbench/editor/diff/diff-jobs.ts';
import { DiffPane } from '../../workbench/editor/diff/diff-pane.ts';
import { nextTabId, type GroupManager } from '../../workbench/tabs/contract.ts';
import type { TabLifecycle } from '../tabs/tab-lifecycles.ts';

/** A pause in typing after which a comparison in sight follows it. */
const REFRESH_DELAY_MS = 300;

export interface ComparisonPorts {
  readonly clock: Clock;
  readonly groups: GroupManager;
  readonly settings: () => SettingsSnapshot;
  readonly compute: ComputeDiff;
  /** Shows all comparisons in two columns, or in one. */
  readonly setSideBySide?: ((sideBySide: boolean) => void) | undefined;
}

export interface ComparedText {
  readonly title: string;
  /** Read when the comparison opens and whenever its tab is shown again. Undefined once there is no newer text. */
  readonly text: () => string | Text | undefined;
  readonly filePath?: string | undefined;
  /** Whether the text is none since its file was deleted. */
  readonly isGone?: (() => boolean) | undefined;
  /** Looks for newer text on disk. Called when the comparison comes back into sight, and when its file changed; never rejects. */
  readonly reload?: (() => Promise<void>) | undefined;
}

interface ComparisonInSight {
  readonly sides: readonly ComparedText[];
  readonly refresh: () => void;
}

/** The tabs in which two texts stand side by side. */
export class Comparisons {
  readonly #ports: ComparisonPorts;
  readonly #panes = new Map<string, DiffPane>();
  /** By their tabs. */
  readonly #inSight = new Map<string, ComparisonInSight>();
  #cancelRefresh = (): void => {};

  constructor(ports: ComparisonPorts) {
    this.#ports = ports;
  }

  /** `sourceTabId` names the document whose own versions are compared. */
  open(title: string, left: ComparedText, right: ComparedText, sourceTabId?: string): void {
    const { compute, groups, setSideBySide, settings } = this.#ports;
    const { fontFamily, fontSize } = settings();
    let [leftText, rightText] = ['', ''];
    const readTexts = (): void => {
      leftText = left.text()?.toString() ?? leftText;
      rightText = right.text()?.toString() ?? rightText;
    };
    readTexts();
    const pane = new DiffPane(
      {
        leftText,
        rightText,
        titles: [titleOf(left), titleOf(right)],
        fontFamily,
        fontSize,
        ...layoutOf(settings()),
        switchLayout: setSideBySide && (() => setSideBySide(!settings()['diff.renderSideBySide'])),
      },
      compute,
    );
    const refresh = (): void => {
      readTexts();
      pane.setTitles([titleOf(left), titleOf(right)]);
      pane.update(leftText, rightText);
    };
    let wasInSight = false;
    const id = nextTabId();
    this.#panes.set(id, pane);
    groups.active.tabManager.addTab({
      id,
      kind: 'diff',
      sourceTabId,
      title,
      dirty: false,
      pane: pane.el,
      onVisibilityChanged: (visible) => {
        this.#inSight.delete(id);
        if (!visible) return;
        this.#inSight.set(id, { sides: [left, right], refresh });
        refresh();
        pane.onShow();
        if (wasInSight) void Promise.all([left.reload?.(), right.reload?.()]).then(refresh);
        wasInSight = true;
      },
    });
    void pane.revealFirstBlock();
  }

  /** The text of some document changed. Called within keystrokes. */
  textChanged(): void {
    if (this.#inSight.size === 0) return;
    this.#cancelRefresh();
    this.#cancelRefresh = this.#ports.clock.after(REFRESH_DELAY_MS, () => {
      for (const { refresh } of this.#inSight.values()) refresh();
    });
  }

  /** Files may have changed on disk. */
  filesChanged(hasChanged: (path: string) => boolean): void {
    for (const { sides, refresh } of this.#inSight.values()) {
      const changed = sides.filter(({ filePath }) => filePath !== undefined && hasChanged(filePath));
      if (changed.length > 0) void Promise.all(changed.map(async (side) => side.reload?.())).then(refresh);
    }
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
    this.#cancelRefresh();
    for (const tabId of this.#panes.keys()) this.#close(tabId);
  }

  #close(tabId: string): void {
    this.#inSight.delete(tabId);
    this.#panes.get(tabId)?.dispose();
    this.#panes.delete(tabId);
  }
}

function titleOf({ title, isGone }: ComparedText): string {
  return isGone?.() ? t('tabs.removedOnDisk', { title }) : title;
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
