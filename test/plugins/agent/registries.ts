/** The part of the sample in which the person registers MCP servers and skills, and gives them to an agent. */
import type { Client, Invocation } from '../client.ts';
import { h, type View, type ViewNode } from '../view-builder.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

const SKILL = {
  id: 'review',
  name: 'review',
  targets: ['claude'],
  files: [{ path: 'SKILL.md', text: '---\ndescription: Reads a change.\n---\nRead it twice.\n' }],
};

/**
 * Two ways of calling are at work here. The client's own `call`, renamed `background`, reads the
 * registries, saves servers and skills and signs in; the `call` that arrives with a click carries
 * the token and the publishing. The new name keeps the two from shadowing each other.
 */
export function registryNodes({ call: background }: Client, view: View): ViewNode[] {
  // These three live as long as the nodes do. `serverOf` is a function so that it takes the
  // address as it stands at the click, not as it was when the buttons were built.
  let address = '';
  let draft: Loose = null;
  let applied = 0;
  const serverOf = () => ({
    id: 'web',
    name: 'web',
    transport: 'http',
    command: null,
    args: [],
    url: address,
    agents: ['claude'],
    credentialNames: ['TOKEN'],
  });
  // Throws if no document has the scope "machine". Each save reads its registry anew and passes on
  // this digest.
  const digestIn = ({ documents }: Loose) => documents.find(({ scope }: Loose) => scope === 'machine').digest;
  const servers = () => background('agents.mcpRegistry.inspect');
  const skills = () => background('agents.skillsRegistry.inspect');

  // Turns a refusal into an exception, so that the button shows the answer's code where "done"
  // would stand.
  function done(answer: Loose): string {
    if (!answer.ok) throw new Error(answer.code);
    return 'done';
  }
  // The slot both picks the registry to read and names the binding: "registry" gives `{ registry:
  // { sourceId: 'mcp-registry', generation } }`.
  async function publish(localId: string, sourceId: string, slot: string, params: object, { call }: Invocation) {
    const { generation } = await (slot === 'registry' ? servers() : skills());
    const request = {
      localId,
      operationId: 'replace-owned',
      params: { scope: 'machine', ...params },
      bindings: { [slot]: { sourceId, generation } },
    };
    // The count rises with each attempt, even one that then fails, so no two clicks share a key:
    // "publish-1", then "publish-2".
    const options = { idempotencyKey: `publish-${(applied += 1)}` };
    return JSON.stringify(await call('configTargets.applyMany', [request], options));
  }

  const actions: Record<string, (invocation: Invocation) => Promise<string>> = {
    'Save server': async () =>
      done(await background('agents.mcpRegistry.save', 'machine', digestIn(await servers()), serverOf())),
    'Save its token': async ({ call }) => {
      // Until the token's field has reported a draft this is null, and taking it apart throws; the
      // button then shows that error's message.
      const { handle, generation } = draft;
      const place = ['machine', digestIn(await servers()), 'web', 'TOKEN'];
      return done(await call('agents.mcpRegistry.credential', ...place, { handle, generation }));
    },
    // Whole, so that a test sees all that the plugin gets.
    'Sign in': async () => JSON.stringify(await background('agents.mcpRegistry.oauth', 'machine', 'web', 'TOKEN')),
    'Save skill': async () =>
      done(await background('agents.skillsRegistry.save', 'machine', digestIn(await skills()), SKILL)),
    'Give server to Claude': (invocation) =>
      publish('mcp', 'mcp-registry', 'registry', { serverId: 'web' }, invocation),
    'Give skill to Claude': (invocation) =>
      publish('skills', 'skills-registry', 'skills', { skillIds: ['review'] }, invocation),
    'List registries': async () => JSON.stringify([(await servers()).rows, (await skills()).rows]),
  };
  const button = (label: string): ViewNode => {
    const click = async (_data: unknown, invocation: Invocation): Promise<void> => {
      view.fill('registry', `${label} …`);
      // The label is a key of `actions`, so the lookup finds something. Every action returns a
      // promise, hence whatever it throws ends here as text and the status never stays at "…".
      const outcome = await actions[label]!(invocation).catch((error: Error) => error.message);
      view.fill('registry', `${label}: ${outcome}`);
    };
    return h('button', { class: 'v-btn', on: { click: [click, { actionSlots: ['dialog'] }] } }, label);
  };
  return [
    h('div', { as: 'registry', role: 'status', 'aria-label': 'Registry' }),
    h('input', {
      class: 'v-input',
      'aria-label': 'Server address',
      on: { input: ({ value }: Loose) => void (address = value) },
    }),
    h('input', {
      class: 'v-input',
      'aria-label': 'Server token',
      type: 'password',
      ops: [{ op: 'secret', handle: 'server-token' }],
      on: { input: ({ secretDraft }: Loose) => void (draft = secretDraft) },
    }),
    h('div', { class: 'v-toolbar' }, ...Object.keys(actions).map(button)),
  ];
}
