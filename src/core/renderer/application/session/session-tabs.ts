import type { PluginViewLayoutEntry } from '#contracts/plugin-api/views/layout.ts';
import { FILE_ENCODINGS, type FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { SessionSnapshot, SessionTab } from '#contracts/shared/workspace/session.ts';
import type { EditorInput, TabLifecycles } from '../tabs/tab-lifecycles.ts';
import type { EditorGroup, GroupManager, Tab } from '../../workbench/tabs/contract.ts';
import type { OpenTab } from './session-controller.ts';

/** The open tabs that a session keeps, group by group. */
export function openTabsOf(groups: GroupManager, lifecycles: TabLifecycles): readonly OpenTab[] {
  return groups.groups.flatMap((group, index) =>
    group.tabManager.all().flatMap((tab): OpenTab[] => {
      const input = lifecycles.inputFor(tab);
      if (!input || input.state.view) return [];
      const { key } = input.identity;
      const { cursorLine, cursorColumn, unsaved, draft } = input.state;
      return [
        {
          tabId: tab.id,
          kind: key === null ? 'untitled' : 'file',
          ...(key === null ? {} : { path: key }),
          title: tab.title,
          group: index,
          active: group.tabManager.active === tab,
          ...(cursorLine === undefined ? {} : { cursorLine }),
          ...(cursorColumn === undefined ? {} : { cursorColumn }),
          unsaved,
          unread: draft,
        },
      ];
    }),
  );
}

/** The groups that hold no tab at all: one whose tabs no session keeps is not meant to come back empty. */
export function emptyGroupsOf({ groups }: GroupManager): readonly number[] {
  return groups.flatMap(({ tabManager }, index) => (tabManager.all().length === 0 ? [index] : []));
}

/**
 * Opens the tabs of a snapshot and shows those that were shown. All of them are there when this returns; their
 * documents are read as somebody looks at them. Answers how many came back.
 */
export function restoreSessionTabs(
  snapshot: SessionSnapshot,
  folder: string | null,
  groups: GroupManager,
  lifecycles: TabLifecycles,
): number {
  groups.awaitTabs(new Map());
  if (snapshot.layout !== undefined) groups.restoreLayout(snapshot.layout);
  const { groups: places, active } = groups;
  const openBefore = groups.allTabs();
  // Where several windows worked in the project, one may have had a file only open that another had unsaved.
  const unsaved = new Set(snapshot.tabs.flatMap(({ path, draft }) => (draft && path) ?? []));
  const hasOtherTab = (path: string): boolean =>
    unsaved.has(path) || openBefore.some(({ tab }) => groups.showsFile(tab, path));
  const shown = new Map<EditorGroup, Tab>();
  let count = 0;
  for (const entry of snapshot.tabs) {
    const { path, draft } = entry;
    if (path !== undefined && !draft && hasOtherTab(path)) continue;
    const group = places[entry.group] ?? active;
    const tab = lifecycles.restore(inputOf(entry, folder), group);
    if (!tab) continue;
    count += 1;
    if (entry.active || !shown.has(group)) shown.set(group, tab);
  }
  // Without any tab there is nothing to divide.
  const awaited = new Map([...places.entries()].filter(([index]) => hasPluginTab(snapshot, index)));
  const empty = new Set(count + awaited.size > 0 ? snapshot.emptyGroups?.map((index) => places[index]) : []);
  for (const group of awaited.values()) empty.add(group);
  groups.awaitTabs(awaited);
  const front = places[snapshot.activeGroup];
  if (front && (shown.has(front) || empty.has(front))) groups.setActive(front);
  for (const [group, tab] of shown) if (!group.tabManager.active) group.tabManager.activate(tab.id, true, false);
  for (const group of places) if (!empty.has(group)) groups.closeGroup(group);
  return count;
}

/** The host has judged the entries. */
function hasPluginTab({ pluginViews = [] }: SessionSnapshot, index: number): boolean {
  return (pluginViews as readonly PluginViewLayoutEntry[]).some(({ group }) => group === index);
}

function inputOf({ path, title, cursorLine, cursorColumn, draft }: SessionTab, folder: string | null): EditorInput {
  const index = /\d+$/.exec(title);
  return {
    identity: { kind: 'file', key: path ?? null },
    state: {
      cursorLine,
      cursorColumn,
      draft: draft && { ...draft, encoding: knownEncoding(draft.encoding), folder },
      untitledIndex: path === undefined && index ? Number(index[0]) : undefined,
    },
  };
}

function knownEncoding(encoding: string): FileEncoding {
  return FILE_ENCODINGS.find((known) => known === encoding) ?? 'utf8';
}
