/** The ledger's proof that a call of a tool was recorded before it was made, for a live attempt of a task. */
import { createHash } from 'node:crypto';
import { validateEffectRecord, validateRunAttempt } from '#contracts/shared/ai-tasks/ledger/attempts.ts';
import { type IdeToolCategory, type IdeToolName, ideToolWireName } from '#contracts/shared/ai-tasks/ide/tools.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { parseTaskLedger } from '../ledger/format.ts';

export interface IdeToolReceipt {
  /** Of the recorded effect. */
  readonly id: string;
  /** How many tools the attempt has called so far, this one included. */
  readonly count: number;
  readonly revision: string;
  readonly permissions: ReadonlySet<IdeToolCategory>;
}

interface RecordedCall {
  readonly tool: IdeToolName;
  readonly args: Readonly<Record<string, unknown>>;
  readonly projectId: string;
  readonly revision: string;
}

interface AttemptBinding {
  readonly taskId: string;
  readonly attemptId: string;
  readonly generation: number;
}

const GATEWAY_KEY = 'gateway:';

/** Over the arguments as they were given: other members' order is another call. */
export function ideArgumentsDigest(args: Readonly<Record<string, unknown>>): string {
  return `sha256:${createHash('sha256').update(JSON.stringify(args)).digest('hex')}`;
}

/** The tools that an attempt has called, whatever came of them. A malformed entry is none. */
export function countIdeAttemptEffects(
  effects: readonly unknown[],
  taskId: string,
  attemptId: string,
  generation: number,
): number {
  const ids = effects.flatMap((effect) => {
    if (!isRecord(effect)) return [];
    const { id, idempotencyKey, facts } = effect;
    const isCall =
      typeof id === 'string' &&
      effect['taskId'] === taskId &&
      effect['attemptId'] === attemptId &&
      typeof idempotencyKey === 'string' &&
      idempotencyKey.startsWith(GATEWAY_KEY) &&
      isRecord(facts) &&
      facts['taskGeneration'] === generation &&
      typeof facts['operation'] === 'string' &&
      facts['operation'].startsWith('ide_');
    return isCall ? [id] : [];
  });
  return new Set(ids).size;
}

/** Fails with a code as the message. `text` is the owner's ledger; empty where there is none. */
export function ideToolReceipt(
  { text }: { readonly text: string },
  request: RecordedCall,
  { taskId, attemptId, generation }: AttemptBinding,
): IdeToolReceipt {
  if (text === '') throw new Error('ide_tool_receipt_missing');
  const record = parseTaskLedger(text).value.records.find(({ task }) => task.id === taskId);
  const attempt = record?.attempts.find(
    (each) => validateRunAttempt(each) && each.id === attemptId && each.generation === generation,
  );
  const isLive = record?.task.workspaceId === request.projectId && record.task.generation === generation;
  if (!record || !isLive || !attempt || attempt.endedAt !== null) throw new Error('ide_tool_attempt_mismatch');

  const argsDigest = ideArgumentsDigest(request.args);
  const effects = record.effects.filter(
    (effect) =>
      effect.taskId === taskId && effect.attemptId === attemptId && effect.idempotencyKey.startsWith(GATEWAY_KEY),
  );
  const [found, ...others] = effects.filter(
    ({ status, facts }) =>
      status === 'executing' &&
      facts['operation'] === ideToolWireName(request.tool) &&
      facts['argsDigest'] === argsDigest &&
      facts['taskGeneration'] === generation &&
      facts['workspaceId'] === request.projectId,
  );
  if (!found || others.length > 0) throw new Error('ide_tool_receipt_missing');
  if (!validateEffectRecord(found)) throw new Error('ide_tool_receipt_invalid');
  const revision = record.actionState?.invocation.subjectRevision;
  if (revision === undefined || revision !== request.revision) throw new Error('ide_tool_revision_mismatch');
  return {
    id: found.id,
    count: countIdeAttemptEffects(effects, taskId, attemptId, generation),
    revision,
    permissions: permissionsOf(record.task.action),
  };
}

interface ActionRoute {
  readonly requestedMode: string;
  readonly requirements: {
    readonly route?: { readonly workspace: string; readonly permissions: readonly string[] } | undefined;
  };
}

/** What the task's route lets an attempt call. A task without an action may call nothing. */
export function permissionsOf(action: ActionRoute | null | undefined): ReadonlySet<IdeToolCategory> {
  const permissions = new Set<IdeToolCategory>();
  const route = action?.requirements.route;
  if (!action || !route) return permissions;
  const mayMutate = route.permissions.includes('mutate');
  if (route.permissions.includes('read')) permissions.add('read');
  if (mayMutate && action.requestedMode === 'diagnose-and-prepare' && route.workspace === 'isolated') {
    permissions.add('plan-edit');
  }
  if (mayMutate) permissions.add('execute');
  return permissions;
}
