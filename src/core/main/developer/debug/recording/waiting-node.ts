import { askNodeInspector } from '../protocol/node-inspector.ts';

/** Lets a Node program go on that waits for a debugger at its start. One that runs, or has ended, takes no notice. */
export async function releaseWaitingNode(port: number, signal: AbortSignal): Promise<void> {
  await askNodeInspector(port, { method: 'Runtime.runIfWaitingForDebugger' }, signal);
}
