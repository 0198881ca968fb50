/** Reads the tasks that other plugins share with the profile, once the person lets it. */
import { plugin, type Invocation } from '../client.ts';
import { createViews, h } from '../view-builder.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

export const activate = plugin((client) => {
  const { call, on } = client;
  createViews(client).panel('clerk', async (panel) => {
    // Handles a refusal by resolving with its message, so callers can show the result either way.
    const list = (): Promise<string> =>
      call('agents.tasks.list').then(
        ({ tasks }) => `Sees: ${tasks.map(({ title }: Loose) => title).join()}`,
        (error: Error) => error.message,
      );
    // The access is asked for through the click's own invocation, the rest through the ambient
    // call. A rejected request ends the handler before watching starts or the list is read again.
    const review = async (_data: unknown, invocation: Invocation): Promise<void> => {
      await invocation.call('agents.tasks.reviewAccess');
      await call('agents.tasks.watch', true);
      panel.fill('seen', await list());
    };
    panel.draw(
      h('p', { as: 'seen', role: 'status', 'aria-label': 'Clerk' }),
      h('button', { class: 'v-btn', on: { click: [review, { actionSlots: ['dialog'] }] } }, 'Ask for tasks'),
    );
    // Reads the whole list again on each change instead of patching the text shown.
    on('agent-task-changed', async () => panel.fill('seen', await list()));
    panel.fill('seen', await list());
  });
});
