/** What happened to a plugin's task, in order. It names what was stored and never holds it. */
import { isRecord, isWholeNumber } from '../../../shared/records/members.ts';
import { oneOf } from '../../../shared/records/shapes.ts';
import { utf8Length } from '../../../shared/json/utf8.ts';
import { AGENT_TASK_LIMITS as LIMITS } from './access-list.ts';

/** The states of a plugin's task in the window. A ledger's tasks have more. */
export const AGENT_TASK_JOURNAL_STATES = Object.freeze([
  'created',
  'awaiting-provider',
  'running',
  'cancelled',
  'archived',
] as const);
export const AGENT_TASK_STATES = AGENT_TASK_JOURNAL_STATES;
export type AgentTaskState = (typeof AGENT_TASK_STATES)[number];
export const isAgentTaskState = oneOf(...AGENT_TASK_STATES);

export const AGENT_TASK_JOURNAL_EVENT_TYPES = Object.freeze([
  'lifecycle.created',
  'lifecycle.state-changed',
  'lifecycle.acl-changed',
  'lifecycle.context-attached',
] as const);
export type AgentTaskJournalEventType = (typeof AGENT_TASK_JOURNAL_EVENT_TYPES)[number];

export const AGENT_TASK_JOURNAL_ACTORS = Object.freeze(['host', 'consumer'] as const);
export type AgentTaskJournalActor = (typeof AGENT_TASK_JOURNAL_ACTORS)[number];

/**
 * The only names a record may have. A new member must be added here as well as to the interface,
 * or records that carry it are refused.
 */
export const AGENT_TASK_JOURNAL_RECORD_FIELDS = Object.freeze([
  'seq',
  'at',
  'type',
  'actor',
  'state',
  'inline',
  'blobId',
  'digest',
  'bytes',
] as const);

/** Where content, a place on the machine or a secret would stand. */
export const AGENT_TASK_JOURNAL_FORBIDDEN_FIELDS: readonly string[] = Object.freeze([
  'content',
  'prompt',
  'output',
  'path',
  'secret',
  'token',
]);

export interface AgentTaskJournalRecord {
  /** The first has 1. */
  readonly seq: number;
  /**
   * Must be a whole number, but it is not compared with the record before; order rests on seq
   * alone.
   */
  readonly at: number;
  readonly type: AgentTaskJournalEventType;
  readonly actor: AgentTaskJournalActor;
  readonly state?: AgentTaskState;
  /**
   * Limited by its UTF-8 bytes, not by its characters.
   */
  readonly inline?: string;
  /**
   * When present, digest and bytes must be present too.
   */
  readonly blobId?: string;
  readonly digest?: string;
  readonly bytes?: number;
}

export type AgentTaskJournalIssue =
  | 'journal_event_shape_invalid'
  | 'journal_event_field_forbidden'
  | 'journal_event_field_unknown'
  | 'journal_event_type_unknown'
  | 'journal_event_seq_invalid'
  | 'journal_event_limit_exceeded'
  | 'journal_event_inline_too_large'
  | 'journal_event_content_too_large';

const FIELDS: readonly string[] = AGENT_TASK_JOURNAL_RECORD_FIELDS;
const isEventType = oneOf(...AGENT_TASK_JOURNAL_EVENT_TYPES);
const isActor = oneOf(...AGENT_TASK_JOURNAL_ACTORS);

/** Why this can't be the record after the one with `previousSeq`. */
export function agentTaskJournalRecordIssue(record: unknown, previousSeq?: number): AgentTaskJournalIssue | null {
  if (!isRecord(record)) return 'journal_event_shape_invalid';
  for (const name of Object.keys(record)) {
    // Must come before the test for unknown names. The forbidden names are not among the known
    // fields, so in the other order they would be reported as merely unknown.
    if (AGENT_TASK_JOURNAL_FORBIDDEN_FIELDS.includes(name)) return 'journal_event_field_forbidden';
    if (!FIELDS.includes(name)) return 'journal_event_field_unknown';
  }
  const { seq, at, type, actor, state, inline } = record;
  if (!isEventType(type)) return 'journal_event_type_unknown';
  if (!isActor(actor) || !isWholeNumber(at)) return 'journal_event_shape_invalid';
  if (!isWholeNumber(seq, 1)) return 'journal_event_seq_invalid';
  // Without a previous seq only the range is checked. A caller that walks a whole journal can pass
  // the array index: index 0 demands seq 1, index 1 demands seq 2, and so a gap, a repeat or a
  // swap is found.
  if (previousSeq !== undefined && Number.isSafeInteger(previousSeq) && seq !== previousSeq + 1) {
    return 'journal_event_seq_invalid';
  }
  // Since seq starts at 1 and has no gaps, it is also the number of records so far, and this one
  // comparison limits the length of the journal.
  if (seq > LIMITS.journalEventsPerTask) return 'journal_event_limit_exceeded';
  if (state !== undefined && !isAgentTaskState(state)) return 'journal_event_shape_invalid';
  if (inline !== undefined) {
    if (typeof inline !== 'string') return 'journal_event_shape_invalid';
    if (utf8Length(inline) > LIMITS.journalInlineBytes) return 'journal_event_inline_too_large';
  }
  return contentIssue(record);
}

function contentIssue({ blobId, digest, bytes }: Readonly<Record<string, unknown>>): AgentTaskJournalIssue | null {
  if (blobId === undefined) return null;
  if (typeof blobId !== 'string' || typeof digest !== 'string' || !isWholeNumber(bytes)) {
    return 'journal_event_shape_invalid';
  }
  // Compares the size that the record states; the content itself is not at hand here.
  return bytes > LIMITS.journalContentBytes ? 'journal_event_content_too_large' : null;
}

export type AgentTaskJournal = readonly AgentTaskJournalRecord[];

/** The new journal, or why the event can't follow. */
export function appendEvent(
  journal: AgentTaskJournal,
  event: Omit<AgentTaskJournalRecord, 'seq'>,
): AgentTaskJournal | AgentTaskJournalIssue {
  // The seq is written after the spread, so it replaces one that the event might carry at run
  // time. A journal of two records gives the new one seq 3. This relies on the journal having no
  // gaps, because its length stands for the last seq.
  const record = Object.freeze({ ...event, seq: journal.length + 1 });
  // The journal passed in is left as it was, and success gives a new frozen array. A refusal is a
  // string, so callers must tell the two apart before using the result. A full journal refuses
  // every further event, as its length plus one is over the limit.
  return agentTaskJournalRecordIssue(record, journal.length) ?? Object.freeze([...journal, record]);
}
