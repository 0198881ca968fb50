/** The part of the sample by which outside agents call tools of this window, through the machine's gateway. */
import { ideToolInputSchema, ideToolWireName } from '#contracts/shared/ai-tasks/ide/tools.ts';
import type { Client, Invocation } from '../client.ts';
import { h, type View, type ViewNode } from '../view-builder.ts';
import type { RoutedCall } from './provider.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

/**
 * Lists no required properties, so a caller may leave out text; answer then puts an empty string
 * in its place.
 */
const object = (properties: object) => ({ type: 'object', properties });
const IDE_TOOLS = {
  'ide.symbols': 'Lists what a file declares.',
  'ide.references': 'Finds where a symbol is used.',
  'ide.callHierarchy': 'Finds what a function calls, and who calls it.',
} as const;
/**
 * The IDE tools get their wire names and schemas from the shared contract, so here only the
 * description is written by hand.
 */
const TOOLS = [
  ...Object.entries(IDE_TOOLS).map(([tool, description]) => ({
    name: ideToolWireName(tool as keyof typeof IDE_TOOLS),
    description,
    inputSchema: ideToolInputSchema(tool),
  })),
  { name: 'echo', description: 'Answers what it gets.', inputSchema: object({ text: { type: 'string' } }) },
  { name: 'remember', description: 'Keeps a text.', inputSchema: object({ text: { type: 'string' } }) },
  { name: 'wait', description: 'Never answers by itself.', inputSchema: object({}) },
];
/**
 * Must repeat names from TOOLS exactly, as both lists are published together.
 */
const MUTATING = ['remember'];
const failed = (text: string) => ({ isError: true, content: [{ type: 'text', text }] });

/**
 * Joins a polling loop to a few buttons. 'Start gateway' acquires and starts serve, which follows
 * the gateway's state, publishes the tools and passes each call to answer. Both write to said,
 * published and seen, and show draws these later.
 */
export function gatewayNodes({ call: background }: Client, view: View, routed: RoutedCall): ViewNode[] {
  let isOn = false;
  let said = 'off';
  // The generation and project for which the tools were last published; empty means they have to
  // be published.
  let published = '';
  const seen: string[] = [];
  let isShownSoon = false;
  /** Not with each call: drawing takes longer than the call. */
  function show(): void {
    // A request during the wait can be dropped, because the timer reads the state only when it
    // fires: ten calls within 200 ms make one drawing with the last four entries.
    if (isShownSoon) return;
    isShownSoon = true;
    setTimeout(() => {
      isShownSoon = false;
      view.fill('gateway', [said, published, ...seen.slice(-4)].join(', '));
    }, 200);
  }

  async function answer({ id, name, argsJson, route }: Loose): Promise<void> {
    seen.push(`call ${name} ${argsJson.slice(0, 100)}`);
    // Leaves the call open, which gives a cancel something to act on.
    if (name === 'wait') return;
    const args = JSON.parse(argsJson);
    // Names that begin with 'ide_' go to the window's own tools. Both a result and an error become
    // text, so a failed tool is still answered here.
    const text = name.startsWith('ide_')
      ? await routed(route, name, args).then(JSON.stringify, String)
      : `${name}: ${args.text ?? ''}`;
    await background('agents.gateway.result', id, { content: [{ type: 'text', text }] });
  }

  async function serve(): Promise<void> {
    // The revision moves on in the body: each request sends the one from the answer before,
    // starting at 0.
    for (let revision = 0; isOn;) {
      const { projection, items } = await background('agents.gateway.next', revision, 20_000);
      ({ revision } = projection);
      const { role, reason, serving, project } = projection;
      said = `${role} ${reason}${serving ? ' serving' : ''}`;
      const place = serving ? `${projection.owner?.generation} ${project}` : '';
      // Going from generation 2 to 3, or to another project, changes the place and publishes
      // again; an unchanged place does not.
      if (serving && published !== place) {
        // The place is kept only when publishing succeeded, so otherwise the next round tries
        // again.
        if (await background('agents.gateway.publishTools', TOOLS, MUTATING)) published = place;
      }
      // Forgotten on losing the role, so that serving the same place later publishes anew.
      if (!serving) published = '';
      for (const item of items) {
        if (item.kind === 'cancel') seen.push('cancel');
        // The next call need not wait until this one's answer has arrived.
        else
          void answer(item).catch(({ message }: Error) =>
            background('agents.gateway.result', item.id, failed(message)),
          );
      }
      show();
    }
  }

  const actions: Record<string, (invocation: Invocation) => Promise<unknown>> = {
    async 'Start gateway'() {
      const { role, reason } = await background('agents.gateway.acquire');
      said = `${role} ${reason}`;
      // A second press acquires again but starts no second loop. The flag is set before serve,
      // whose loop would otherwise end at once.
      if (!isOn) {
        isOn = true;
        void serve().catch((error: Error) => view.fill('gateway', `failed: ${error.message}`));
      }
    },
    async 'Stop gateway'() {
      // The loop looks at this between rounds, so a request already waiting is still handled when
      // it returns.
      isOn = false;
      said = (await background('agents.gateway.release')).role;
    },
    'New tokens': ({ call }) => call('agents.gateway.rotate'),
    'Copy full token': ({ call }) => call('agents.gateway.copyToken', 'full'),
    'Copy read token': ({ call }) => call('agents.gateway.copyToken', 'read'),
  };
  const button = (label: string): ViewNode => {
    const click = async (_data: unknown, invocation: Invocation): Promise<void> => {
      const outcome = await actions[label]!(invocation).then(
        () => 'done',
        (error: Error) => error.message,
      );
      // The action may have changed said, so the state line is drawn again, while the outcome goes
      // to a line of its own.
      show();
      view.fill('gateway-last', `${label}: ${outcome}`);
    };
    return h('button', { class: 'v-btn', on: { click: [click, { actionSlots: ['clipboard', 'dialog'] }] } }, label);
  };
  return [
    h('div', { as: 'gateway', role: 'status', 'aria-label': 'Gateway' }),
    h('div', { as: 'gateway-last', role: 'status', 'aria-label': 'Gateway action' }),
    h('div', { class: 'v-toolbar' }, ...Object.keys(actions).map(button)),
  ];
}
