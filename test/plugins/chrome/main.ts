/** Declares every kind of chrome, counts the runs of one command, and asks the person things. */
import { plugin } from '../client.ts';

export const activate = plugin(async ({ call: unasked, command, on }) => {
  // Counts from activation on. It is raised before the text is built, so the first run shows
  // `Counted 1`.
  let runs = 0;
  await unasked('ui.addStatusBarItem', 'line', { id: 'count', text: 'Counted 0' });
  command('chrome.count', ({ call }) => call('ui.updateStatusBarItem', 'line', `Counted ${++runs}`));

  command('chrome.ask', async ({ call }) => {
    const fruit = await call<string>('ui.pick', 'Which fruit?', [
      { value: 'pear', label: 'Pear' },
      { value: 'plum', label: 'Plum' },
    ]);
    // Both questions are asked at once, neither waiting for the other, but only after the fruit
    // has been picked.
    const [count, isSure] = await Promise.all([
      call<string>('ui.prompt', 'How many?'),
      call<boolean>('ui.confirm', 'Sure?'),
    ]);
    await call('clipboard.writeText', `${count} ${fruit}`);
    // Runs inside the command but through the call that is bound to no invocation. A refusal turns
    // into its message, and the notification below shows it.
    const refusal = await unasked<string>('ui.confirm', 'Unasked?').catch((error: Error) => error.message);
    await call('ui.notify', `${count} ${fruit} ${isSure} ${refusal}`);
  });

  command('chrome.bars', async ({ call }) => {
    await call('ui.addTitleBarItem', {
      id: 'own',
      text: 'Deploy',
      icon: 'zap',
      variant: 'accent',
      actionSlots: ['dialog'],
    });
    await call('ui.setCloseGuard', 'still deploying');
  });
  // Acts on whichever item the message names and changes its text only after a yes.
  on('titlebar-click', async ({ itemId }) => {
    if (await unasked<boolean>('ui.confirm', 'Deploy now?'))
      await unasked('ui.updateTitleBarItem', itemId, { text: 'Deployed' });
  });

  await unasked('terminal.setAssistant', 'help', { enabled: true, methods: ['commandFromText'] });
  // This message isn't among the requests that the client answers by itself, so the answer is a
  // call of its own that carries the same `requestId`.
  on('terminal-assistant-request', ({ requestId, input }) =>
    unasked('terminal.assistantResult', requestId, { value: { explanation: `The sample heard: ${input.text}` } }),
  );
});
