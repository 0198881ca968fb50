/** A plain view of agent sessions: the tasks of the project, and the talk with the one that is chosen. */
import { plugin, type Call, type Invocation } from '../client.ts';
import { createViews, h, type View, type ViewNode } from '../view-builder.ts';
import { runAutomations } from './automations.ts';
import { copyNodes } from './copies.ts';
import { gatewayNodes } from './gateway.ts';
import { addAttempt, addTask, figuresOf, workstreamOf, type Attempt } from './ledger.ts';
import { provideTasks } from './provider.ts';
import { registryNodes } from './registries.ts';
import { createWorkstream, reviewNodes, workspaceIdOf, workstreamNodes } from './reviews.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

const TOOLS = ['claude', 'codex', 'copilot', 'zuzu'];
/**
 * The keys go to the host as the answer, the values are the labels of the buttons.
 */
const ANSWERS = { once: 'Allow once', session: 'Allow for the session', deny: 'Deny' };

/** The talk as it is read so far. */
class Talk {
  readonly attempt: Attempt;
  /**
   * Where the next `historyRead` goes on. A new Talk begins at 0 and so reads its attempt from the
   * start.
   */
  cursor = 0;
  /**
   * By message, call or sequence number. A Map keeps a key in its first place when its value is
   * replaced, so a line that grows doesn't move down the talk.
   */
  readonly lines = new Map<string, string>();
  /**
   * What was asked in full, by request id. The rows of a session tell which requests are pending,
   * and requestNodes takes the arguments and questions from here.
   */
  readonly requests = new Map<string, Loose>();

  constructor(attempt: Attempt) {
    this.attempt = attempt;
  }

  add({ type, seq, payload }: Loose): void {
    // Without a key of its own a line goes under its sequence number, so it stands apart from the
    // others.
    const put = (text: string, key = `${seq}`): void => void this.lines.set(key, text);
    if (type === 'message') {
      // A delta is added to what the message has so far; a whole message replaces it. With the
      // role `assistant`, the deltas `Hel` and `lo` give `assistant: Hel` and then `assistant:
      // Hello`, and a later whole text starts again from `assistant: `.
      const before = payload.delta ? (this.lines.get(payload.messageId) ?? `${payload.role}: `) : `${payload.role}: `;
      this.lines.set(payload.messageId, before + payload.text);
    }
    // A call comes again as its input grows.
    if (type === 'tool-call') put(`tool: ${payload.name}`, payload.callId);
    if (type === 'tool-result') put(`result: ${payload.status} ${payload.text}`);
    if (type === 'opaque') put(`note: ${payload.text}`);
    if (type === 'turn-end') put(`turn: ${payload.outcome}`);
    if (type === 'permission-request' || type === 'question-request') this.requests.set(payload.requestId, payload);
  }
}

