/** A panel that tells what the plugin hears of the workbench: changed Markdown files, saves, the theme, the folders. */
import { plugin } from '../client.ts';
import { createViews, h } from '../view-builder.ts';

export const activate = plugin((client) => {
  const views = createViews(client);
  const heard: string[] = [];
  const nameOf = (path: string): string => path.slice(path.lastIndexOf('/') + 1);

  views.panel('soundings', (view) => {
    const tell = (line: string): void => {
      heard.push(line);
      view.fill('heard', ...heard.map((each) => h('p', { class: 'v-hint' }, each)));
    };
    client.on('fs-changed', ({ paths, bulk }) => tell(bulk ? 'many files' : `changed ${paths.map(nameOf).join(', ')}`));
    client.on('file-saved', ({ path }) => tell(`saved ${nameOf(path)}`));
    client.on('theme-changed', ({ theme }) => tell(`theme ${theme}`));
    client.on('workspace-changed', ({ folders }) => tell(`folders ${folders.length}`));
    view.draw(h('div', { class: 'v-panel', role: 'log', as: 'heard' }));

    const follow = (kind: string, filter?: object): void =>
      client.send({
        type: 'subscription-control',
        kind,
        revision: 1,
        entries: [{ id: kind, ...(filter && { filter }) }],
      });
    follow('theme');
    follow('folders');
    follow('fileSave');
    follow('fs', { include: ['*.md', '**/*.md'] });
  });
});
