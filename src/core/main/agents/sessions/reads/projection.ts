/** What leaves the host of a session's record and transcript. Every answer is a tree, in which nothing stands twice. */
import type { AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import { AI_GATEWAY_SESSION_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import { agentSessionUtf8Bytes, type AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import { isWholeNumber } from '#contracts/shared/records/members.ts';

export interface TranscriptRow {
  readonly event: AgentSessionEvent;
  /** The event's tool output was dropped for want of room. */
  readonly toolOutputEvicted?: true;
}

export interface SessionResumeInput {
  readonly kind: 'structured-session';
  readonly runtimeId: string;
  readonly version: string;
  readonly selection: { readonly model: string; readonly effort: string | null };
  readonly workspaceChoice: string;
  readonly workstreamId?: string;
}

/**
 * The session as a reader gets it. Questions shrink to their ids and status, and the route gives
 * way to a copy of its selection. A member left out here must also be taken apart in
 * projectSessionWire, since the type alone removes nothing at run time.
 */
export type SessionWire = Omit<AgentSessionRecord, 'questions' | 'modelCatalogue' | 'route'> & {
  readonly questions?: readonly { readonly requestId: string; readonly eventId: string; readonly status: string }[];
  readonly modelCatalogue?: AgentSessionRecord['modelCatalogue'];
  readonly routeSelection?: NonNullable<AgentSessionRecord['route']>['selection'];
};

export interface SessionReadPage {
  readonly session: SessionWire;
  readonly events: readonly AgentSessionEvent[];
  /** The earlier attempts of which the transcript also tells. */
  readonly lineage: readonly { readonly attemptId: string; readonly generation: number }[];
  readonly resumeInput: SessionResumeInput;
  /** Of the first event after this page. */
  readonly cursor: number;
  readonly more: boolean;
}

export interface SessionRecent {
  readonly message: string | null;
  readonly tool: string | null;
  readonly changeCount: number;
}

/**
 * Both limits count UTF-16 code units, as slice does, not bytes.
 */
const MESSAGE_CHARS = 512;
const TOOL_CHARS = 128;

/** With which the plugin can start the same session again. */
export function savedSessionResumeInput(record: AgentSessionRecord): SessionResumeInput {
  const { providerId, transportVersion, selection, workspace } = record;
  const { model, effort } = selection;
  // A workstream resumes as 'isolated' and is found again by its id. Without an id the member is
  // missing altogether, because spreading false adds nothing.
  const isWorkstream = workspace.kind === 'workstream';
  return {
    kind: 'structured-session',
    runtimeId: providerId,
    version: transportVersion,
    selection: { model, effort },
    workspaceChoice: isWorkstream ? 'isolated' : workspace.kind,
    ...(isWorkstream && workspace.id !== undefined && { workstreamId: workspace.id }),
  };
}

/** Nothing of a route but its selection leaves the host. */
export function projectSessionWire(record: AgentSessionRecord, includeModelCatalogue = true): SessionWire {
  // Taking these three out keeps them from being copied whole. Whatever else the record holds goes
  // out unchanged, including members added later.
  const { questions, modelCatalogue, route, ...members } = record;
  return {
    ...members,
    ...(route && { routeSelection: { ...route.selection } }),
    ...(includeModelCatalogue && modelCatalogue && { modelCatalogue }),
    ...(questions && {
      questions: questions.map(({ request, eventId, status }) => ({ requestId: request.requestId, eventId, status })),
    }),
  };
}

/**
 * Gives events from the requested row on until the rows or the bytes run out. With 10 rows, a
 * start of 4 and room for three events, the page holds rows 4 to 6, the cursor is 7 and more is
 * true.
 */
export function projectSessionRead(
  record: AgentSessionRecord,
  rows: readonly TranscriptRow[],
  requested?: unknown,
): SessionReadPage {
  const start = requested ?? 0;
  // The bound is the number of rows and not the last index, because the cursor of a last page
  // equals that number.
  if (!isWholeNumber(start, 0, rows.length)) throw new Error('agent_session_cursor_invalid');
  // One event of another task fails the whole read, even when it lies before the page.
  if (rows.some(({ event }) => event.taskId !== record.taskId)) throw new Error('agent_transcript_identity_invalid');
  const lineage = new Map<string, SessionReadPage['lineage'][number]>();
  // This goes through all rows and not just the page, so the lineage doesn't depend on the cursor.
  // The pair as a JSON key lets an attempt appear once per generation, in order of first
  // appearance.
  for (const { event } of rows) {
    const { attemptId, generation } = event;
    if (attemptId === record.attemptId && generation === record.generation) continue;
    lineage.set(JSON.stringify([attemptId, generation]), { attemptId, generation });
  }
  const events: AgentSessionEvent[] = [];
  let bytes = 0;
  for (const { event } of rows.slice(start)) {
    // The budget covers the serialised events alone, not the session or the lineage beside them.
    bytes += agentSessionUtf8Bytes(JSON.stringify(event));
    if (bytes > AI_GATEWAY_SESSION_LIMITS.requestBytes) break;
    events.push(event);
  }
  const cursor = start + events.length;
  const more = cursor < rows.length;
  // An event too large for a page of its own would return the same cursor again and again, so it
  // is an error.
  if (more && events.length === 0) throw new Error('agent_session_event_page_limit');
  return {
    session: projectSessionWire(record),
    events,
    lineage: [...lineage.values()],
    resumeInput: savedSessionResumeInput(record),
    cursor,
    more,
  };
}

type Attempt = Pick<AgentSessionRecord, 'taskId' | 'attemptId' | 'generation'>;

/**
 * Finds the latest message and the latest trace of a tool in one attempt. A null record matches no
 * row and leaves both null.
 */
export function projectSessionRecent(
  record: Attempt | null,
  rows: readonly TranscriptRow[],
  changeCount: number,
): SessionRecent {
  let message: string | null = null;
  let tool: string | null = null;
  for (const { event } of rows.toReversed()) {
    const isOwn =
      event.taskId === record?.taskId && event.attemptId === record.attemptId && event.generation === record.generation;
    if (!isOwn) continue;
    // The walk runs from newest to oldest, so the first value found stays. A result that came
    // after its call therefore shows its status, such as 'completed', instead of the tool's name.
    if (event.type === 'message') message ??= event.payload.text.slice(0, MESSAGE_CHARS);
    else if (event.type === 'tool-call') tool ??= event.payload.name.slice(0, TOOL_CHARS);
    else if (event.type === 'tool-result') tool ??= event.payload.status;
    if (message !== null && tool !== null) break;
  }
  return { message, tool, changeCount };
}
