/** The controls of one private copy of the project: opened, worked in by a terminal, reviewed and delivered. */
import type { Client, Invocation } from '../client.ts';
import { h, type View, type ViewNode } from '../view-builder.ts';
import { addTask, figuresOf } from './ledger.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

/**
 * Builds the panel around one lease. 'Open copy' or 'Find copy' must come first, since the later
 * workspace calls send the lease they store. Each answer with a view passes through seen, which
 * keeps it in last; Apply, Commit and Push take the reviewed digest from there, so they need an
 * answer that has a review.
 */
export function copyNodes({ call: background }: Client, view: View): ViewNode[] {
  const fields = { base: '', command: '', branch: '', expected: '' };
  let lease: Loose = null;
  let last: Loose = null;
  // Set by Commit and sent by Push, so Push delivers the latest commit made from this panel.
  let commit = '';
  let taskId = '';
  // Counts on from the clock, so that a panel built again does not start with numbers already
  // used. Commit and Push share it.
  let proposals = Date.now();

  /** A refusal is an answer with a code. */
  function valueOf(answer: Loose): Loose {
    // Turns a refusal into an error, which the click handler shows as "code: detail".
    if (!answer.ok) throw new Error(`${answer.code}: ${answer.detail}`);
    return answer.value;
  }
  // Reads the lease when called, so it uses the newest one.
  const on = async (method: string, ...args: unknown[]): Promise<Loose> =>
    valueOf(await background(`agents.workspace.${method}`, lease, ...args));
  // Remembers the view and puts it on one line: state 'open', applied, and an entry of kind 'add'
  // for a.txt give "open, applied, add a.txt".
  const seen = (found: Loose): string => {
    last = found;
    const files = found.review?.entries.map(({ kind, path }: Loose) => `${kind} ${path}`) ?? [];
    return [found.state, ...(found.applied ? ['applied'] : []), ...(found.recovery ?? []), ...files].join(', ');
  };
  // A function, so that each press takes the current fields and review. A filled 'Remote commit'
  // means updating a remote branch, an empty one creating a branch.
  const delivery = () => ({
    artifactDigest: last.review.changeSetDigest,
    branch: fields.branch,
    refMode: fields.expected ? 'update-remote-branch' : 'create-branch',
  });

  const actions: Record<string, (invocation: Invocation) => Promise<string>> = {
    async 'Open copy'() {
      const [root] = await background('workspace.roots');
      const request = { taskId: 'copy', attemptId: 'first', mode: 'isolated', automation: false };
      const rule = { id: 'all', include: ['**'], exclude: [], content: 'opaque-bytes', executable: 'allow-toggle' };
      const operations = ['create', 'delete', 'rename', 'replace'];
      // One rule covers all paths and permits the four operations listed above.
      const writePolicy = { format: 'agent-change-policy@1', rules: [{ ...rule, operations }] };
      const opened = await background('agents.workspace.open', root, {
        ...request,
        baseRevision: `git:${fields.base}`,
        writePolicy,
      });
      const held = valueOf(opened);
      ({ lease } = held);
      return seen(held.view);
    },
    async 'Find copy'() {
      // Uses the same task and attempt ids as 'Open copy'; with others it would ask for a
      // different copy.
      const held = valueOf(await background('agents.workspace.reattach', { taskId: 'copy', attemptId: 'first' }));
      ({ lease } = held);
      return seen(held.view);
    },
    async 'Run in copy'({ call }) {
      const launch = { command: '/bin/sh', args: ['-c', fields.command] };
      // Goes through the call of the click, not the background one, as do the other terminal
      // launches; the button declares the 'terminal-launch' slot for it.
      await call('agents.workspace.openTerminal', lease, launch, { title: 'Copy' });
      return 'started';
    },
    async 'Run tool in copy'({ call }) {
      await call('terminal.launchSpec', { tool: 'shell', operation: 'sign', lease, title: 'Tool' });
      return 'started';
    },
    /** The task is there before its terminal, and nobody tells which session the tool begins. */
    async 'Run as Codex'({ call }) {
      // A fresh id per press gives each launch a goal of its own.
      const goalRef = { kind: 'native-session', id: `codex:native-session:${crypto.randomUUID()}` };
      ({ taskId } = await addTask(background, 'Codex', null, 'project', { kind: 'native-session', goalRef }));
      await call('terminal.launch', '/bin/sh', ['-c', fields.command], { title: 'Codex' });
      return 'started';
    },
    'Codex usage': async () => `${(await figuresOf(background, taskId))?.tokens.total.value ?? 'no'} tokens`,
    Scan: async () => seen(await on('scan')),
    async Apply() {
      const { revision, review } = last;
      // The key follows the revision: two presses at revision 3 both send 'apply-3', and a view
      // with a new revision gives a new key.
      const reviewed = { revision, reviewedDigest: review.changeSetDigest, idempotencyKey: `apply-${revision}` };
      return seen(await on('apply', reviewed));
    },
    Continue: async () => seen(await on('resolveRecovery', 'continue-apply')),
    'Roll back': async () => seen(await on('resolveRecovery', 'rollback-apply')),
    async Commit() {
      // Each press is a proposal of its own, so that none is answered from memory.
      const proposal = { ...delivery(), proposalDigest: `commit ${(proposals += 1)}`, message: 'Of an agent' };
      ({ commit } = await on('commit', proposal));
      return commit;
    },
    async Push() {
      const proposal = { ...delivery(), proposalDigest: `push ${(proposals += 1)}`, commit, remote: 'origin' };
      // The key is left out altogether when the field is empty, matching the 'create-branch' mode
      // in delivery.
      const expected = fields.expected ? { expectedRemoteCommit: fields.expected } : {};
      return (await on('push', { ...proposal, ...expected, remoteRef: `refs/heads/${fields.branch}` })).remoteCommit;
    },
    'Discard copy': async () => seen(await on('discard')),
  };

  const button = (label: string): ViewNode => {
    const click = async (_data: unknown, invocation: Invocation): Promise<void> => {
      view.fill('copy', `${label} …`);
      // The invocation is handed on because some actions need its call; a failure is shown in
      // place of an answer.
      const answer = await actions[label]!(invocation).catch((error: Error) => error.message);
      view.fill('copy', `${label}: ${answer}`);
    };
    return h('button', { class: 'v-btn', on: { click: [click, { actionSlots: ['terminal-launch'] }] } }, label);
  };
  // Typing only stores the value, and an action reads it when pressed.
  const field = (name: keyof typeof fields, label: string): ViewNode =>
    h('input', {
      class: 'v-input',
      'aria-label': label,
      on: { input: ({ value }: Loose) => void (fields[name] = value) },
    });
  return [
    h('div', { as: 'copy', role: 'status', 'aria-label': 'Copy' }),
    field('base', 'Base commit'),
    field('command', 'Command'),
    field('branch', 'Branch'),
    field('expected', 'Remote commit'),
    h('div', { class: 'v-toolbar' }, ...Object.keys(actions).map(button)),
  ];
}
