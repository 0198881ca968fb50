/** Reads what other plugins lend it, and tries to do more with it than it may. */
import { plugin } from '../client.ts';

export const activate = plugin(({ services }) =>
  services.provide('sample.archive', 1, {
    // The attempts report as strings, so a refusal of one does not keep the others from being
    // tried.
    async study({ root, stream, document }, { call, message }) {
      // Gives the error's code, or its message when it has no code, instead of rejecting.
      const said = (work: Promise<unknown>): Promise<string> =>
        work.then(String, (error: { code?: string; message: string }) => error.code ?? error.message);
      // Tries to lend the received references onwards, naming the call being served as the parent.
      const passOn = call('services.call', 'itself', 1, 'study', [{ root, stream, document }], {
        parentCall: message.serviceCall,
      });
      return {
        file: await said(call('fs.readTextIn', root, 'a.txt')),
        written: await said(call('fs.writeTextIn', root, 'a.txt', 'overwritten')),
        streamed: await said(call('resource.readStream', stream)),
        document: await said(
          call('editor.snapshot', document).then((text: unknown) => call('resource.readText', text)),
        ),
        passedOn: await said(passOn),
      };
    },
  }),
);
