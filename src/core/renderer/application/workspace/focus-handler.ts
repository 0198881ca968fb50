/** What the focus of a group needs to know of its tab. */
export interface FocusedTab {
  readonly kind: string;
  readonly filePath?: string | undefined;
}

export interface FocusedGroup {
  readonly active: FocusedTab | null | undefined;
}

export interface WorkbenchFocusPorts<Group extends FocusedGroup> {
  setActive(group: Group): void;
  updateStatus(): void;
  /** False while a person does not want the explorer to follow the tabs. */
  readonly autoReveal?: (() => boolean) | undefined;
  runBackground(label: string, operation: () => Promise<unknown>): void;
  revealPath(path: string): Promise<unknown>;
}

/** What happens when a group of tabs, or one tab of it, takes the focus. */
export function createWorkbenchFocusHandler<Group extends FocusedGroup>(
  ports: WorkbenchFocusPorts<Group>,
): (group: Group, tab?: FocusedTab | null) => void {
  return (group, tab = group.active) => {
    ports.setActive(group);
    ports.updateStatus();
    const path = tab?.kind === 'file' ? tab.filePath : undefined;
    if (!path || ports.autoReveal?.() === false) return;
    ports.runBackground('reveal active file in tree', () => ports.revealPath(path));
  };
}
