/*
 * Puts a real GroupManager into the page of the running test and makes plain file tabs for it.
 * What the manager asks of its window goes to mocks, unless a test passes its own hook.
 */
import { onTestFinished, vi } from 'vitest';
import { element } from '../../ui/kit/element.ts';
import '../../ui/kit/styles.ts';
import '../../ui/frame/frame.css';
import type { Tab } from './contract.ts';
import { GroupManager, type GroupHooks } from './group-manager.ts';

/** An editor area that fills the page of a test. */
export function openTestGroups(hooks: Partial<GroupHooks> = {}): GroupManager {
  const container = element('div', { id: 'groups' });
  document.body.append(container);
  // Registered with the running test, so this works only inside one.
  onTestFinished(() => container.remove());
  return new GroupManager(container, {
    requestClose: vi.fn(),
    showTabMenu: vi.fn(),
    showGroupMenu: vi.fn(),
    togglePreview: vi.fn(),
    newTerminal: vi.fn(),
    activeChanged: vi.fn(),
    layoutChanged: vi.fn(),
    // A mock would answer undefined, and no two paths would ever be the same.
    samePath: (left, right) => left === right,
    ...hooks,
  });
}

export function testTab(id: string, more: Partial<Tab> = {}): Tab {
  return { id, kind: 'file', title: id, dirty: false, pane: element('div', { class: 'pane' }, id), ...more };
}
