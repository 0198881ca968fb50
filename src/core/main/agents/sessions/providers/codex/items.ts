/** What Codex does within a turn, item by item. */
import { AI_TASK_GRAPH_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import { isRecord, isWholeNumber } from '#contracts/shared/records/members.ts';
import type { ProviderRecord } from '../contract.ts';
import { redactedJson } from '../publishing/secrets.ts';
import type { SessionPublishing } from '../publishing/session-publishing.ts';
import { identifierIn, isProviderIdentifier, pathList, toolPaths } from '../records.ts';
import { toolOutput } from '../tool-output.ts';

/**
 * Both take the item itself, not the frame around it. They answer false when the session has
 * failed or a publisher has answered false.
 */
export interface CodexItems {
  started(item: ProviderRecord): boolean;
  completed(item: ProviderRecord): boolean;
  /** The input of a call that has begun: what the person is asked to allow. */
  inputOf(itemId: string): ProviderRecord | undefined;
  reset(): void;
}

/** Members that say how a call went, or that only the tool itself can use. */
const OUTCOME_MEMBERS = new Set([
  'id',
  'type',
  'status',
  'aggregatedOutput',
  'exitCode',
  'durationMs',
  'startedAtMs',
  'completedAtMs',
  'processId',
  'source',
  'result',
  'error',
  'contentItems',
  'success',
]);

/**
 * Members that are null go too: an item with command "ls", exitCode null and cwd null leaves just
 * the command.
 */
function inputOfItem(item: ProviderRecord): ProviderRecord {
  const members = Object.entries(item).filter(([name, value]) => !OUTCOME_MEMBERS.has(name) && value !== null);
  return Object.fromEntries(members);
}

/**
 * Server "files" and tool "read" give "files/read", cut to 1024 characters. An item with neither
 * goes by its type.
 */
function nameOf({ type, server, tool }: ProviderRecord): string {
  const parts = [server, tool].filter((part) => isProviderIdentifier(part));
  return parts.length > 0 ? parts.join('/').slice(0, 1024) : String(type);
}

/**
 * A text in aggregatedOutput wins even when it is empty. After it comes the first of error, result
 * and contentItems that is not null, and what is no string passes through redactedJson.
 */
function outputOf({ aggregatedOutput, result, error, contentItems }: ProviderRecord): string {
  if (typeof aggregatedOutput === 'string') return aggregatedOutput;
  const output = error ?? result ?? contentItems ?? null;
  if (output === null) return '';
  return typeof output === 'string' ? output : redactedJson(output).text;
}

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((text): text is string => typeof text === 'string') : [];

export function createCodexItems(
  publishing: SessionPublishing,
  now: () => number,
  fail: (reason?: string) => false,
): CodexItems {
  const { publish, message, reasoning, opaque } = publishing;
  // Calls begun but not completed, by item id. The session empties it when a turn ends, so that a
  // call that never completes does not count against the next turn.
  const calls = new Map<string, { readonly startedAt: number; readonly input: ProviderRecord }>();

  // Reached from started and from completed, so that a call whose start was never told is still
  // published ahead of its result.
  function call(item: ProviderRecord, callId: string): boolean {
    // The entry of the start must survive the completion, which takes the start time from it.
    if (calls.has(callId)) return true;
    if (calls.size >= AI_TASK_GRAPH_LIMITS.maxArrayItems) return fail('tool_capacity');
    const input = inputOfItem(item);
    const startedAt = isWholeNumber(item['startedAtMs']) ? item['startedAtMs'] : now();
    calls.set(callId, { startedAt, input });
    // A change of files names its paths one level down, within each entry, so they are added to
    // those of the input itself.
    const changed = Array.isArray(input['changes']) ? input['changes'].filter(isRecord) : [];
    return publish('tool-call', {
      callId,
      name: nameOf(item),
      inputText: redactedJson(input).text,
      paths: pathList([...toolPaths(input), ...changed.map(({ path }) => path)]),
      startedAt,
    });
  }

  // Publishes whole texts under the item's id, the id that the session also gives to the deltas of
  // that item. What is neither the assistant's nor reasoning is taken as the person's.
  function said(item: ProviderRecord, messageId: string): boolean {
    const { type, text, content, summary } = item;
    if (type === 'agentMessage' || type === 'plan')
      return typeof text === 'string' ? message({ messageId, role: 'assistant', text, delta: false }) : fail();
    if (type === 'reasoning') {
      // The content is told only when the summary holds no text. With neither, nothing is
      // published and the answer is still true.
      const told = texts(summary).length > 0 ? texts(summary) : texts(content);
      return told.length === 0 || reasoning({ messageId, text: told.join('\n\n'), delta: false });
    }
    const parts = Array.isArray(content) ? content.filter(isRecord) : [];
    const words = parts.flatMap((part) => (typeof part['text'] === 'string' ? [part['text']] : []));
    // The answer is kept until the end, so that the images are published even after a refused
    // text.
    const isPublished = message({ messageId, role: 'user', text: words.join('\n'), delta: false });
    const images = parts.filter((part) => part['type'] === 'image' || part['type'] === 'localImage');
    return (
      images.every(() =>
        publish('opaque', { providerType: 'image', text: 'Image attachment', truncated: false, originalBytes: 0 }),
      ) && isPublished
    );
  }

  return {
    started(item) {
      const itemId = identifierIn(item, 'id');
      if (itemId === null) return fail();
      // Only items with a status are calls. Texts wait for their completion.
      return 'status' in item ? call(item, itemId) : true;
    },
    completed(item) {
      const itemId = identifierIn(item, 'id');
      if (itemId === null) return fail();
      switch (item['type']) {
        case 'agentMessage':
        case 'plan':
        case 'reasoning':
        case 'userMessage':
          return said(item, itemId);
        default:
      }
      if (!('status' in item)) return opaque(identifierIn(item, 'type') ?? 'item', JSON.stringify(item));
      // First the call, then the look at the map: without a start before it, the entry is made
      // here.
      const isCalled = call(item, itemId);
      const begun = calls.get(itemId);
      calls.delete(itemId);
      const measured = item['durationMs'];
      // The start may come from Codex's clock: begun at 5000 and completed at 4990 gives 0, not
      // -10. A whole durationMs is preferred to this.
      const elapsed = begun ? Math.max(0, now() - begun.startedAt) : null;
      const result = toolOutput(
        itemId,
        outputOf(item),
        item['status'] !== 'completed',
        isWholeNumber(measured) ? measured : elapsed,
      );
      return publish('tool-result', result) && isCalled;
    },
    inputOf: (itemId) => calls.get(itemId)?.input,
    reset: () => calls.clear(),
  };
}
