/** Opens SSH tunnels for the person and for other plugins. The status bar shows what became of each. */
import { plugin, type Call } from '../client.ts';

/** As saved in the project's "profiles.json". */
const SOURCE = 'profile-0123456789ab-0123456789ab';

export const activate = plugin(async ({ call, command, services }) => {
  const shown = new Set<string>();
  const open = new Map<string, unknown>();

  async function show(item: string, value: unknown): Promise<void> {
    const text = `ferry ${item}: ${typeof value === 'string' ? value : JSON.stringify(value)}`;
    await (shown.has(item) ? call('ui.updateStatusBarItem', item, text) : call('ui.addStatusBarItem', item, { text }));
    shown.add(item);
  }

  async function follow(item: string, tunnel: unknown, snapshot: { state: string; revision: number }): Promise<void> {
    for (let last = snapshot; ; last = await call('tunnels.watch', tunnel, last.revision)) {
      await show(item, last);
      if (last.state === 'closed' || last.state === 'closure-unknown') return;
    }
  }

  async function start(inCommand: Call, item: string, operationId: string): Promise<void> {
    const request = { localToolId: 'ssh', operationId, targetId: 'saved', params: { sourceId: SOURCE } };
    try {
      const { tunnel, snapshot } = await inCommand('tunnels.start', request);
      open.set(item, tunnel);
      void follow(item, tunnel, snapshot).catch((error: Error) => show(item, `gone: ${error.message}`));
    } catch (error) {
      await show(item, `failed: ${(error as Error).message}`);
    }
  }

  command('ssh.save', async ({ call: inCommand }) => {
    const [root] = await call('workspace.roots');
    const data = await call('storage.getDataRoot');
    await call('fs.writeTextIn', data, 'profiles.json', await call('fs.readTextIn', root, 'profiles.json'));
    const key = await call('resource.snapshot', root, 'key');
    await inCommand('secrets.importResource', key, 'keys', { recordId: 'boat', root }, 'absent');
    await show('save', 'done');
  });
  command('ssh.open', ({ call: inCommand }) => start(inCommand, 'open', 'ssh.open'));
  command('ssh.publish', ({ call: inCommand }) => start(inCommand, 'publish', 'ssh.publish'));
  command('ssh.close', async () => {
    for (const tunnel of open.values()) await call('tunnels.close', tunnel);
    open.clear();
    await show('close', 'done');
  });

  await services.provide('sample.tunnels', 1, {
    async dial(_request, { call: inCall }) {
      const request = { localToolId: 'ssh', operationId: 'ssh.dial', targetId: 'saved' };
      const { tunnel } = await inCall('tunnels.start', request);
      return { tunnel: services.open(() => call('tunnels.close', tunnel)) };
    },
  });
});
