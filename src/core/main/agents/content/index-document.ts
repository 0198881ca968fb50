/** The one document that names every blob of the content store. */
import {
  AgentTaskContentError,
  AI_TASK_CONTENT_LIMITS as LIMITS,
  isTaskContentBlobId,
  isTaskContentDigest,
  isTaskContentDisplayName,
  isTaskContentMediaType,
} from '#contracts/shared/ai-tasks/content.ts';
import { isAgentTaskId } from '#contracts/shared/ai-tasks/values.ts';
import { hasOnlyKeys, isRecord } from '#contracts/shared/records/members.ts';
import { nullable, optional, shape, wholeNumber, type Tested } from '#contracts/shared/records/shapes.ts';

export const CONTENT_INDEX_FORMAT = 'agent-task-content@1';

/** Of an owner's task in a project; also the name of its blobs' directory. */
export function isContentNamespace(value: unknown): value is string {
  return isAgentTaskId(value) && value !== '__proto__';
}

const isEntry = shape({
  blobId: isTaskContentBlobId,
  digest: isTaskContentDigest,
  bytes: wholeNumber(0, LIMITS.blobBytes),
  mediaType: isTaskContentMediaType,
  displayName: nullable(isTaskContentDisplayName),
  /** How many rows of ledgers name the blob. */
  refs: wholeNumber(1, LIMITS.referencesPerTask),
  /** In milliseconds since the epoch. */
  stagedAt: optional(wholeNumber()),
});
export type ContentIndexEntry = Tested<typeof isEntry>;
/** By their blobs' ids. */
export type ContentBlobs = Record<string, ContentIndexEntry>;

/** A mutation changes it in place and writes it back. */
export interface ContentIndex {
  readonly format: typeof CONTENT_INDEX_FORMAT;
  readonly tasks: Record<string, ContentBlobs>;
  readonly quarantined: readonly string[];
}

export interface ContentIndexFacts {
  readonly document: ContentIndex;
  /** The size of the text that it was read from. */
  readonly bytes: number;
  /** The size of all blobs together. */
  readonly profileBytes: number;
}

export function emptyContentIndex(): ContentIndex {
  return { format: CONTENT_INDEX_FORMAT, tasks: {}, quarantined: [] };
}

/** A name like "constructor" is nobody's namespace until it is staged into. */
export function blobsOf({ tasks }: ContentIndex, namespace: string): ContentBlobs | undefined {
  return Object.hasOwn(tasks, namespace) ? tasks[namespace] : undefined;
}

export function contentEntry(index: ContentIndex, namespace: string, blobId: string): ContentIndexEntry | undefined {
  const blobs = blobsOf(index, namespace);
  return blobs && Object.hasOwn(blobs, blobId) ? blobs[blobId] : undefined;
}

function isQuarantined(value: unknown): value is string {
  if (typeof value !== 'string') return false;
  const at = value.indexOf('/');
  return at >= 1 && isContentNamespace(value.slice(0, at)) && isTaskContentBlobId(value.slice(at + 1));
}

export interface NamespaceUse {
  readonly refs: number;
  readonly bytes: number;
}

/** What a namespace takes of its quotas. */
export function namespaceUse(blobs: ContentBlobs): NamespaceUse {
  let refs = 0;
  let bytes = 0;
  for (const entry of Object.values(blobs)) {
    refs += entry.refs;
    bytes += entry.bytes * entry.refs;
  }
  return { refs, bytes };
}

export function fitsNamespace({ refs, bytes }: NamespaceUse): boolean {
  return refs <= LIMITS.referencesPerTask && bytes <= LIMITS.taskBytes;
}

const INDEX_KEYS = ['format', 'tasks', 'quarantined'];

/** Takes a parsed index whole, or refuses it for one bad entry. */
export function inspectContentIndex(value: unknown): Omit<ContentIndexFacts, 'bytes'> {
  const refuse = (): Error => new AgentTaskContentError('task_content_integrity_failure');
  if (!isRecord(value) || !hasOnlyKeys(value, INDEX_KEYS) || value['format'] !== CONTENT_INDEX_FORMAT) throw refuse();
  const { tasks, quarantined = [] } = value;
  if (!isRecord(tasks)) throw refuse();
  const document = emptyContentIndex();
  let profileBytes = 0;
  for (const [namespace, blobs] of Object.entries(tasks)) {
    if (!isContentNamespace(namespace) || !isRecord(blobs)) throw refuse();
    for (const [blobId, entry] of Object.entries(blobs)) {
      if (!isEntry(entry) || entry.blobId !== blobId) throw refuse();
      profileBytes += entry.bytes;
    }
    const known = blobs as ContentBlobs;
    if (!fitsNamespace(namespaceUse(known)) || profileBytes > LIMITS.profileBytes) throw refuse();
    document.tasks[namespace] = known;
  }
  if (!Array.isArray(quarantined) || !quarantined.every(isQuarantined)) throw refuse();
  return { document: { ...document, quarantined }, profileBytes };
}

export interface IndexReadProgram {
  readonly kind: 'index-read';
  readonly chunks: readonly Uint8Array[];
  /** Only these namespaces are kept; all without either. */
  readonly taskId?: string;
  readonly taskIds?: readonly string[];
}

export function readContentIndex({ chunks, taskId, taskIds }: Omit<IndexReadProgram, 'kind'>): ContentIndexFacts {
  const bytes = Buffer.concat(chunks);
  const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  const facts = inspectContentIndex(JSON.parse(text));
  const kept = taskIds ?? (taskId === undefined ? null : [taskId]);
  if (!kept) return { ...facts, bytes: bytes.length };
  const { document } = facts;
  const selected = emptyContentIndex();
  for (const namespace of kept) {
    const blobs = blobsOf(document, namespace);
    if (blobs) selected.tasks[namespace] = blobs;
  }
  return { ...facts, document: { ...selected, quarantined: document.quarantined }, bytes: bytes.length };
}

export interface IndexWriteProgram {
  readonly kind: 'index-write';
  readonly document: ContentIndex;
}

export function writeContentIndex({ document }: Omit<IndexWriteProgram, 'kind'>): Uint8Array {
  const { format, tasks, quarantined } = document;
  return new TextEncoder().encode(
    `${JSON.stringify({ format, tasks, ...(quarantined.length > 0 && { quarantined }) })}\n`,
  );
}
