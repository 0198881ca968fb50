/** A side panel with a filter, a list and an editor, and a dialog that adds to the list. */
import { plugin, type Invocation } from '../client.ts';
import { component, createViews, editor, h, type View } from '../view-builder.ts';

export const activate = plugin((client) => {
  const views = createViews(client);
  const stations = ['Brest', 'Cuxhaven', 'Dover'];
  let panel: View;
  let filter = '';
  let dialog: unknown;

  const say = (text: string): void => panel.fill('status', text);
  const rows = () =>
    stations
      .filter((name) => name.includes(filter))
      .map((name) => h('button', { class: 'v-row', on: { click: () => say(`Chose ${name}`) } }, name));

  async function add(_data: unknown, { call }: Invocation): Promise<void> {
    dialog = await call('view.openDialog', 'add-station');
  }

  function onFilter({ value }: { value: string }): void {
    filter = value;
    panel.fill('list', ...rows());
  }

  async function onQuery(_data: unknown, { call }: Invocation): Promise<void> {
    say(await call('view.editorText', panel.viewId, panel.ids['query']));
  }

  views.panel('stations', (view) => {
    panel = view;
    view.draw(
      h(
        'div',
        { class: 'v-panel v-form' },
        h('input', { class: 'v-input', 'aria-label': 'Filter', placeholder: 'Filter', on: { input: onFilter } }),
        h('div', { class: 'v-list', as: 'list' }, ...rows()),
        editor(
          { language: 'sql', value: 'select 1 from tides', placeholder: 'Query' },
          { as: 'query', on: { input: onQuery } },
        ),
        h(
          'div',
          { class: 'v-toolbar' },
          h('button', { class: 'v-btn v-primary', on: { click: [add, { actionSlots: ['dialog'] }] } }, 'Add station'),
          h('button', { class: 'v-btn', on: { click: () => view.change(9999, { op: 'remove' }) } }, 'Break'),
        ),
        h('p', { class: 'v-hint', role: 'status', as: 'status' }, 'Nothing chosen'),
      ),
    );
  });

  views.define('dialog', 'add-station', (view) => {
    let name = '';
    const field = (label: string, input: ReturnType<typeof h>) =>
      h('label', { class: 'v-field' }, h('span', { class: 'v-label' }, label), input);
    const close =
      (outcome: string) =>
      (_data: unknown, { call }: Invocation) =>
        call('view.closeDialog', dialog, outcome, outcome === 'submit' ? { name } : null);
    function onName({ value, inputRevision }: { value: string; inputRevision: number }): void {
      name = value;
      const known = ['Le Conquet', 'Le Havre'].filter((each) => each.startsWith(value));
      const items = known.map((each) => ({ id: each.replace(' ', '-'), label: each, insertText: each }));
      const set = { inputRevision, replaceFrom: 0, replaceTo: value.length, items };
      view.change('name', component('suggestions', items.length > 0 ? set : null));
    }
    const onKey = (data: { secretDraft: { length: string } }) =>
      view.fill('hint', `The key is ${data.secretDraft.length}`);
    const onTidal = ({ checked }: { checked: boolean }) =>
      view.fill('hint', checked ? 'It has tides' : 'It has no tides');
    view.draw(
      h(
        'div',
        { class: 'v-form' },
        field(
          'Name',
          h('input', {
            class: 'v-input',
            as: 'name',
            on: { input: onName, suggestion: ({ suggestionId }) => (name = suggestionId.replace('-', ' ')) },
          }),
        ),
        h('label', { class: 'v-check' }, h('input', { type: 'checkbox', on: { change: onTidal } }), 'Tidal'),
        h('p', { class: 'v-hint', as: 'hint' }, 'It has no tides'),
        field(
          'Access key',
          h('input', {
            class: 'v-input',
            type: 'password',
            ops: [{ op: 'secret', handle: 'key' }],
            on: { input: onKey },
          }),
        ),
      ),
      h(
        'div',
        { class: 'v-modal-actions' },
        h('button', { class: 'v-btn', on: { click: close('cancel') } }, 'Cancel'),
        h('button', { class: 'v-btn v-primary', on: { click: close('submit') } }, 'Add'),
      ),
    );
  });

  client.on('dialog-closed', ({ outcome, result }) => {
    if (outcome === 'submit') stations.push(result.name);
    panel.fill('list', ...rows());
    say(`The dialog ended with ${outcome}`);
  });
});
