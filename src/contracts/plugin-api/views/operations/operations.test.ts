/*
 * Tests the checks of view operations through their public entry points. A table gives each
 * operation a good record along with small changes that must pass or be refused, so a refusal can
 * be traced to the one thing that was changed. Further tests pin the exact text of refusals for
 * whole batches and the rules for event data. The helpers at the top build the records, several of
 * them sized to land exactly on a limit.
 */
import { expect, test } from 'vitest';
import { hostileValues, withHostileMembers } from '../../workers/testing/hostile-values.ts';
import { REF } from '../../workers/testing/sample-calls.ts';
import { isPluginViewEventData } from './events.ts';
import { PLUGIN_VIEW_LIMITS, VISUAL_PROPS_MAX_CHARS } from './limits.ts';
import { firstRefusedPluginViewOp, isPluginViewOp } from './operations.ts';

/**
 * Makes a record whose values repeat its keys: `words('cut empty')` gives `{ cut: 'cut', empty:
 * 'empty' }`. It serves for maps of classes and labels.
 */
const words = (list: string) => Object.fromEntries(list.split(' ').map((name) => [name, name]));
/**
 * Wraps a record as the props of a widget, so the changes in a case apply to the props and not to
 * the operation around them.
 */
const component = (name: string) => (props: object) => ({ op: 'host-component', version: 1, component: name, props });
/**
 * For operations that hold their record under `props` without a widget name or version.
 */
const carrying = (op: string) => (props: object) => ({ op, props });
/**
 * For cases whose record is already the operation, so that a change can replace its own members,
 * even `id`.
 */
const itself = (op: object) => op;
/**
 * Derives the names from the key: `item('a')` has the trigger `a-t` and the panel `a-p`. The
 * second argument forces a clash: `item('b', 'a-p')` gives b a trigger with the name of a's panel.
 */
const item = (key: string, trigger = `${key}-t`) => ({ key, trigger, panel: `${key}-p` });
const row = { id: 'a', label: 'A' };
/**
 * Sized for the limit on all texts together: 16 of them hold 16 × 4096 = 65,536 units and pass.
 * The 17th makes 69,632 and is refused, although 32 items are allowed.
 */
const suggestion = (id: number) => ({ id: `s${id}`, label: '', insertText: 'x'.repeat(4096) });
/**
 * The callback gets the index, so `several(3, Number)` gives 0, 1, 2.
 */
const several = <T>(count: number, make: (index: number) => T) => Array.from({ length: count }, (_, at) => make(at));
/**
 * The model is empty, so that the room left for it can be measured from the JSON text of the rest.
 */
const visual = { visualId: 'v', modelRevision: 0, accessibleLabel: '', model: '' };
/**
 * Each "x" adds one character to the JSON. The record takes 66, which leaves 262,144 - 66 =
 * 262,078: a model of that length just fits, and one more is too long.
 */
const visualRoom = VISUAL_PROPS_MAX_CHARS - JSON.stringify(visual).length;

/** How a record becomes an operation, a good record, changes that pass, and changes that are refused. */
const CASES: [(record: object) => object, object, object[], object[]][] = [
  [
    itself,
    { op: 'create', tag: 'div' },
    [],
    [{ id: 0 }, ...'a form iframe style script dialog svg'.split(' ').map((tag) => ({ tag }))],
  ],
  [
    itself,
    { op: 'attr', name: 'class', value: null },
    [{ name: 'data-state' }, { name: 'aria-label' }, { name: 'aria-owns' }],
    'href src srcset onclick name autofocus contenteditable popover popovertarget form formaction is aria-actions'
      .split(' ')
      .map((name) => ({ name })),
  ],
  [
    itself,
    { op: 'prop', name: 'value', value: '' },
    [],
    [{ name: 'innerHTML' }, { name: 'constructor' }, { value: {} }],
  ],
  [itself, { op: 'insert', parent: 0 }, [{ before: 2 }], [{ id: 0 }, { before: 0 }]],
  [
    itself,
    { op: 'create-editor', language: 'sql', highlight: {}, value: '' },
    [{ document: REF }, { highlight: { keyword: 'a b' }, keys: ['Mod-Enter'] }],
    [{ id: 0 }, { document: REF, value: 'x' }, { highlight: { other: 'a' } }, { keys: [''] }, { more: 1 }],
  ],
  [
    (options) => ({ op: 'listen', type: 'click', options }),
    {},
    [{ preventDefault: 'modifier', actionSlots: ['dialog'] }],
    [
      { actionSlots: [] },
      { actionSlots: ['dialog', 'dialog'] },
      { preventDefault: 1 },
      { preventDefaultKeys: [''] },
      { acceptTransfer: {} },
    ],
  ],
  [itself, { op: 'listen', type: 'scroll' }, [], [{ type: 'load' }, { options: { actionSlots: ['dialog'] } }]],
  [
    (record) => ({ op: 'canvas', commands: Object.values(record) }),
    { command: ['save'] },
    [
      ['fillText', 'a', Number.NaN, 0],
      ['setLineDash', ...several(32, Number)],
      ['set', 'lineCap', 'round'],
    ].map((command) => ({ command })),
    [
      [],
      ['drawImage'],
      ['moveTo', Number.NaN, 0],
      ['setLineDash', ...several(33, Number)],
      ['set', 'lineWidth', 1, 1],
      ['set', 'fillStyle', 'url(x)'],
    ].map((command) => ({ command })),
  ],
  [
    itself,
    { op: 'drag', dragType: 'text/plain', value: 'a' },
    [{ value: null }],
    [{ document: { key: 'k', text: '' } }],
  ],
  [
    component('local-controls'),
    { kind: 'tabs', revision: 1, items: [item('a'), item('b')], selected: 'a' },
    [{ kind: 'disclosure', selected: '' }],
    [{ selected: '' }, { selected: 'c' }, { items: [item('a'), item('b', 'a-p')] }],
  ],
  [
    carrying('split-pane'),
    {
      orientation: 'vertical',
      minFirstPermille: 450,
      minSecondPermille: 450,
      ratioPermille: 450,
      defaultRatioPermille: 550,
      splitRevision: 0,
    },
    [],
    [{ ratioPermille: 449 }, { defaultRatioPermille: 551 }, { minFirstPermille: 451, ratioPermille: 500 }],
  ],
  [
    component('suggestions'),
    { inputRevision: 0, replaceFrom: 1, replaceTo: 1, items: several(16, suggestion) },
    [],
    [{ replaceFrom: 2 }, { items: several(17, suggestion) }, { items: [suggestion(1), suggestion(1)] }],
  ],
  [
    component('text-log'),
    {
      ref: REF,
      timestamps: false,
      query: '',
      follow: true,
      lineCap: 1,
      classes: words('line match cut ansiPrefix'),
      labels: words('cut empty'),
    },
    [],
    [{ follow: undefined }, { lineCap: 0 }],
  ],
  [
    component('diff'),
    { rows: [{ kind: 'add', text: '' }], classes: words('row lineNumber text anchor') },
    [{ after: [{ row: 0, node: 5 }] }],
    [{ rows: [{ kind: 'hunk', text: '', anchor: false }] }, { after: [{ row: 1, node: 5 }] }],
  ],
  [
    component('lane-graph'),
    {
      laneCount: 2,
      lane: 1,
      beforeLanes: [],
      afterLanes: [0],
      parentLanes: [],
      mergedFrom: [],
      marker: 'merge',
      accessibility: { label: '' },
    },
    [],
    [
      { laneCount: 33 },
      { mergedFrom: [2] },
      { afterLanes: [0, 0] },
      { accessibility: { label: '', decorative: true } },
    ],
  ],
  [
    component('virtual-list'),
    {
      total: 1,
      rowHeightPx: 24,
      overscan: 0,
      windowRows: 1,
      classes: words('row selected focused spacer empty'),
      labels: words('empty'),
      page: { revision: 1, first: 0, rows: [row] },
    },
    [],
    [
      { total: 0 },
      { page: { revision: 1, first: 1, rows: [row] } },
      { total: 9, page: { revision: 1, first: 0, rows: [row, { ...row, id: 'b' }] } },
    ],
  ],
  [
    carrying('visual'),
    visual,
    [{ model: 'x'.repeat(visualRoom) }],
    [{ model: 'x'.repeat(visualRoom + 1) }, { model: 1n }, { visualId: '' }],
  ],
];

