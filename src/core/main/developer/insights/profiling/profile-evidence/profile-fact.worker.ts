import { once } from 'node:events';
import { parentPort } from 'node:worker_threads';
import { profileFactOf, type ProfileFactTask } from './profile-fact.ts';

// A failure ends the thread, and reaches the host as the worker's error.
if (parentPort) {
  const [task] = await once(parentPort, 'message');
  parentPort.postMessage(await profileFactOf(task as ProfileFactTask));
}
