/** Has a tunnel opened by another plugin, and lets its own sidecar tell where that stands. */
import { plugin } from '../client.ts';

export const activate = plugin(({ call, command }) => {
  // Kept across commands: the first outcome adds the status bar item and later ones update it.
  let shown = false;
  let tunnel: unknown;

  async function show(work: () => Promise<unknown>): Promise<void> {
    // A failure of the work becomes the text to show, so the status bar tells how each command
    // ended.
    const value = await work().catch((error: Error) => `failed: ${error.message}`);
    const text = `dialler: ${JSON.stringify(value)}`;
    await (shown ? call('ui.updateStatusBarItem', 'line', text) : call('ui.addStatusBarItem', 'line', { text }));
    shown = true;
  }

  command('dialler.connect', ({ call: inCommand }) =>
    show(async () => {
      const [root] = await call('workspace.roots');
      const saved = await call('fs.readTextIn', root, 'connections.json');
      // The connections are copied into the plugin's data before the dial, and the request is made
      // from the first item of that same text.
      await call('fs.writeTextIn', await call('storage.getDataRoot'), 'connections.json', saved);
      const [{ sshTunnelConnectionId: connectionId, host: remoteHost, port: remotePort }] = JSON.parse(saved).items;
      const request = { connectionId, remoteHost, remotePort };
      // Called through the command's own call, so that it belongs to what the person started. The
      // handle is kept for the sidecar's binding and for hanging up.
      tunnel = (await inCommand('services.call', 'tunnels', 1, 'dial', [request])).tunnel;

      const sidecarHandshake = JSON.parse(await call('fs.readTextIn', root, 'handshake.json'));
      const sidecar = await call('process.start', '', [], { sidecar: 'http', sidecarHandshake });
      const body = JSON.stringify({ operation: 'connect', payload: {} });
      const post = { method: 'POST', timeoutMs: 30_000, body };
      const bindings = { networkEndpoints: { tunnelEndpoint: { handle: tunnel } } };
      const answer = await call('process.sidecarCall', sidecar, '/echo', post, 'connect', bindings);
      // The outer parse opens the sidecar's answer and the inner one the request body that it
      // repeats. What is shown is thus the payload as it reached the sidecar.
      return JSON.parse(JSON.parse(answer.body).body).payload;
    }),
  );
  command('dialler.hang-up', () =>
    show(async () => {
      await call('services.closeHandle', tunnel);
      return 'hung up';
    }),
  );
});
