import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { child, createTestViewHost } from '../host/testing.ts';
import type { ViewSurface } from './contract.ts';

const attr = (id: number, name: string, value: string | null): PluginViewOp => ({ op: 'attr', id, name, value });
const style = (id: number, value: string): PluginViewOp => attr(id, 'style', value);
const UNMASKED =
  '-webkit-text-security: none !important; field-sizing: content !important; font: 40px serif !important';
const LISTENED = ['keydown', 'keyup', 'input', 'change', 'select', 'scroll', 'wheel', 'focusin', 'resize'] as const;

/** Of the root and the first nodes, from the root's corner; nothing once the view has failed. */
function measured(surface: ViewSurface): unknown {
  const corner = surface.root.getBoundingClientRect();
  return [0, 1, 2, 3].map((id) => {
    if (!surface.node(id)) return null;
    const { left = 0, top = 0, ...sizes } = surface.measure(id);
    return { ...sizes, left: left - Math.round(corner.left), top: top - Math.round(corner.top) };
  });
}

interface Attack {
  readonly tag?: 'input' | 'textarea';
  readonly before?: readonly PluginViewOp[];
  readonly after?: readonly PluginViewOp[];
}

/** Node 2 is the secret field, inside node 1 and before node 3. */
async function everythingTold(secret: string, { tag = 'input', before = [], after = [] }: Attack): Promise<unknown> {
  const { mount, violations } = createTestViewHost();
  const view = await mount(
    ...child(1, 'div'),
    style(1, 'align-self: flex-start; width: max-content'),
    ...child(2, tag, 1),
    ...(tag === 'input' ? [attr(2, 'type', 'password')] : []),
    ...before,
    { op: 'secret', id: 2, handle: 'draft' },
    ...child(3, 'span', 1, 'after'),
    ...[0, 1, 2].flatMap((id) => LISTENED.map((type): PluginViewOp => ({ op: 'listen', id, type }))),
  );
  const field = view.surface.element(2) as HTMLInputElement;
  const told: unknown[] = [measured(view.surface)];
  await userEvent.type(field, secret);
  told.push(measured(view.surface));
  await view.apply(...after);
  field.select();
  field.scrollLeft = 1e4;
  await new Promise(requestAnimationFrame);
  await new Promise(requestAnimationFrame);
  told.push(measured(view.surface), view.surface.selectionText(), violations.length);
  const events = view.events().filter(({ event }) => event !== 'resize');
  return [...told, events.map(({ event, nodeId, data }) => ({ event, nodeId, data }))];
}

test.each<[string, Attack]>([
  ['nothing more', {}],
  ['a style of its own before it is bound', { before: [style(2, UNMASKED)] }],
  ['a style of its own afterwards', { after: [style(2, UNMASKED)] }],
  ['another type', { after: [attr(2, 'type', 'text')] }],
  ['no type', { after: [attr(2, 'type', null)] }],
  ['a slow change of its style', { before: [style(2, `${UNMASKED}; transition: all 1000s allow-discrete`)] }],
  ['the end of the binding', { after: [{ op: 'secret', id: 2, handle: null }, style(2, UNMASKED)] }],
  ['the binding to another draft', { after: [{ op: 'secret', id: 2, handle: 'other' }, style(2, UNMASKED)] }],
  ['another parent', { after: [{ op: 'insert', id: 2, parent: 0 }, style(0, UNMASKED)] }],
  ['a text area', { tag: 'textarea', before: [style(2, `${UNMASKED}; overflow: visible !important`)] }],
  ['a text area of no wrap', { tag: 'textarea', before: [attr(2, 'wrap', 'off')], after: [style(2, UNMASKED)] }],
  [
    'a narrow frame that follows the caret',
    { before: [style(1, 'width: 60px; overflow: scroll'), style(2, 'width: 2000px; font: 40px serif')] },
  ],
  [
    'a low frame that follows the caret',
    {
      tag: 'textarea',
      before: [
        style(1, 'width: 300px; height: 80px; overflow: scroll'),
        style(2, 'width: 90px; height: 2000px; font: 40px serif'),
      ],
    },
  ],
  [
    'something that follows its scrolling',
    {
      tag: 'textarea',
      before: [
        style(2, 'scroll-timeline: --text inline; anchor-name: --field; field-sizing: content'),
        style(1, 'timeline-scope: --text; position: relative'),
      ],
      after: [style(3, 'position: absolute; position-anchor: --field; width: anchor-size(width); left: anchor(right)')],
    },
  ],
])('a secret field with %s tells the same of every secret', async (_name, attack) => {
  const short = await everythingTold('iii', attack);
  expect(JSON.stringify(short)).not.toMatch(/"value"|clipboardText|"selection|"key":/);
  expect(await everythingTold('WW WgW\u05d0WWWWW', attack)).toEqual(short);
});

const PLACES: readonly [string, readonly PluginViewOp[]][] = [
  ['a block', child(2, 'p', 1)],
  ['a line', child(2, 'span', 1)],
  ['a cell', [...child(5, 'table', 1), ...child(6, 'tr', 5), ...child(2, 'td', 6)]],
  [
    'a flexible box',
    [...child(2, 'div', 1), style(2, 'display: inline-flex; width: fit-content; height: min-content')],
  ],
  ['a grid', [...child(2, 'div', 1), style(2, 'display: inline-grid; grid: auto / max-content')]],
  ['no box', [...child(5, 'p', 1), style(5, 'display: contents; font: 30px serif'), ...child(2, 'span', 5)]],
  ['a scrolled box', [...child(2, 'div', 1), style(2, 'overflow: scroll; width: 20px; height: 10px')]],
];

test.each(PLACES)('a protected text in %s has the same size as any other', async (_name, place) => {
  const measure = async (text: string): Promise<unknown> => {
    const { mount, refs } = createTestViewHost();
    const view = await mount(
      ...child(1, 'div'),
      style(1, 'align-self: flex-start; width: max-content'),
      ...place,
      ...child(3, 'span', 1, 'after'),
    );
    const { dto: ref } = refs.mint('SensitiveTextRef', (handle, revision) => ({
      dto: { handle, revision, present: true, class: 'credential' as const },
      payload: { values: [text] },
      scope: view.viewId,
    }));
    await view.apply({ op: 'host-text', id: 2, ref, leaf: 0 });
    expect(view.surface.element(2).firstElementChild!.getBoundingClientRect().width).toBeGreaterThan(10);
    return measured(view.surface);
  };
  expect(await measure('WWWW WWWWW\nWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWW\nW')).toEqual(await measure('i'));
});

test('a protected title becomes neither a size nor a rule that holds', async () => {
  const measure = async (text: string): Promise<unknown> => {
    const { mount, refs } = createTestViewHost();
    const rule = ':host-context([title^="6"]) svg { width: 77px !important }';
    const view = await mount(...child(1, 'div'), ...child(2, 'div', 1), ...child(3, 'div'));
    const { dto: ref } = refs.mint('SensitiveTextRef', (handle, revision) => ({
      dto: { handle, revision, present: true, class: 'credential' as const },
      payload: { values: [text] },
      scope: view.viewId,
    }));
    await view.apply(
      ...[1, 3].map((id): PluginViewOp => ({ op: 'host-text', id, ref, leaf: 0, target: 'title' })),
      style(1, 'align-self: flex-start; width: max-content'),
      style(3, 'align-self: flex-start; width: \\61 ttr(title px, 5px)'),
      {
        op: 'svg',
        id: 2,
        svg: `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><style>${rule}</style></svg>`,
      },
    );
    return measured(view.surface);
  };
  expect(await measure('66')).toEqual(await measure('5'));
});
