/** For tests: a session host over real stores, with a tool that a test plays. */
import { ledgerRecord, LEDGER_OWNER, LEDGER_PROJECT } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import type { AgentSessionEvent, AgentSessionEventType } from '#contracts/shared/ai-tasks/session-events.ts';
import { serializeTaskLedger } from '../../ledger/format.ts';
import { AgentSessionLedgerBridge } from '../../ledger/bridge/bridge.ts';
import { testLedgers } from '../../ledger/testing.ts';
import { testContent } from '../../content/testing.ts';
import { SessionTranscript } from '../transcripts/transcript.ts';
import type { AgentSessionTransport, SessionTransportEvents } from '../transport/contract.ts';
import { AgentSessionHost } from './agent-session-host.ts';
import type { AdmittedSession, SessionHostPorts } from './contract.ts';

export const SELECTION = { model: 'default', effort: null };

/**
 * Picks the payload out of the event union by its `type`, so that `say` accepts only a payload
 * that fits the type it is given.
 */
type Payload<Type extends AgentSessionEventType> = Extract<AgentSessionEvent, { type: Type }>['payload'];

/** The tool of one session. What it is told is in `heard`. */
export class PlayedTool implements AgentSessionTransport {
  readonly events: SessionTransportEvents;
  readonly heard: string[] = [];
  readonly #identity: Pick<AdmittedSession, 'taskId' | 'attemptId' | 'generation' | 'providerId'>;
  /** A call of this name fails. */
  failing: string | null = null;
  isRunning = false;
  #seq = 0;

  constructor(events: SessionTransportEvents, identity: AdmittedSession) {
    this.events = events;
    this.#identity = identity;
  }

  /**
   * Stamps the payload with the session's identity and the next number before it goes to the host.
   * The counter is raised first, so the first event is `e1` with `seq` 1.
   */
  say<Type extends AgentSessionEventType>(type: Type, payload: Payload<Type>): void {
    const { taskId, attemptId, generation, providerId } = this.#identity;
    const seq = (this.#seq += 1);
    const event = {
      schemaVersion: 1,
      taskId,
      attemptId,
      generation,
      providerId,
      eventId: `e${seq}`,
      seq,
      type,
      payload,
    };
    // With a generic `type` the compiler can't match the literal to one member of the union, hence
    // the cast through `unknown`.
    this.events.emit(event as unknown as AgentSessionEvent);
  }

  /**
   * Sent as a delta, so two calls with the same `messageId` are pieces that `joinedPieces` can
   * merge.
   */
  message(text: string, messageId = 'm1'): void {
    this.say('message', { messageId, role: 'assistant', text, delta: true });
  }

  /**
   * The flag falls before the event goes out, so a listener that interrupts in response already
   * gets false.
   */
  endTurn(turnId = 'turn-1'): void {
    this.isRunning = false;
    this.say('turn-end', { turnId, outcome: 'completed', awaitingInput: true });
  }

  start = (): Promise<void> => this.#hear('start');
  async input(text: string): Promise<void> {
    // When `failing` matches, this throws and the turn is not marked as running.
    await this.#hear(`input ${text}`);
    this.isRunning = true;
  }
  question = (requestId: string): Promise<void> => this.#hear(`question ${requestId}`);
  async permission(requestId: string, answer: 'once' | 'session' | 'deny') {
    await this.#hear(`permission ${requestId} ${answer}`);
    return answer;
  }
  /**
   * Tells whether a turn is running but doesn't end it; a test calls `endTurn` for that.
   */
  async interrupt(): Promise<boolean> {
    await this.#hear('interrupt');
    return this.isRunning;
  }
  stop = (reason: string): Promise<void> => this.#hear(`stop ${reason}`);

  /**
   * Notes the word before it may fail, so a refused call still shows in `heard`. `failing` is
   * compared as a prefix: `permission` refuses each permission call, `permission r1` only those
   * whose request id starts with `r1`.
   */
  async #hear(word: string): Promise<void> {
    this.heard.push(word);
    if (this.failing !== null && word.startsWith(this.failing)) throw new Error('tool_refused');
  }
}

/**
 * Publishes a ledger with one record for each id in `tasks` before it builds the host. `ports` are
 * spread last and replace the defaults; with another `createTransport`, `tools` is no longer
 * filled here.
 */
export async function testSessionHost(ports: Partial<SessionHostPorts> = {}, tasks: readonly string[] = ['task']) {
  const { store: ledgers, folder } = testLedgers();
  const records = tasks.map((id) => ledgerRecord(id));
  const text = serializeTaskLedger({ schemaVersion: 8, ledgerRevision: 1, records, workstreams: [] });
  await ledgers.publish(LEDGER_OWNER, null, text);
  const bridge = new AgentSessionLedgerBridge(ledgers);
  const { store: content } = testContent();
  const tools: PlayedTool[] = [];
  const reports: string[] = [];
  const host: AgentSessionHost = new AgentSessionHost({
    ledger: bridge.sessions,
    record: (identity, values) => bridge.record(identity, values),
    transcript: new SessionTranscript(content),
    instanceId: 'instance',
    // Keeps the code alone; an error that is passed along with it is dropped.
    report: (code) => reports.push(code),
    createTransport({ events, binding }) {
      // Each transport that is created adds an entry, so `tools` stands in the order of creation.
      const tool = new PlayedTool(events, binding as AdmittedSession);
      tools.push(tool);
      return tool;
    },
    ...ports,
  });
  // The attempt follows from the first argument, so `task` gives `task-attempt`. A `taskId` passed
  // in `changed` doesn't alter it.
  const admitted = (taskId = 'task', changed: Partial<AdmittedSession> = {}): AdmittedSession => ({
    ownerId: LEDGER_OWNER,
    projectKey: LEDGER_PROJECT,
    taskId,
    attemptId: `${taskId}-attempt`,
    generation: 1,
    windowId: 1,
    providerId: 'claude',
    transportVersion: '2.1.358',
    workspace: { kind: 'project' },
    models: ['default', 'opus'],
    efforts: ['high'],
    selection: SELECTION,
    resume: false,
    ...changed,
  });
  // Reads with the default identity; an attempt or generation that a test changed through
  // `admitted` isn't followed here.
  const stored = (taskId = 'task') => bridge.sessions.read(admitted(taskId));
  return { host, bridge, ledgers, content, folder, tools, reports, admitted, stored };
}
