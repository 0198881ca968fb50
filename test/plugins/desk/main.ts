/** Hands out tasks to whoever the person chose for them, and shows them. Their titles are their keys. */
import { plugin, type Call, type Invocation } from '../client.ts';
import { createViews, h, type View, type ViewNode } from '../view-builder.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

export const activate = plugin((client) => {
  const { call, on, agentContribution } = client;
  const views = createViews(client);
  // Stays undefined until the panel is opened. A change of a task that is heard before then still
  // updates the list, but fills nothing.
  let view: View | undefined;
  let tasks: Loose[] = [];
  let last = 'Ready';
  let title = '';

  /** Decided for the action that the person chose. */
  async function admission(): Promise<Loose> {
    // Takes the first worker on offer. Without one, the given reason is thrown, and the button
    // that was clicked shows it as its outcome.
    const { entries, reason } = await call('agents.project', 'worker');
    if (entries.length === 0) throw new Error(reason);
    return (await call('agents.admit', 'worker', entries[0].ref)).admission;
  }

  /** Nobody has clicked for the terminal itself: the start of the task pays for it. */
  async function sign(key: string): Promise<void> {
    // The attempt is admitted first, because the terminal is launched with the task that this call
    // answers. Both go through the plugin's own call, not through that of the click.
    const { task } = await call('agents.tasks.admitAttempt', {
      schemaVersion: 1,
      task: key,
      attempt: 'signing',
      generation: 1,
      provider: { canonicalId: 'sample.desk/tasks', catalogGeneration: '1' },
      runtime: { profileId: 'shell' },
      costCeiling: { tier: 'free', maxCalls: 1 },
      start: { target: 'shell/sign' },
    });
    const [root] = await call('workspace.roots');
    const place = { cwd: { root, relativePath: '' }, title: 'Signing' };
    await call('terminal.launchSpec', { tool: 'shell', operation: 'sign', task, ...place });
  }

  // The work gets the call that belongs to the click, so that what it asks for counts as the
  // person's action in the given slot. A failure becomes its message and a missing answer becomes
  // "done", so Choose without an answer shows as: Choose: "done". The refresh then draws both the
  // outcome and the new state of the tasks.
  function button(label: string, slot: string, work: (own: Call) => Promise<unknown>): ViewNode {
    const click = async (_data: unknown, invocation: Invocation): Promise<void> => {
      const answer = await work(invocation.call).catch((error: Error) => error.message);
      last = `${label}: ${JSON.stringify(answer ?? 'done')}`;
      await refresh();
    };
    return h('button', { class: 'v-btn', on: { click: [click, { actionSlots: [slot] }] } }, label);
  }

  const rows = (): ViewNode[] =>
    tasks.map((task) => {
      // The revision is the one from the latest listing. A button that was drawn before a change
      // therefore sends an old revision, until refresh draws the rows again.
      const command = (type: string) => (own: Call) =>
        own('agents.tasks.command', task.task, { type, expectedRevision: task.revision });
      return h(
        'p',
        {},
        `${task.title} is ${task.state}`,
        button(`Start ${task.title}`, 'dialog', command('start')),
        button(`Delete ${task.title}`, 'dialog', command('delete')),
        button(`Open ${task.title}`, 'dialog', (own) => own('agents.tasks.open', task.task)),
        button(`Sign for ${task.title}`, 'dialog', () => sign(task.title)),
        button(`Share ${task.title}`, 'dialog', (own) =>
          own('agents.tasks.share', task.title, { kind: 'review', title: task.title }),
        ),
      );
    });

  // Replaces all rows instead of patching them, so the buttons never keep a task from an earlier
  // listing.
  async function refresh(): Promise<void> {
    ({ tasks } = await call('agents.tasks.list'));
    view?.fill('tasks', ...rows());
    view?.fill('last', last);
  }

  on('agent-task-changed', refresh);
  /** It takes the host's work, but has no agent to do it. */
  async function decline({ id, ticket }: Loose): Promise<void> {
    // The claim uses up the ticket, while the failure that follows names the automation by its id.
    // The claim has to be answered before the failure is reported.
    await call('agents.automations.claim', ticket);
    await call('agents.automations.fail', id, 'automation_desk_has_no_agent');
  }
  agentContribution('tasks', ({ message: { input } }) => {
    const { open, automation } = input as Loose;
    if (automation) {
      // Not awaited, so the host hears at once that the automation is accepted and learns of the
      // failure through the later calls.
      void decline(automation);
      return { accepted: true, id: automation.id };
    }
    if (!open) throw new Error('The sample only shows tasks');
    // The view named here is the one defined as 'task' below, which reads taskId from these
    // params.
    return { schemaVersion: 1, view: 'task', params: { taskId: open.taskId } };
  });
  views.define('tab', 'task', (tab) => tab.draw(h('p', {}, `This is ${tab.mount.instance.params.taskId}`)));
  // The view is drawn before anything is filled, since refresh needs the parts named 'last' and
  // 'tasks' to exist.
  views.panel('desk', async (panel) => {
    view = panel;
    panel.draw(
      h('p', { as: 'last', role: 'status', 'aria-label': 'Desk' }),
      h('input', {
        class: 'v-input',
        'aria-label': 'Title',
        on: { input: ({ value }: Loose) => void (title = value) },
      }),
      button('Choose', 'picker', (own) => own('agents.chooseProviders', 'worker')),
      button('Create', 'agent-task-create', async (own) => {
        // The person may type the next title before the answers are here.
        const intent = { kind: 'review', title };
        // The title is also the idempotency key, so creating twice with an unchanged title sends
        // the same key twice.
        await own('agents.tasks.create', await admission(), intent, { idempotencyKey: intent.title });
      }),
      button('Ask the worker', 'dialog', async () => {
        // The lease covers the call to the worker's tool and is given back after the answer. The
        // tool's name is built from the part of the canonical id before the slash:
        // "sample.helper/worker" would lead to "sample.helper/look".
        const { leaseId } = await call('agents.attempt', await admission());
        const { entries } = await call('agents.project', 'worker');
        const [owner] = entries[0].canonicalId.split('/');
        const answer = await call('agents.invokeDependency', leaseId, `${owner}/look`, 'invoke', null);
        await call('agents.releaseLease', leaseId);
        return answer.content[0].text;
      }),
      button('Enable automation', 'dialog', async () => {
        // Enables the first automation in the list, with the digest from that same listing, so
        // that the two belong together.
        const [{ id, digest }] = await call('agents.automations.list');
        return (await call('agents.automations.enable', id, digest)).status;
      }),
      button('Past runs', 'dialog', () => call('agents.automations.history')),
      h('div', { as: 'tasks', role: 'list', 'aria-label': 'Tasks' }),
    );
    // Watching begins before the first listing, so that a change between the two is still
    // announced.
    await call('agents.tasks.watch', true);
    await refresh();
  });
});