export const activate = plugin((client) => {
  const { call } = client;
  // Unset until the panel is mounted. Until then show does nothing, and the task provider's
  // changes cause no refresh.
  let view: View | undefined;
  let rows: Loose[] = [];
  let talk: Talk | undefined;
  let status = 'Ready';
  /** Of the last refresh. A session that only begins can't be read yet, which must not hide what a button has done. */
  let trouble = '';
  let figures: Loose = null;
  let groups: Loose[] = [];
  let stream: Loose;
  let found: string[] = [];
  const fields = { prompt: '', model: 'default', effort: '', mode: '', image: '', query: '' };
  // The end of the queue of refreshes, as `last` is in the ledger.
  let work: Promise<unknown> = Promise.resolve();
  // A refresh that is queued but hasn't begun.
  let next: Promise<unknown> | undefined;

  // Turns any outcome but `ok` into an error with the host's code, so callers get the bare value.
  // `ask` lets a caller use the call of a certain invocation in place of the plugin's general one.
  async function service(operation: string, input: object = {}, ask: Call = call): Promise<Loose> {
    const answer = await ask('hostservice.call', 'agent-sessions', operation, input);
    if (answer.outcome !== 'ok') throw new Error(answer.code ?? answer.outcome);
    return answer.value;
  }

  const automations = runAutomations(client, service);

  const rowOf = (taskId?: string): Loose => rows.find(({ task }) => task.id === taskId);

  async function refresh(): Promise<void> {
    ({ rows } = await service('list'));
    // Another one may be chosen while this one is read.
    const read = talk;
    if (read) {
      // A task without a session has no history to ask for, so the loop below is skipped while the
      // figures, reviews and workstream are still read.
      const { session } = rowOf(read.attempt.taskId) ?? {};
      for (let more = session !== null && session !== undefined; more;) {
        const page = await service('historyRead', { ...read.attempt, cursor: read.cursor });
        for (const event of page.events) read.add(event);
        // The cursor moves once the page's events are added. If the next page fails, the following
        // refresh goes on after this one and doesn't add its deltas twice.
        ({ cursor: read.cursor, more } = page);
      }
      const { taskId } = read.attempt;
      figures = await figuresOf(call, taskId);
      ({ groups } = await service('reviewList', { taskId }));
      stream = await workstreamOf(call, taskId);
    }
    show();
  }

  /** One after another, so that no event is read twice. Whoever asks meanwhile shares the next one. */
  function update(): Promise<unknown> {
    // Three calls during a running refresh get the same promise, and one refresh follows instead
    // of three.
    next ??= work.then(async () => {
      // Cleared before the reading starts, not after it: whoever asks from here on may know of
      // something this refresh has already passed, and so gets another one.
      next = undefined;
      try {
        trouble = '';
        await refresh();
      } catch (error) {
        // Caught here so that the queue goes on, and drawn at once, because the failed refresh
        // didn't get as far as its own show.
        trouble = (error as Error).message;
        show();
      }
    });
    work = next;
    return next;
  }

  /** In the project; in a copy of its own; or in the copy of the task that is shown, beside it. */
  async function start(runtimeId: string, where: 'project' | 'copy' | 'beside' = 'project'): Promise<void> {
    const { version, runtimeBinding } = await service('probe', { runtimeId });
    // The workstream of the shown task must be looked up before `talk` is replaced below. If it
    // has none, a new workstream is made, as for a plain copy.
    const shared = where === 'beside' ? await workstreamOf(call, talk!.attempt.taskId) : null;
    const attempt = await addTask(call, `Task of ${runtimeId}`, runtimeBinding, await workspaceIdOf(call, service));
    // Chosen before the session is started, so the panel turns to the new task even if the start
    // fails.
    talk = new Talk(attempt);
    const selection = { model: 'default', effort: null };
    const place =
      where === 'project'
        ? { workspaceChoice: 'project' }
        : { workspaceChoice: 'isolated', workstreamId: shared?.id ?? (await createWorkstream(service, attempt)) };
    await service('start', { ...attempt, runtimeId, version, selection, ...place });
  }

  async function resume(): Promise<void> {
    const { taskId } = talk!.attempt;
    // Asked of the old attempt, whose history tells with what input its session can be resumed.
    const { resumeInput } = await service('historyRead', { ...talk!.attempt, cursor: talk!.cursor });
    const { version, runtimeBinding } = await service('probe', { runtimeId: resumeInput.runtimeId });
    // The attempt must be in the ledger before the host is asked to resume under its id.
    const attempt = await addAttempt(call, taskId, runtimeBinding);
    talk = new Talk(attempt);
    // Later spreads win: the input from the history goes over the attempt's fields, and the
    // version just probed over one from the history.
    await service('resume', { ...attempt, ...resumeInput, version });
  }

  async function prompt(): Promise<object> {
    const { model, effort, mode, image } = fields;
    // An empty effort is sent as null, while an empty mode leaves `permissionMode` out altogether,
    // since spreading an empty string adds nothing.
    const selection = { model, effort: effort || null, ...(mode && { permissionMode: mode }) };
    if (!image) return { text: fields.prompt, selection, attachments: [] };
    const [root] = await call('workspace.roots');
    const reference = { kind: 'project', root, path: image };
    // An image is staged with the host first, and the prompt then carries the row that the host
    // answers, not the path.
    const row = await service('stageImage', { ...talk!.attempt, image: reference, selection });
    return { text: fields.prompt, selection, attachments: [row] };
  }

  // Every press follows one course: `Send …` while the work runs, then `Send: done` or `Send: `
  // with the error's message, and a refresh. The work receives the call of this very press, which
  // it may use for what the host ties to the person's click.
  function button(label: string, work: (call: Call) => Promise<unknown>): ViewNode {
    const click = async (_data: unknown, { call: own }: Invocation): Promise<void> => {
      status = `${label} …`;
      show();
      // A rejection becomes the status text, so the refresh below follows a failed action too.
      status = await work(own).then(
        () => `${label}: done`,
        (error: Error) => `${label}: ${error.message}`,
      );
      await update();
    };
    return h('button', { class: 'v-btn', on: { click } }, label);
  }

  const field = (name: keyof typeof fields, label: string): ViewNode =>
    h('input', {
      class: 'v-input',
      'aria-label': label,
      on: { input: ({ value }: Loose) => void (fields[name] = value) },
    });
  // Adds the ids of the chosen attempt at the moment of the press, not those from when the button
  // was drawn.
  const onTalk = (operation: string, input: object = {}) => service(operation, { ...talk!.attempt, ...input });

  // Buttons for what the session waits on: three for each pending permission, and one for each
  // option of a pending question.
  function requestNodes({ permissions, questions = [] }: Loose): ViewNode[] {
    const isOpen = (row: Loose): boolean => row.status === 'pending';
    const asked = permissions
      .filter(isOpen)
      .flatMap(({ requestId, toolName, sensitive }: Loose) => [
        h(
          'p',
          {},
          `${toolName} asks${sensitive ? ' (look twice)' : ''}: ${talk!.requests.get(requestId)?.argumentsText}`,
        ),
        ...Object.entries(ANSWERS).map(([answer, label]) =>
          button(label, () => onTalk('permission', { requestId, answer })),
        ),
      ]);
    const questioned = questions.filter(isOpen).flatMap(({ requestId }: Loose) => {
      // The session's row can name a request whose event isn't in the talk yet. It is left out
      // until a later refresh has read it.
      const { questions: list = [] } = talk!.requests.get(requestId) ?? {};
      const [first] = list;
      if (!first) return [];
      // One press answers the whole request. The first question gets the chosen option, and each
      // further one its own first option: with three questions, pressing `b` sends `b` and the
      // first options of the second and third.
      const answers = (selected: string) =>
        list.map(({ id, options }: Loose, index: number) => ({
          questionId: id,
          selected: [index === 0 ? selected : options[0].id],
          text: null,
        }));
      return [
        h('p', {}, first.prompt),
        ...first.options.map(({ id, label }: Loose) =>
          button(label, () => onTalk('answer', { answer: { requestId, answers: answers(id) } })),
        ),
      ];
    });
    return [...asked, ...questioned];
  }

  /** What changes by itself. The fields and buttons stay as they are. */
  function show(): void {
    if (!view) return;
    // An empty trouble is dropped together with its dash, so the text is `Send: done` or `Send:
    // done — ` and the message.
    view.fill('status', [status, trouble].filter(Boolean).join(' — '));
    view.fill(
      'tasks',
      ...rows.map(({ task, session }, index) =>
        button(`${index + 1}. ${task.presentation.title} (${session?.state ?? task.state})`, async () => {
          // A task without a session gives a talk without attempt id and generation. The task id
          // is enough to read its figures, reviews and workstream, and the history isn't asked
          // for.
          const { attemptId, generation } = session ?? {};
          talk = new Talk({ taskId: task.id, attemptId, generation });
        }),
      ),
    );
    view.fill('found', ...found.map((line) => h('p', {}, line)));
    // Undefined when no task is chosen, which shows as `none, sound, 0 tokens, 0 micros` as long
    // as no figures have been read.
    const session = rowOf(talk?.attempt.taskId)?.session;
    const figure = [`${figures?.tokens.total.value ?? 0} tokens`, `${figures?.costs[0]?.micros ?? 0} micros`];
    view.fill('session', [session?.state ?? 'none', session?.failureCode ?? 'sound', ...figure].join(', '));
    view.fill('talk', ...[...(talk?.lines.values() ?? [])].map((line) => h('p', {}, line)));
    view.fill('requests', ...(session ? requestNodes(session) : []));
    // Reads the ledger anew each time it is called, since the revision in `stream` is as old as
    // the last refresh.
    const revisionOf = async (): Promise<number> => (await workstreamOf(call, talk!.attempt.taskId)).revision;
    view.fill(
      'reviews',
      ...reviewNodes(groups, service, button),
      ...(stream ? workstreamNodes(stream, service, button, revisionOf) : []),
    );
  }

  function draw(mounted: View): void {
    // Leaves its hits in `found`; the refresh after the press puts them on the panel.
    const search = async (): Promise<void> => {
      const { hits } = await service('search', { query: fields.query });
      found = hits.map(({ title, snippet }: Loose) => `${title}: ${snippet}`);
    };
    // An empty place, which show fills by the name given as `as`. The label is for finding it on
    // the page.
    const part = (as: string, role: string, label: string): ViewNode => h('div', { as, role, 'aria-label': label });
    mounted.draw(
      h(
        'div',
        { class: 'v-panel v-form' },
        part('status', 'status', 'Last'),
        h(
          'div',
          { class: 'v-toolbar' },
          ...TOOLS.map((tool) => button(`New ${tool}`, () => start(tool))),
          button('New claude in a copy', () => start('claude', 'copy')),
          button('New claude beside it', () => start('claude', 'beside')),
        ),
        part('tasks', 'list', 'Tasks'),
        part('session', 'note', 'Session'),
        part('talk', 'log', 'Talk'),
        part('requests', 'group', 'Requests'),
        part('reviews', 'region', 'Reviews'),
        field('prompt', 'Prompt'),
        field('model', 'Model'),
        field('effort', 'Effort'),
        field('mode', 'Permission mode'),
        field('image', 'Image'),
        h(
          'div',
          { class: 'v-toolbar' },
          button('Send', async () => onTalk('input', await prompt())),
          button('Queue', async () => onTalk('queueAdd', { prompt: await prompt() })),
          button('Interrupt', () => onTalk('interrupt')),
          button('Stop', () => onTalk('stop')),
          button('Resume', resume),
        ),
        field('query', 'Find'),
        button('Search', search),
        button('Take context', (call) => call('agents.tasks.watch', true)),
        part('found', 'list', 'Found'),
        ...copyNodes(client, mounted),
        ...gatewayNodes(client, mounted, routed),
        ...registryNodes(client, mounted),
        ...automations.nodes(mounted),
      ),
    );
  }

  // Used in draw above, which runs when the panel is mounted and thus after this is set.
  const routed = provideTasks(client, () => view && update(), automations);
  // With a session to open, the choice changes before the refresh, so that the refresh already
  // reads the new one.
  client.on('agent-ledger-changed', ({ openSession }) => {
    if (openSession) talk = new Talk(openSession);
    void update();
  });
  client.on('agent-task-ingress', async ({ kind, ingress, task, revision, content }) => {
    if (kind !== 'test-failures') return;
    // Attached first: if the host refuses the context, the status doesn't claim that it was taken.
    await call('agents.tasks.attachContext', task, revision, { schemaVersion: 1, ingress, staged: 1 });
    status = `Took: ${content.failures.map(({ message }: Loose) => message).join()}`;
    show();
  });
  const views = createViews(client);
  views.define('tab', 'task', (mounted) => {
    // Drawn from the rows of the last refresh. Without one, or for an unknown task, the title is
    // `A task`.
    const { taskId } = mounted.mount.params ?? {};
    const row = rows.find(({ task }) => task.id === taskId);
    mounted.draw(h('h1', {}, row?.task.presentation.title ?? 'A task'), h('p', {}, `${taskId}`));
  });
  views.panel('agents', async (mounted) => {
    // Set before the update below, whose show would otherwise have no view to fill.
    view = mounted;
    draw(mounted);
    await call('agents.ledger.watch', true);
    await update();
  });
});
