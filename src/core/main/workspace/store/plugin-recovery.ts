/** How the unsaved texts of plugins' documents pass through a session save, whichever window sends them. */
import path from 'node:path';
import { type PluginDocumentAddress, pluginDocumentBufferKey } from '#contracts/plugin-api/views/documents/address.ts';
import {
  pluginDocumentRecoveryCollectionsIssue,
  type PluginDocumentRecoveryRecord,
} from '#contracts/plugin-api/views/documents/recovery.ts';
import { validSessionDocumentRemovals } from '#contracts/plugin-api/views/documents/removals.ts';
import { pluginDocumentProjectSessionId } from '#contracts/plugin-api/views/ids.ts';
import type { PluginViewLayoutEntry } from '#contracts/plugin-api/views/layout.ts';
import type { OwnedSessionLists, SessionSnapshot } from '#contracts/shared/workspace/session.ts';
import { mergeOwnedLists } from './owned-lists.ts';
import { readUninstallMarker, type UninstallMarker } from './uninstall-decisions.ts';

type Records = readonly PluginDocumentRecoveryRecord[];

export interface RecoveryLists {
  readonly active: Records;
  readonly retained: Records;
}

/** Of a session that has been through `sanitizeSession`. */
export function recoveryListsOf(session: OwnedSessionLists | null): RecoveryLists {
  const { pluginDocuments = [], pluginDocumentRetained = [] } = session ?? {};
  return { active: pluginDocuments as Records, retained: pluginDocumentRetained as Records };
}

export function recoveryRecordsOf(session: OwnedSessionLists | null): Records {
  const { active, retained } = recoveryListsOf(session);
  return [...active, ...retained];
}

/** Takes the snapshot as it was sent: what sanitising leaves out must not pass for saved. */
export function assertSentPluginRecovery(sent: SessionSnapshot, folder: string | null): void {
  const project = pluginDocumentProjectSessionId(folder);
  const issue = pluginDocumentRecoveryCollectionsIssue(sent.pluginDocuments, sent.pluginDocumentRetained, project);
  if (issue) throw new Error(`document_recovery_quota_exceeded: ${issue}`);
  const removals = [sent.pluginDocumentRemoved, sent.pluginDocumentRetainedRemoved];
  if (!removals.every((rows) => validSessionDocumentRemovals(rows, project))) {
    throw new Error('document_slot_malformed: a removal is no address of this project');
  }
}

/** Nobody adds to, changes or revives the data of a removed installation; what was kept is carried along unchanged. */
export function assertPluginDocumentInstallationsWritable(
  workspacesRoot: string,
  incoming: OwnedSessionLists,
  previous: OwnedSessionLists | null,
): void {
  const decisionOf = decisionReader(workspacesRoot);
  const { active, retained } = recoveryListsOf(incoming);
  const stored = byKey(recoveryListsOf(previous).retained);
  const isCarriedAlong = (record: PluginDocumentRecoveryRecord): boolean =>
    decisionOf(record.installationId)?.choice === 'retain' &&
    JSON.stringify(stored.get(pluginDocumentBufferKey(record))) === JSON.stringify(record);
  if (
    active.some(({ installationId }) => decisionOf(installationId)) ||
    viewsOf(incoming).some(({ installation }) => decisionOf(installation)) ||
    retained.some((record) => decisionOf(record.installationId) && !isCarriedAlong(record))
  ) {
    throw new Error('document_recovery_foreign_installation');
  }
}

/** The session to store. A window only ever removes the records that it names. */
export function mergePluginRecovery<Session extends SessionSnapshot>(
  workspacesRoot: string,
  previous: OwnedSessionLists | null,
  incoming: Session,
): Session {
  assertPluginDocumentInstallationsWritable(workspacesRoot, incoming, previous);
  const [stored, sent] = [recoveryListsOf(previous), recoveryListsOf(incoming)];
  const pluginDocuments = mergeRecords(stored.active, sent.active, incoming.pluginDocumentRemoved);
  const pluginDocumentRetained = mergeRecords(stored.retained, sent.retained, incoming.pluginDocumentRetainedRemoved);
  const project = pluginDocumentProjectSessionId(incoming.folders[0] ?? null);
  const issue = pluginDocumentRecoveryCollectionsIssue(pluginDocuments, pluginDocumentRetained, project);
  if (issue) throw new Error(`document_recovery_quota_exceeded: ${issue}`);
  return mergeOwnedLists({ ...incoming, pluginDocuments, pluginDocumentRetained }, previous);
}

/** The session to store when its plugin lists were refused: the person's own tabs must not suffer for them. */
export function withStoredPluginLists<Session extends SessionSnapshot>(
  previous: OwnedSessionLists | null,
  incoming: Session,
): Session {
  const { pluginViews = [], pluginDocuments = [], pluginDocumentRetained = [] } = previous ?? {};
  return mergeOwnedLists({ ...incoming, pluginViews, pluginDocuments, pluginDocumentRetained }, previous);
}

/** A window that got the tabs of a removed installation would send them back, and have every save refused. */
export function withoutRemovedPluginViews<Session extends OwnedSessionLists>(
  workspacesRoot: string,
  session: Session,
): Session {
  if (!session.pluginViews) return session;
  const decisionOf = decisionReader(workspacesRoot);
  try {
    return { ...session, pluginViews: viewsOf(session).filter(({ installation }) => !decisionOf(installation)) };
  } catch {
    // The next save reports the marker that can't be read.
    return session;
  }
}

function mergeRecords(stored: Records, sent: Records, removed: readonly unknown[] = []): Records {
  const merged = byKey(stored);
  for (const address of removed) merged.delete(pluginDocumentBufferKey(address as PluginDocumentAddress));
  for (const record of sent) {
    const key = pluginDocumentBufferKey(record);
    const held = merged.get(key);
    if (held && held.revision > record.revision) continue;
    if (held?.revision === record.revision && held.text !== record.text) {
      throw new Error('document_revision_conflict: windows supplied different text at one revision');
    }
    merged.set(key, record);
  }
  return [...merged.values()];
}

function byKey(records: Records): Map<string, PluginDocumentRecoveryRecord> {
  return new Map(records.map((record) => [pluginDocumentBufferKey(record), record]));
}

function viewsOf({ pluginViews = [] }: OwnedSessionLists): readonly PluginViewLayoutEntry[] {
  return pluginViews as readonly PluginViewLayoutEntry[];
}

/** Reads each installation's marker once. */
function decisionReader(workspacesRoot: string): (installationId: string) => UninstallMarker | null {
  const known = new Map<string, UninstallMarker | null>();
  return (installationId) => {
    if (!known.has(installationId)) {
      known.set(installationId, readUninstallMarker(path.dirname(workspacesRoot), installationId));
    }
    return known.get(installationId) ?? null;
  };
}
