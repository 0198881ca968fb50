/** The questions about a stopped program, with their answers as the window reads them. */
import { isAbsolute } from 'node:path';
import { MAX_DEBUG_EVALUATE_RESULT_CHARS } from '#contracts/shared/debug/limits.ts';
import type {
  DebugEvaluateContext,
  DebugEvaluation,
  DebugScope,
  DebugStackFrame,
  DebugThread,
  DebugVariable,
} from '#contracts/shared/debug/records.ts';
import { MAX_LISTED_ITEMS, MAX_LISTED_TEXT_CHARS, MAX_STACK_FRAMES } from '../limits.ts';
import type { DapRequest } from '../protocol/requests.ts';
import { integerIn, recordIn, recordsIn, textIn, type DapRecord } from '../protocol/untrusted.ts';

const listedText = (value: unknown): string => textIn(value, MAX_LISTED_TEXT_CHARS);
/**
 * Zero means "no reference" in the protocol. A missing or negative number becomes 0 too: -5 gives
 * 0.
 */
const referenceIn = (value: unknown): number => Math.max(0, integerIn(value) ?? 0);

export async function readThreads(request: DapRequest): Promise<DebugThread[]> {
  const { threads } = recordIn(await request('threads', {}));
  return recordsIn(threads, MAX_LISTED_ITEMS).flatMap((thread) => {
    const id = integerIn(thread.id);
    // A thread without an id is dropped, since no later request could name it.
    return id === undefined ? [] : [{ id, name: listedText(thread.name) }];
  });
}

export async function readStackTrace(request: DapRequest, threadId: number): Promise<DebugStackFrame[]> {
  // The limit is asked for and then applied again to the answer, as an adapter may send more
  // frames than it was asked for.
  const { stackFrames } = recordIn(await request('stackTrace', { threadId, startFrame: 0, levels: MAX_STACK_FRAMES }));
  return recordsIn(stackFrames, MAX_STACK_FRAMES).flatMap(frameOf);
}

/**
 * Gives one frame, or none if the id is missing, because the scopes are later asked for by that
 * id. The list form lets `flatMap` drop such frames.
 */
function frameOf(frame: DapRecord): DebugStackFrame[] {
  const id = integerIn(frame.id);
  if (id === undefined) return [];
  const source = recordIn(frame.source);
  const path = listedText(source.path);
  // With a reference the text is the adapter's to give, whatever path it names.
  const sourceReference = referenceIn(source.sourceReference);
  // The path "/app/a.js" with reference 0 becomes `filePath`. With reference 12, or with a
  // relative path, it is no file to open, and the frame carries only a `source` label.
  const hasFile = sourceReference === 0 && isAbsolute(path);
  // The adapter's short name comes first, then the path. If both are empty, the frame names no
  // source at all.
  const label = listedText(source.name) || path;
  const instructionPointerReference = listedText(frame.instructionPointerReference);
  return [
    {
      id,
      name: listedText(frame.name),
      line: integerIn(frame.line) ?? 0,
      column: integerIn(frame.column) ?? 0,
      ...(hasFile ? { filePath: path } : label !== '' && { source: label }),
      ...(sourceReference > 0 && { sourceReference }),
      ...(instructionPointerReference !== '' && { instructionPointerReference }),
    },
  ];
}

/**
 * `expensive` must be exactly true; a missing or odd value counts as false.
 */
export async function readScopes(request: DapRequest, frameId: number): Promise<DebugScope[]> {
  const { scopes } = recordIn(await request('scopes', { frameId }));
  return recordsIn(scopes, MAX_LISTED_ITEMS).map((scope) => ({
    name: listedText(scope.name),
    variablesReference: referenceIn(scope.variablesReference),
    expensive: scope.expensive === true,
  }));
}

/**
 * Lists the children behind one reference, a level at a time. A child whose own
 * `variablesReference` is above 0 can be opened by another call with that number.
 */
export async function readVariables(request: DapRequest, variablesReference: number): Promise<DebugVariable[]> {
  const { variables } = recordIn(await request('variables', { variablesReference }));
  return recordsIn(variables, MAX_LISTED_ITEMS).map((variable) => {
    // Empty optional texts are left out of the record rather than passed on as "".
    const type = listedText(variable.type);
    const evaluateName = listedText(variable.evaluateName);
    return {
      name: listedText(variable.name),
      value: listedText(variable.value),
      ...(type !== '' && { type }),
      ...(evaluateName !== '' && { evaluateName }),
      variablesReference: referenceIn(variable.variablesReference),
    };
  });
}

/**
 * Without a `frameId` the protocol evaluates in the global scope. A refused expression rejects, as
 * nothing is caught here.
 */
export async function readEvaluation(
  request: DapRequest,
  expression: string,
  frameId: number | undefined,
  context: DebugEvaluateContext,
): Promise<DebugEvaluation> {
  // The result is read twice below: once with the limit for display, and once without it to tell
  // whether something was cut.
  const answer = recordIn(await request('evaluate', { expression, frameId, context }));
  const type = listedText(answer.type);
  return {
    result: textIn(answer.result, MAX_DEBUG_EVALUATE_RESULT_CHARS),
    truncated: textIn(answer.result).length > MAX_DEBUG_EVALUATE_RESULT_CHARS,
    ...(type !== '' && { type }),
    variablesReference: referenceIn(answer.variablesReference),
  };
}
