/** A module worker that plays a plugin over the port that it is given. */
import { BrokerResultAssembly } from '../lanes/result-assembly.ts';
import { isPluginWorkerHostMessage } from '../messages/table.ts';
import { verdictOf } from './message-cases.ts';

// A message without a port is dropped. Data that is not null gets one reply with its verdicts, and
// null data keeps the port open for the plugin's part.
addEventListener('message', ({ data, ports: [port] }: MessageEvent<unknown[] | null>) => {
  if (!port) return;
  if (data) return port.postMessage(data.map(verdictOf));
  const assembly = new BrokerResultAssembly();
  // The session and generation are taken off first, so the check judges the message without them.
  port.onmessage = ({ data: { sessionId: _session, generation: _generation, ...message } }) => {
    if (!isPluginWorkerHostMessage(message)) {
      port.postMessage({ protocol: 3, type: 'activation-failed', error: 'an invalid message' });
    } else if (message.type === 'init') {
      port.postMessage({ protocol: 3, type: 'activated' });
    } else if (message.type === 'invoke-command') {
      // The host's request id goes back as the invocation id, whereas 'w:1' names the call that
      // the worker makes itself.
      const call = { requestId: 'w:1', method: 'ui.prompt', args: ['Say a lot'], invocationId: message.requestId };
      port.postMessage({ protocol: 3, type: 'broker-call', ...call });
    } else {
      const progress = assembly.accept(message);
      if (progress.status === 'pending') return;
      const outcome = progress.status === 'result' ? progress.result : { ok: false, error: 'refused' };
      // The outcome is spread first, so none of its members can replace the three after it. The id
      // is fixed, so a test has to invoke its command as 'h:1' for the result to match.
      port.postMessage({ ...outcome, protocol: 3, type: 'command-result', requestId: 'h:1' });
    }
  };
});
