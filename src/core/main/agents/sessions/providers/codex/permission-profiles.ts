/*
 * Gathers the permission profiles that Codex lists page by page, and hands them on with the state
 * in force as one catalogue. The list passes through capture, which keeps the cursor to ask for
 * next and publishes after the last page; a page that breaks a limit empties the list instead. The
 * state in force comes apart from the list, through resolved or acknowledged, and may be published
 * before the list is complete. A choice is judged by the catalogue last published, not by rows
 * still being gathered.
 */
import {
  agentPermissionAccepts,
  agentPermissionCatalogue,
  type AgentPermissionCatalogue,
} from '#contracts/shared/ai-tasks/permissions.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { recordIn } from '../records.ts';

const MAX_PAGES = 4;
const MAX_ROWS = 64;

export interface CodexPermissionProfiles {
  readonly complete: boolean;
  /** Of the next page. */
  readonly cursor: string | null;
  /** Nothing of the list can be trusted, so that no profile can be chosen. */
  refuse(): void;
  capture(page: unknown): void;
  /** Takes the state in force from a thread's reply. */
  resolved(result: unknown): void;
  accepts(value: string): boolean;
  acknowledged(value: string): void;
}

export function createCodexPermissionProfiles(
  changed: (catalogue: AgentPermissionCatalogue) => void,
): CodexPermissionProfiles {
  let rows: unknown[] = [];
  let current: string | null = null;
  let currentLabel: string | null = null;
  let cursor: string | null = null;
  let pages = 0;
  let isComplete = false;
  let published: AgentPermissionCatalogue | null = null;
  const seenCursors = new Set<string>();

  const catalogueOf = (): AgentPermissionCatalogue | null =>
    agentPermissionCatalogue({
      id: 'permissions',
      name: 'Permissions',
      current,
      ...(currentLabel !== null && { currentLabel }),
      options: rows,
    });

  function publish(): void {
    const catalogue = catalogueOf();
    if (!catalogue) return;
    published = catalogue;
    changed(catalogue);
  }

  function refuse(): void {
    rows = [];
    cursor = null;
    isComplete = true;
    publish();
  }

  return {
    get complete() {
      return isComplete;
    },
    get cursor() {
      return cursor;
    },
    refuse,
    capture(page) {
      const { data, nextCursor = null } = isRecord(page) ? page : {};
      pages += 1;
      // With 60 rows held, a page of 5 makes 65 and is refused, as is a fifth page. A cursor seen
      // before is refused because following it would go round in a circle.
      const fits =
        Array.isArray(data) &&
        pages <= MAX_PAGES &&
        rows.length + data.length <= MAX_ROWS &&
        (nextCursor === null || (typeof nextCursor === 'string' && !seenCursors.has(nextCursor)));
      if (!fits) return refuse();
      const added = data.map((row: unknown) => {
        const { id, name, description = null, allowed } = isRecord(row) ? row : {};
        return { value: id, label: name ?? id, description, allowed };
      });
      rows = [...rows, ...added];
      // The rows are tried after each page, so that a list that makes no catalogue is given up
      // before more of it is asked for.
      if (!catalogueOf()) return refuse();
      cursor = nextCursor as string | null;
      if (cursor !== null) return void seenCursors.add(cursor);
      isComplete = true;
      publish();
    },
    resolved(result) {
      const id = recordIn(result, 'activePermissionProfile')?.['id'];
      if (typeof id === 'string') {
        current = id;
        currentLabel = null;
        return publish();
      }
      if (!isRecord(result)) return;
      // Without a named profile, the approval policy and the type of the sandbox make up the
      // label. Either may be missing.
      const parts = [result['approvalPolicy'], recordIn(result, 'sandbox')?.['type']];
      const label = parts.filter((part) => typeof part === 'string' && part !== '').join(' · ');
      currentLabel = label === '' ? null : label;
      if (currentLabel !== null) publish();
    },
    accepts: (value) => agentPermissionAccepts(published, value),
    acknowledged(value) {
      current = value;
      currentLabel = null;
      publish();
    },
  };
}
