/*
 * Follows each tool call of an agent from its first update to its result and publishes both.
 * Updates may be partial, so their facts are merged into one entry for each call id, and a call is
 * published again only when its visible facts have changed. A final status removes the entry and
 * publishes the output; the end of a turn does so for the calls left over. Permission requests
 * look up open entries to fill in what they don't say themselves.
 */
import { AI_TASK_GRAPH_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import type { ProviderRecord } from '../contract.ts';
import { redactedJson } from '../publishing/secrets.ts';
import type { PublishEvent } from '../publishing/publisher.ts';
import { identifierIn } from '../records.ts';
import { toolOutput } from '../tool-output.ts';
import { acpLocations, contentText } from './content.ts';

const TERMINAL_TOOL_STATUS: ReadonlySet<unknown> = new Set(['completed', 'failed']);
const MAX_NAME_CHARS = 1024;

export interface AcpToolCall {
  readonly startedAt: number;
  title: string;
  kind: string | null;
  rawInput: unknown;
  paths: string[];
  /** What was published last, to tell only what changed. */
  published: string | null;
}

export interface AcpToolCalls {
  update(update: ProviderRecord): boolean;
  known(callId: string): AcpToolCall | undefined;
  /** At the end of a turn: what has not ended by then never will. */
  closeOpen(): void;
}

export function toolCallName({ kind, title }: Pick<AcpToolCall, 'kind' | 'title'>): string {
  return (kind === null ? title : `${kind}: ${title}`).slice(0, MAX_NAME_CHARS);
}

export function createAcpToolCalls(ports: {
  readonly publish: PublishEvent;
  readonly now: () => number;
  readonly fail: (reason?: string) => false;
}): AcpToolCalls {
  const { publish, now, fail } = ports;
  const calls = new Map<string, AcpToolCall>();
  // Never negative, also when the clock was set back.
  const elapsed = ({ startedAt }: AcpToolCall): number => Math.max(0, now() - startedAt);

  return {
    update(update) {
      const callId = identifierIn(update, 'toolCallId');
      if (callId === null) return fail();
      let call = calls.get(callId);
      if (!call) {
        // Ended calls are removed, so this limits the calls open at once and not those of a whole
        // turn.
        if (calls.size >= AI_TASK_GRAPH_LIMITS.maxArrayItems) return fail('tool_capacity');
        call = { startedAt: now(), title: 'tool', kind: null, rawInput: undefined, paths: [], published: null };
        calls.set(callId, call);
      }
      // A field the update leaves out keeps its earlier value.
      call.title = identifierIn(update, 'title') ?? call.title;
      call.kind = identifierIn(update, 'kind') ?? call.kind;
      call.rawInput = update['rawInput'] ?? call.rawInput;
      call.paths = acpLocations(update['locations']) ?? call.paths;
      const facts = {
        name: toolCallName(call),
        inputText: redactedJson(call.rawInput ?? { title: call.title }).text,
        paths: call.paths,
      };
      const told = JSON.stringify(facts);
      if (told !== call.published) {
        if (!publish('tool-call', { callId, ...facts, startedAt: call.startedAt })) return false;
        // Noted only after publishing succeeded. An update that changes nothing but the status
        // publishes no second `tool-call`.
        call.published = told;
      }
      const { status, rawOutput, content } = update;
      if (!TERMINAL_TOOL_STATUS.has(status)) return true;
      calls.delete(callId);
      // Raw output goes before content. A string is taken as it is, other values as redacted JSON,
      // and with neither the result is empty.
      const output =
        rawOutput == null
          ? (contentText(content) ?? '')
          : typeof rawOutput === 'string'
            ? rawOutput
            : redactedJson(rawOutput).text;
      return publish('tool-result', toolOutput(callId, output, status === 'failed', elapsed(call)));
    },
    known: (callId) => calls.get(callId),
    closeOpen() {
      // Published as failed, with no output.
      for (const [callId, call] of calls) publish('tool-result', toolOutput(callId, '', true, elapsed(call)));
      calls.clear();
    },
  };
}
