/** The automations of a project and of the person, sound or not, as they stand in their folders. */
import { realpathSync, type Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';

import { AGENT_AUTOMATION_LIMITS as LIMITS } from '#contracts/plugin-api/agents/automations/limits.ts';
import type { AgentAutomationScope } from '#contracts/plugin-api/agents/automations/records.ts';
import type { AgentAutomationView } from '#contracts/plugin-api/agents/automations/views.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { noneIfMissing } from '../../filesystem/file-errors.ts';
import { openAuthorizedReadFile } from '../../filesystem/reads/authorized-open.ts';
import { readFileHandleChunksBounded } from '../../filesystem/reads/bounded-read.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import { declaredAutomationTitle, parseAgentAutomation } from './document.ts';

/**
 * Lists the project's folder and then the personal one, and turns each document into a view that
 * is either disabled with its parsed definition or invalid with a reason code. One document's
 * failure is caught in readView, so it becomes an entry of its own and the rest of the folder is
 * still read. Nothing is kept between calls, so each call reads the disk again. A sound document
 * gets no status but "disabled" here; whether it is enabled is laid over the view by the host.
 */
const SUFFIX = '.md';
/**
 * Only a message of this shape is passed on as a reason. Other messages, such as a file system
 * error with a path in it, give way to a general code.
 */
const REFUSAL = /^automation_[a-z_]+$/;

export interface AgentAutomationEntry {
  /**
   * Project key and view id, such as "p1:project:nightly" for nightly.md in the folder of project
   * p1. It keeps one personal document apart in two projects.
   */
  readonly key: string;
  readonly projectKey: string;
  readonly root: string;
  readonly view: AgentAutomationView;
}

interface AutomationFolder {
  readonly scope: AgentAutomationScope;
  readonly directory: string;
  /** Real paths must lie within all of these. */
  readonly bounds: readonly string[];
}

/** Rejects only where a folder is there but can't be listed. */
export async function readAgentAutomationCatalog(
  projectKey: string,
  root: string,
  personalDirectory: string,
): Promise<AgentAutomationEntry[]> {
  const ofProject = path.join(root, '.vorn', 'automations');
  // The root is a bound too, because the automations folder may itself be a link. A file in it
  // would lie within the real folder, yet outside the real root.
  const folders: AutomationFolder[] = [
    { scope: 'project', directory: ofProject, bounds: [ofProject, root] },
    { scope: 'personal', directory: personalDirectory, bounds: [personalDirectory] },
  ];
  const views: AgentAutomationView[] = [];
  for (const folder of folders) views.push(...(await readFolder(folder)));
  return views.map((view) => ({ key: `${projectKey}:${view.id}`, projectKey, root, view }));
}

async function readFolder(folder: AutomationFolder): Promise<AgentAutomationView[]> {
  const { scope, directory } = folder;
  const documents = (await listed(directory)).filter(({ name }) => name.endsWith(SUFFIX));
  // Too many documents give a single invalid entry in place of the list, before one is opened. The
  // count goes by name, so a folder called x.md adds to it.
  if (documents.length > LIMITS.filesPerScope) {
    const reason = 'automation_catalog_budget';
    return [{ id: `${scope}:budget`, scope, title: t('ai.automations'), status: 'invalid', reason }];
  }
  documents.sort((left, right) => left.name.localeCompare(right.name));
  const views: AgentAutomationView[] = [];
  for (const document of documents) views.push(await readView(folder, document));
  return views;
}

function listed(directory: string): Promise<Dirent[]> {
  return readdir(directory, { withFileTypes: true }).catch(noneIfMissing);
}

async function readView(folder: AutomationFolder, document: Dirent): Promise<AgentAutomationView> {
  const { scope } = folder;
  const name = document.name.slice(0, -SUFFIX.length);
  const id = `${scope}:${name}`;
  let source: string | null = null;
  try {
    // A Dirent describes the entry itself, so a symbolic link is refused here even if it leads to
    // a regular file.
    if (!document.isFile()) throw new Error('automation_file_not_regular');
    source = await readDocument(folder, document.name);
    const automation = parseAgentAutomation(name, scope, source);
    return { id, scope, title: automation.title, status: 'disabled', automation, digest: automation.digest };
  } catch (error) {
    const message = error instanceof Error ? error.message : '';
    const reason = REFUSAL.test(message) ? message : 'automation_file_unreadable';
    // The source is null if reading failed. Otherwise the person can still recognise a broken
    // document by the title it declares.
    const title = (source === null ? null : declaredAutomationTitle(source)) ?? name;
    return { id, scope, title, status: 'invalid', reason };
  }
}

async function readDocument({ directory, bounds }: AutomationFolder, name: string): Promise<string> {
  const authorize = (requested: string): string => {
    const real = realpathSync(requested);
    // Both sides are resolved, since a bound may itself be reached through a link and would then
    // not match the file's real path.
    if (bounds.every((bound) => isInsideFsPath(real, realpathSync(bound)))) return real;
    throw new Error('automation_path_outside_scope');
  };
  const { handle } = await openAuthorizedReadFile(path.join(directory, name), authorize);
  try {
    // The chunks are joined before decoding, so that a character whose bytes fall into two chunks
    // comes out whole.
    return Buffer.concat(await readFileHandleChunksBounded(handle, LIMITS.fileBytes)).toString('utf8');
  } finally {
    await handle.close();
  }
}
