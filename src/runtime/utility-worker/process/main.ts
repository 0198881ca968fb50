/*
 * Answers each message from the parent process with one reply.
 */
import { handleUtilityTask } from '../tasks.ts';

process.on('message', (request) => process.send?.(handleUtilityTask(request)));
