/*
 * Forwards a plugin's PDF calls to the `pdf` port of the broker call, looked up anew for each one;
 * opening also cleans up after an abort, and printing runs inside `whileHostAsks`.
 */
import { portOf, type BrokerHandlers } from '../../contract.ts';

export const pdf: BrokerHandlers = {
  async 'documents.pdf.open'(call, args) {
    const port = portOf(call, 'pdf');
    // An abort is looked at only once the open has settled, so a document opened too late is
    // closed again.
    const opened = await port.open(...args);
    // Nobody would get its handle.
    if (call.effect?.signal.aborted) await port.close(opened.doc);
    return opened;
  },
  'documents.pdf.page': (call, args) => portOf(call, 'pdf').page(...args),
  'documents.pdf.text': (call, args) => portOf(call, 'pdf').text(...args),
  'documents.pdf.links': (call, args) => portOf(call, 'pdf').links(...args),
  'documents.pdf.outline': (call, args) => portOf(call, 'pdf').outline(...args),
  'documents.pdf.meta': (call, args) => portOf(call, 'pdf').meta(...args),
  'documents.pdf.render': (call, args) => portOf(call, 'pdf').render(...args),
  'documents.pdf.print': (call, args) =>
    call.host.actions.whileHostAsks(call.invocation, () => portOf(call, 'pdf').print(...args)),
  'documents.pdf.close': (call, args) => portOf(call, 'pdf').close(...args),
};