// The title shows only the index of the case, so inserting a case shifts the numbers of those
// after it.
test.each(CASES)('operation %#', (make, good, accepted, refused) => {
  // Lays the change over the good record before building the operation. The id of 1 comes first so
  // that a case can override it, as the changes with `id: 0` do.
  const passes = (change: object): boolean => isPluginViewOp({ id: 1, ...make({ ...good, ...change }) });
  // The empty change tests the good record itself; without it, a refusal could come from a flaw in
  // the record and not from the change. Comparing a list with an empty one makes a failure print
  // the changes at fault.
  expect([{}, ...accepted].filter((change) => !passes(change))).toEqual([]);
  expect(refused.filter(passes)).toEqual([]);
  // The answer is not looked at: this part fails only if the check throws on a hostile member
  // instead of refusing it.
  for (const op of withHostileMembers({ id: 1, ...make(good) }, hostileValues())) firstRefusedPluginViewOp([op]);
});

/**
 * A small valid operation, used to fill the oversized batch and to stand before a bad one.
 */
const focus = { op: 'focus', id: 1 };

// Each row is a batch and the text expected for it, where null means that nothing was refused. In
// `[focus, 7]` the good operation is passed over, and 7, having no name to report, gives
// "unknown". The last two rows differ only in the widget: null props are refused for "diff" and
// accepted for "suggestions".
test.each([
  [[], null],
  [{}, 'not a list of operations'],
  [several(PLUGIN_VIEW_LIMITS.opsPerBatch + 1, () => focus), 'more than 4096 operations'],
  [[focus, 7], 'unknown'],
  [[{ op: 'create', name: 'n', tag: 'script' }], 'create tag=script'],
  [[{ op: 'listen', id: 1, type: 'load' }], 'listen type=load'],
  [[{ op: 'remove', id: 0 }], 'remove'],
  [[{ op: 'host-component', version: 2, component: 'x' }], 'host-component unsupported_version version=2'],
  [[{ op: 'host-component', version: 1, component: 4 }], 'host-component unknown_component component=unknown'],
  [
    [{ op: 'host-component', id: 1, version: 1, component: 'diff', props: null }],
    'host-component invalid_props component=diff',
  ],
  [[{ op: 'host-component', id: 1, version: 1, component: 'suggestions', props: null }], null],
])('the reason of batch %#', (ops, reason) => {
  expect(firstRefusedPluginViewOp(ops)).toBe(reason);
});

test('event data has only known keys, each of its type', () => {
  // One refusal of each sort: a text one unit over 65,536, a number that is not finite, a number
  // in place of a boolean, a name that plain objects inherit, and an incomplete nested record.
  const refused: object[] = [
    { value: 'x'.repeat(65_537) },
    { top: Infinity },
    { open: 1 },
    { toString: '' },
    { transfer: {} },
  ];
  // The empty record shows that no key is required.
  expect([{}, { value: '', top: 0.5, open: true }].every(isPluginViewEventData)).toBe(true);
  expect(refused.filter(isPluginViewEventData)).toEqual([]);
});
