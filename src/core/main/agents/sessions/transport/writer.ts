/** Writes a session's commands to its tool, one after the other. */
import { inspectAiTaskGraph } from '#contracts/shared/ai-tasks/graph.ts';
import { AI_GATEWAY_SESSION_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { PLUGIN_NATIVE_LIMITS } from '#contracts/plugin-api/native/operations/vocabulary.ts';
import { jsonLine } from '#core/shared/text/json-line.ts';
import type { PluginNativeProcesses } from '../../../plugin-host/runtime/native/processes.ts';

export interface NativeSessionWriter {
  initialize(started: { readonly inputRevision: number }): void;
  /** Settles when the tool's input has taken all of it. After one failure every later write fails. */
  write(command: unknown): Promise<void>;
  /** When nothing is on its way any more. */
  joined(): Promise<void>;
}

/** The process table takes no replacement character, which may well stand in a person's text. */
function lineOf(command: unknown): Buffer {
  return Buffer.from(jsonLine(command).replaceAll('\uFFFD', String.raw`\ufffd`));
}

const isContinuation = (byte: number | undefined): boolean => byte !== undefined && (byte & 0xc0) === 0x80;

export function createNativeSessionWriter(input: {
  readonly processes: Pick<PluginNativeProcesses, 'write'>;
  readonly ownerId: string;
  readonly installationId: string;
  readonly current: () => { readonly process: PluginRef };
  readonly assertCurrent: () => void;
}): NativeSessionWriter {
  const { processes, ownerId, installationId, current, assertCurrent } = input;
  let revision = 0;
  let hasFailed = false;
  let tail: Promise<unknown> = Promise.resolve();

  async function send(command: unknown): Promise<void> {
    if (hasFailed) throw new Error('agent_session_input_retired');
    try {
      assertCurrent();
      const line = lineOf(command);
      for (let start = 0; start < line.length;) {
        let end = Math.min(start + PLUGIN_NATIVE_LIMITS.writeBytes, line.length);
        while (isContinuation(line[end])) end -= 1;
        assertCurrent();
        const text = line.toString('utf8', start, end);
        revision = await processes.write(ownerId, installationId, current().process, revision, text);
        assertCurrent();
        start = end;
      }
    } catch (error) {
      hasFailed = true;
      throw error;
    }
  }

  return {
    initialize: ({ inputRevision }) => void (revision = inputRevision),
    async write(command) {
      if (!inspectAiTaskGraph(command, AI_GATEWAY_SESSION_LIMITS.eventBytes).ok)
        throw new Error('agent_session_command_invalid');
      const written = tail.then(() => send(command));
      tail = written.catch(() => undefined);
      await written;
    },
    async joined() {
      await tail;
    },
  };
}
