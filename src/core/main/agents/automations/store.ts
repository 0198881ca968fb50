/*
 * Keeps the consents, run history, wake-ups and permission receipts of automations in one JSON
 * file under the user data directory. A shared journal does the reading and writing; the code here
 * supplies the types, the text form and the test that stored text must pass. Callers read a
 * snapshot or hand in a function from the old state to the new one, and they must return a new
 * object for a change instead of altering the one they got.
 */
import path from 'node:path';
import {
  isAgentAutomation,
  isAutomationSessionIdentity,
  type AgentAutomation,
  type AutomationSessionIdentity,
} from '#contracts/plugin-api/agents/automations/records.ts';
import type { AgentAutomationRun, AgentWakeupRecord } from '#contracts/plugin-api/agents/automations/views.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import {
  listOf,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
  type AnyTest,
  type Test,
} from '#contracts/shared/records/shapes.ts';
import { SharedJournal } from '../../filesystem/durable/shared-journal.ts';
import { AUTOMATION_STORE_FILENAME } from './limits.ts';

/** What the person has reviewed and enabled, to the letter. It stays when it is disabled, to show what has changed. */
export interface AutomationConsent {
  readonly catalogKey: string;
  readonly projectKey: string;
  readonly definition: AgentAutomation;
  readonly digest: string;
  readonly enabled: boolean;
  readonly scheduleKey?: string;
}

/** The rights under which one attempt of an agent's task runs. */
export interface AutomationPermissionReceipt {
  readonly session: AutomationSessionIdentity;
  readonly tools: readonly string[];
  /** Of the automation. */
  readonly digest: string;
}

/**
 * The names of the lists are also the keys in the file and in isRow, so renaming one makes stored
 * files fail the test.
 */
export interface AutomationState {
  readonly consents: readonly AutomationConsent[];
  readonly history: readonly AgentAutomationRun[];
  readonly wakeups: readonly AgentWakeupRecord[];
  readonly receipts: readonly AutomationPermissionReceipt[];
}

/** All processes of the profile share it. */
export interface AutomationStore {
  snapshot(): AutomationState;
  /** Decides over the newest state while nobody else changes it. The very same one writes nothing. */
  change(decide: (state: AutomationState) => AutomationState): AutomationState;
}

const SCHEMA_VERSION = 1;
/** Prompts are most of it: those of 256 wake-ups and of the automations that were ever enabled. */
const MAX_STORE_BYTES = 64 * 1024 * 1024;

export const NO_AUTOMATIONS: AutomationState = Object.freeze({ consents: [], history: [], wakeups: [], receipts: [] });

const name = text(1, 1024);
const code = optional(text(1, 256));
const isFlag = (value: unknown): value is boolean => typeof value === 'boolean';
/**
 * Takes the lowest safe integer as its bound, because a time in milliseconds before 1970 is
 * negative.
 */
const moment = wholeNumber(Number.MIN_SAFE_INTEGER);
/**
 * The mapped type demands a row test for each list of the state, so a list added there without one
 * does not compile.
 */
const isRow: { readonly [Name in keyof AutomationState]: Test<AutomationState[Name][number]> } = {
  consents: shape({
    catalogKey: name,
    projectKey: name,
    definition: isAgentAutomation,
    digest: name,
    enabled: isFlag,
    scheduleKey: optional(name),
  }),
  history: shape({
    id: name,
    projectKey: name,
    automationId: name,
    outcome: oneOf('running', 'succeeded', 'failed', 'outcome_unknown'),
    coalesced: wholeNumber(),
    scheduledForMs: optional(moment),
    taskId: optional(name),
    code,
    destination: optional(shape({ kind: name, reference: text(1, 4096) })),
  }),
  wakeups: shape({
    id: name,
    taskId: name,
    projectKey: name,
    atMs: moment,
    // Any string passes, also an empty one, unlike the names above with their bounds.
    reason: (value: unknown): value is string => typeof value === 'string',
    prompt: (value: unknown): value is string => typeof value === 'string',
    state: oneOf('scheduled', 'running', 'completed', 'failed', 'cancelled', 'outcome_unknown'),
    session: optional(isAutomationSessionIdentity),
    scheduleKey: optional(name),
    code,
  }),
  receipts: shape({ session: isAutomationSessionIdentity, tools: listOf(name, 0, Infinity), digest: name }),
};

/**
 * Text that is not JSON throws, while JSON of the wrong shape gives null.
 */
function parseState(stored: string): AutomationState | null {
  const document: unknown = JSON.parse(stored);
  if (!isRecord(document)) return null;
  const { schemaVersion: _version, ...state } = document;
  // A single bad row or a missing list rejects the whole state, not just that row. Keys without a
  // test are not looked at and stay in the state.
  const isSound = Object.entries(isRow).every(([list, isOne]) => listOf(isOne as AnyTest, 0, Infinity)(state[list]));
  return isSound ? (state as unknown as AutomationState) : null;
}

export function createAutomationStore(userData: string): AutomationStore {
  const journal = new SharedJournal<AutomationState>({
    file: path.join(userData, AUTOMATION_STORE_FILENAME),
    maxBytes: MAX_STORE_BYTES,
    mode: 0o600,
    empty: NO_AUTOMATIONS,
    // The state is spread after the version, so a schemaVersion left in it would win; parseState
    // takes it off for that reason.
    serialize: (state) => `${JSON.stringify({ schemaVersion: SCHEMA_VERSION, ...state }, null, 2)}\n`,
    schema: { version: SCHEMA_VERSION, parse: parseState },
  });
  return { snapshot: () => journal.read(), change: (decide) => journal.change(decide) };
}
