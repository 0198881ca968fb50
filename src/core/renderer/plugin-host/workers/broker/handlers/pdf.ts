/*
 * Hands PDF calls to the 'pdf' port, with the arguments and the answer unchanged. No state is kept
 * and no order is enforced here, so a page asked for after close is the port's matter.
 */
import { portOf, type BrokerHandlers } from '../contract.ts';

export const pdf: BrokerHandlers = {
  'documents.pdf.open': (call, args) => portOf(call, 'pdf').open(...args),
  'documents.pdf.page': (call, args) => portOf(call, 'pdf').page(...args),
  'documents.pdf.text': (call, args) => portOf(call, 'pdf').text(...args),
  'documents.pdf.links': (call, args) => portOf(call, 'pdf').links(...args),
  'documents.pdf.outline': (call, args) => portOf(call, 'pdf').outline(...args),
  'documents.pdf.meta': (call, args) => portOf(call, 'pdf').meta(...args),
  'documents.pdf.render': (call, args) => portOf(call, 'pdf').render(...args),
  'documents.pdf.print': (call, args) => portOf(call, 'pdf').print(...args),
  'documents.pdf.close': (call, args) => portOf(call, 'pdf').close(...args),
};
