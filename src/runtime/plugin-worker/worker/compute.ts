/** The runtime of a compute worker. It gets the verified text of its entry and the port to its plugin, once. */
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import type { ComputeReport, ComputeStart } from '../contract.ts';

const report = (message: ComputeReport): void => self.postMessage(message);

async function start({ source }: ComputeStart, port: MessagePort | undefined): Promise<void> {
  const address = URL.createObjectURL(new Blob([source], { type: 'text/javascript' }));
  try {
    const entry = (await import(address)) as { activate?: unknown };
    if (typeof entry.activate !== 'function') throw new Error('The compute entry exports no activate function');
    await entry.activate(port);
    report({ type: 'ready' });
  } catch (error) {
    report({ type: 'failed', error: pluginErrorText(error) });
  } finally {
    URL.revokeObjectURL(address);
  }
}

onmessage = ({ data, ports }: MessageEvent<ComputeStart>) => {
  onmessage = null;
  void start(data, ports[0]);
};
