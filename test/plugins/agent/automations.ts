/** The sample runs what the host schedules: automations, wake-ups of its own tasks, and a background task. */
import type { AutomationInvocationClaim } from '#contracts/plugin-api/agents/automations/views.ts';
import type { AutomationTaskResult } from '#contracts/plugin-api/agents/automations/records.ts';
import type { Client } from '../client.ts';
import { h, type View, type ViewNode } from '../view-builder.ts';
import { addAttempt, addTask, read, type Attempt } from './ledger.ts';
import { createWorkstream, workspaceIdOf } from './reviews.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;
/**
 * Answers are untyped, so a misspelt field of a reply shows up only when the code runs.
 */
type Service = (operation: string, input?: object) => Promise<Loose>;

/**
 * How long told waits after a page that has nothing behind it. It also bounds how late a cancel is
 * noticed: about this pause and one read.
 */
const PAUSE_MS = 500;

export interface Automations {
  /**
   * Keeps the view it gets, for later fills. Until it is called, output meant for the screen is
   * dropped.
   */
  nodes(view: View): ViewNode[];
  /** The host has work, and says so through the contribution that runs tasks. */
  accept(invocation: { readonly id: string; readonly ticket: string }): object;
  /**
   * Only marks the id. The work notices at the next turn of the loop in told, which looks for the
   * id of the claim, so claim and invocation must share one id.
   */
  cancel(id: string): void;
}

/**
 * Serves one invocation from ticket to result. accept answers at once and leaves run going; run
 * trades the ticket for a claim, perform opens or resumes an attempt, sends the prompt, waits for
 * the turn to end and stops the attempt, and run hands the text back. The set of cancelled ids
 * ties cancel to that chain, and the view is shared with the buttons and the schedule handler.
 */
