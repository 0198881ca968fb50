/*
 * Answers each message from the parent process with the handler's reply.
 */
import { handlePluginConfigParserTask } from '../handler.ts';

process.on('message', (request) => process.send?.(handlePluginConfigParserTask(request)));
