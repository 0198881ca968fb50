/** Reads for the host what the Quorvane service announces, and writes what it is sent. */
import { checkUtilityRequest, failureReply, successReply } from '#contracts/plugin-api/utility/program.ts';
import { quorvaneCodec } from './operations.ts';

process.on('message', (request) => {
  try {
    const { operation, bytes } = checkUtilityRequest(request, ['discover', 'bind', 'query', 'body']);
    const { facts, text } = quorvaneCodec(operation, new TextDecoder().decode(bytes));
    process.send?.(successReply(request, { facts, bytes: new TextEncoder().encode(text) }));
  } catch (error) {
    process.send?.(failureReply(request, error));
  }
});
