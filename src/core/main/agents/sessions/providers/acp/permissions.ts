/*
 * Brings an agent's permission requests before a person and turns each answer into the JSON-RPC
 * response the agent waits for. A request is kept open under an id made here, together with the
 * options the agent offered, and is published with what is known of its tool call. An answer finds
 * it by that id and selects the offered option whose kind fits, or cancels when none does.
 * Requests still open when the turn ends or is interrupted are cancelled together.
 */
import { isRecord } from '#contracts/shared/records/members.ts';
import type { AgentPermissionAnswer, PermissionReply, ProviderRecord } from '../contract.ts';
import { OpenRequests, permissionAnswerOf, publishPermission } from '../open-requests.ts';
import type { SessionPublishing } from '../publishing/session-publishing.ts';
import { identifierIn, recordIn } from '../records.ts';
import type { RpcId } from '../rpc.ts';
import { toolCallName, type AcpToolCalls } from './tool-calls.ts';

/**
 * What a later answer needs: the agent's own id to respond to, and the offered options, as a
 * response must name one of them.
 */
interface PendingPermission {
  readonly rpcId: RpcId;
  readonly options: readonly { readonly optionId: string; readonly kind: string }[];
}

export interface AcpPermissions {
  request(rpcId: RpcId, params: ProviderRecord): boolean;
  answer(requestId: string, answer: unknown): PermissionReply | null;
  /** Answers that tell the agent that nobody will decide any more. */
  cancelAll(): ProviderRecord[];
}

/**
 * What is granted for each answer, and by which kind of option. Less than was asked for is fine. More never is: an
 * agent that only offers to be allowed for good can't be allowed once.
 */
const KINDS: Readonly<
  Record<AgentPermissionAnswer, readonly (readonly [kind: string, received: AgentPermissionAnswer])[]>
> = {
  once: [['allow_once', 'once']],
  session: [
    ['allow_always', 'session'],
    ['allow_once', 'once'],
  ],
  deny: [
    ['reject_once', 'deny'],
    ['reject_always', 'deny'],
  ],
};

const outcome = (id: RpcId, chosen: ProviderRecord): ProviderRecord => ({
  jsonrpc: '2.0',
  id,
  result: { outcome: chosen },
});

export function createAcpPermissions(ports: {
  readonly providerId: string;
  readonly generation: number;
  readonly cwd: string;
  readonly publishing: SessionPublishing;
  readonly toolCalls: AcpToolCalls;
  readonly commands: (command: ProviderRecord) => void;
  readonly fail: (reason?: string) => false;
}): AcpPermissions {
  const { providerId, generation, cwd, publishing, toolCalls, fail } = ports;
  const open = new OpenRequests<PendingPermission>();

  // Null when no such request is open. The kinds are tried in the order of `KINDS`, not in the
  // agent's: 'session' with only an `allow_once` on offer selects that one and reports 'once' as
  // received.
  function answer(requestId: string, given: unknown): PermissionReply | null {
    const wanted = permissionAnswerOf(given);
    const pending = open.take(requestId);
    if (!pending) return null;
    for (const [kind, received] of KINDS[wanted]) {
      const option = pending.options.find((one) => one.kind === kind);
      if (option)
        return { response: outcome(pending.rpcId, { outcome: 'selected', optionId: option.optionId }), received };
    }
    // With no option of a fitting kind the request is cancelled and counts as denied. So ends
    // 'once' when the agent offers only `allow_always`.
    return { response: outcome(pending.rpcId, { outcome: 'cancelled' }), received: 'deny' };
  }

  return {
    request(rpcId, params) {
      const call = recordIn(params, 'toolCall');
      const callId = identifierIn(call, 'toolCallId');
      if (!call || callId === null || !Array.isArray(params['options'])) return fail('permission_shape');
      // The generation keeps equal rpc ids of two generations apart.
      const requestId = `${providerId}-request:${generation}:${String(rpcId)}`;
      if (open.has(requestId) || open.isFull) return fail('permission_capacity');
      // Options without an id or a kind are left out. Should none remain, the request is still
      // published, and any answer cancels it.
      const options = params['options'].flatMap((option: unknown) => {
        const [optionId, kind] = [identifierIn(option, 'optionId'), identifierIn(option, 'kind')];
        return isRecord(option) && optionId !== null && kind !== null ? [{ optionId, kind }] : [];
      });
      // Has to come before publishing: the callback that declines goes through `answer`, which
      // finds only open requests.
      open.add(requestId, { rpcId, options });
      // The request's own facts go first; earlier updates of the same call fill the gaps.
      const known = toolCalls.known(callId);
      const toolName = toolCallName({
        kind: identifierIn(call, 'kind') ?? known?.kind ?? null,
        title: identifierIn(call, 'title') ?? known?.title ?? 'tool',
      });
      const input = call['rawInput'] ?? known?.rawInput ?? { title: toolName };
      const declined: ProviderRecord[] = [];
      const facts = { requestId, toolName, input, cwd };
      const isPublished = publishPermission(publishing, facts, () => answer(requestId, 'deny')?.response, declined);
      // Sent however the publishing went, so that a declined request doesn't leave the agent
      // waiting.
      declined.forEach(ports.commands);
      return isPublished;
    },
    answer,
    // Only builds the responses; the caller has to send them.
    cancelAll: () => open.takeAll().map(({ rpcId }) => outcome(rpcId, { outcome: 'cancelled' })),
  };
}