export function runAutomations({ call, on, log }: Client, service: Service): Automations {
  const cancelled = new Set<string>();
  let tidied = 0;
  let view: View | undefined;

  /** All that the agent has said once its turn is over. */
  async function told(attempt: Attempt, id: string): Promise<string> {
    // Reading from zero means that nothing said between the input and the first read is missed.
    let cursor = 0;
    // A Map keeps the order in which keys first came, so a message that grows later keeps its
    // place in the joined text.
    const texts = new Map<string, string>();
    while (!cancelled.has(id)) {
      const page = await service('historyRead', { ...attempt, cursor });
      for (const { type, payload } of page.events) {
        const { messageId, role, delta, text } = payload;
        if (type === 'message' && role === 'assistant') {
          // A delta is added to what is there, a full text replaces it: deltas "Hel" and "lo" give
          // "Hello", and a full "Hello!" after them leaves just "Hello!".
          texts.set(messageId, (delta ? (texts.get(messageId) ?? '') : '') + text);
        }
        if (type === 'turn-end') return [...texts.values()].join('\n');
      }
      // Without the new cursor the next read would bring the same events, and deltas would be
      // added twice.
      ({ cursor } = page);
      // While more pages are ready they are read without a pause.
      if (!page.more) await new Promise((next) => setTimeout(next, PAUSE_MS));
    }
    throw new Error('automation_cancelled');
  }

  // The order is fixed by what each step needs: the probe gives the binding for the task and the
  // version for the start, and the workstream needs the attempt that addTask returns. perform gets
  // the attempt, the text to send and the model selection.
  async function start(claim: AutomationInvocationClaim & { kind: 'start' }): Promise<[Attempt, string, object]> {
    const { automation, runId } = claim;
    const { version, runtimeBinding } = await service('probe', { runtimeId: automation.agent });
    // firstSession later finds the task by the kind of this origin, so the two must agree.
    const attempt = await addTask(call, automation.title, runtimeBinding, await workspaceIdOf(call, service), {
      goalRef: { kind: 'automation', id: runId },
      origin: { kind: 'automation', principalId: null, entrypoint: 'automation' },
    });
    const selection = { model: automation.model, effort: null };
    // Every mode but 'read-only' gets an isolated workspace with a workstream of its own.
    const place =
      automation.workspaceMode === 'read-only'
        ? { workspaceChoice: 'read-only' }
        : { workspaceChoice: 'isolated', workstreamId: await createWorkstream(service, attempt) };
    const request = { runtimeId: automation.agent, version, selection, automationRunId: runId, ...place };
    await service('start', { ...attempt, ...request });
    return [attempt, automation.prompt, selection];
  }

  // Goes on with an old task in a new attempt. The first page of the old attempt's history
  // supplies resumeInput, which says which runtime to probe and which selection to keep.
  async function resume(claim: AutomationInvocationClaim & { kind: 'continue' }): Promise<[Attempt, string, object]> {
    const { session, prompt, runId: automationRunId } = claim;
    const { taskId, attemptId, generation } = session;
    const { resumeInput } = await service('historyRead', { taskId, attemptId, generation, cursor: 0 });
    const { version, runtimeBinding } = await service('probe', { runtimeId: resumeInput.runtimeId });
    const attempt = await addAttempt(call, taskId, runtimeBinding);
    // The version stands after resumeInput, so the one just probed wins over one that resumeInput
    // may carry.
    await service('resume', { ...attempt, ...resumeInput, version, automationRunId });
    return [attempt, prompt, resumeInput.selection];
  }

  async function perform(claim: AutomationInvocationClaim): Promise<AutomationTaskResult> {
    const done = { revision: 0, outcome: 'succeeded' } as const;
    // An 'output' claim starts no agent: its answer is the fixed text ["file"], under the task the
    // claim names.
    if (claim.kind === 'output') return { ...done, taskId: claim.taskId, text: JSON.stringify(['file']) };
    const [attempt, text, selection] = await (claim.kind === 'start' ? start(claim) : resume(claim));
    await service('input', { ...attempt, text, selection, attachments: [] });
    const said = await told(attempt, claim.id);
    // Comes after told, which returns only once the turn has ended, so the answer is complete
    // before the attempt is stopped.
    await service('stop', { ...attempt });
    return { ...done, taskId: attempt.taskId, text: said };
  }

  async function run(id: string, ticket: string): Promise<void> {
    try {
      const claim = await call<AutomationInvocationClaim>('agents.automations.claim', ticket);
      // perform settles first, so a result is sent only for finished work. If sending it fails,
      // the catch below handles that too.
      await call('agents.automations.result', id, await perform(claim));
    } catch (error) {
      log(`automation: ${(error as Error).message}`, 'error');
      const { message } = error as Error;
      // Only a message that is itself a code goes out: 'automation_cancelled' passes, while a
      // sentence or 'automation_2' becomes 'automation_sample_failed'.
      const code = /^automation_[a-z_]+$/.test(message) ? message : 'automation_sample_failed';
      // A cancelled invocation is logged but not reported as failed.
      if (!cancelled.has(id)) await call('agents.automations.fail', id, code);
    }
  }

  on('invoke-schedule', ({ task, descriptor }) => {
    // Counted even with no view, so nodes can show the right number when it is mounted later.
    tidied += 1;
    view?.fill('tidied', `${task} ran ${tidied} times, ${descriptor.occurrence}`);
  });

  const lineOf = ({ id, status, reason = '', diff }: Loose): string => `${id} ${status} ${reason} ${diff?.after ?? ''}`;

  /** Of the first run. The next one may begin at any time, and has none at first. */
  async function firstSession(): Promise<Loose> {
    const { document } = await read(call);
    const isOfRun = ({ task, session }: Loose): boolean => session && task.origin?.kind === 'automation';
    // If no automation has a session yet, find gives undefined and this line throws; the button
    // then shows the message.
    const { ownerId, projectKey, taskId, attemptId, generation } = document.records.find(isOfRun).session;
    return { ownerId, projectKey, taskId, attemptId, generation };
  }

  // The keys are both the labels and the order of the buttons.
  const actions: Record<string, () => Promise<string>> = {
    Automations: async () => (await call<Loose[]>('agents.automations.list')).map(lineOf).join('\n'),
    async 'Enable automation'() {
      const first = (await call('agents.automations.list')).find(({ status }: Loose) => status === 'disabled');
      // The digest goes along with the id, as it was in the list just read. An empty answer is
      // shown as 'declined'.
      const enabled = await call('agents.automations.enable', first.id, first.digest);
      return enabled ? lineOf(enabled) : 'declined';
    },
    'Past runs': async () =>
      (await call<Loose[]>('agents.automations.history'))
        .map(({ outcome, code = '', destination }) => `${outcome} ${code} ${destination?.kind ?? ''}`)
        .join('\n'),
    async 'Wake me'() {
      const session = await firstSession();
      const input = { delaySeconds: 60, reason: 'To look again', prompt: 'Look again' };
      return (await call('agents.automations.scheduleWakeup', session, input)).state;
    },
    async 'Wake-ups'() {
      const { taskId } = await firstSession();
      const rows = await call<Loose[]>('agents.automations.wakeups', taskId);
      return rows.map(({ state, code = '' }) => `${state} ${code}`).join('\n');
    },
    async 'Tidy every minute'() {
      await call('settings.set', 'tidyMinutes', 1);
      return 'asked';
    },
  };

  const button = (label: string): ViewNode => {
    const click = async (): Promise<void> => {
      view?.fill('automations', `${label} …`);
      // An error becomes the text of the answer, so the status line does not stay at "…".
      const answer = await actions[label]!().catch((error: Error) => error.message);
      view?.fill('automations', `${label}: ${answer}`);
    };
    return h('button', { class: 'v-btn', on: { click } }, label);
  };

  return {
    nodes(mounted) {
      view = mounted;
      return [
        h('div', { as: 'automations', role: 'status', 'aria-label': 'Automation' }),
        h('div', { as: 'tidied', role: 'status', 'aria-label': 'Tidied' }, `Tidied ${tidied} times`),
        h('div', { class: 'v-toolbar' }, ...Object.keys(actions).map(button)),
      ];
    },
    accept({ id, ticket }) {
      // Not awaited, because accept has to return before the work is done; the outcome travels by
      // the result or fail call in run.
      void run(id, ticket);
      return { accepted: true, id };
    },
    cancel: (id) => void cancelled.add(id),
  };
}
