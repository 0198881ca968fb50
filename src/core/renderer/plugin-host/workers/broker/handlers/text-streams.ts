/*
 * Passes a plugin's text stream calls on to the host under the plugin's principal. The window
 * keeps a ref of its own for the streams created here, so creating adopts the host's stream into
 * the registry and closing releases it again. A wait in log mode, and a wait for readiness, answer
 * null at once without asking the host.
 */
import { adoptHostRef } from '../../bridges/adopted-refs.ts';
import type { BrokerHandlers } from '../contract.ts';

/** The host judges every stream ref: it also mints some itself, for a process's output, which the window never sees. */
export const textStreams: BrokerHandlers = {
  'textStream.create': ({ host, api, principal, effect }, [declaration]) =>
    adoptHostRef(
      host.refs,
      'TextStreamRef',
      effect?.signal,
      () => api.textStreamCreate(declaration, principal),
      (stream) => api.textStreamClose(stream, principal),
    ),
  'textStream.append': ({ api, principal }, args) => api.textStreamAppend(...args, principal),
  'textStream.end': ({ api, principal }, args) => api.textStreamEnd(...args, principal),
  'textStream.fail': ({ api, principal }, args) => api.textStreamFail(...args, principal),
  'textStream.read': ({ api, principal }, [stream, cursor]) => api.textStreamRead(stream, cursor, principal),
  'textStream.snapshot': ({ api, principal }, args) => api.textStreamSnapshot(...args, principal),
  async 'textStream.close'({ host, api, principal }, [stream]) {
    // The host closes first: if it refuses, the error leaves the window's ref in place.
    await api.textStreamClose(stream, principal);
    host.refs.release('TextStreamRef', stream);
  },
  'textStream.wait': ({ api, principal }, [stream, cursor, timeoutMs, mode]) =>
    mode === 'log' ? null : api.textStreamWait(stream, cursor, timeoutMs, principal),
  'textStream.waitReady': () => null,
};
