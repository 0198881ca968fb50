/** What an assistant is told of a stop, and what it may report about it. */
import type { IdeRuntimeSource } from '#contracts/plugin-api/evidence/runtime-source.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { DebugScope, DebugStackFrame, DebugVariable } from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { captureIdeRuntimeSource } from '#core/shared/plugin-api/evidence/runtime-capture.ts';
import type { ExceptionPresentation } from '../contract.ts';
import { DEBUG_REPORT_LIMITS, STOP_CONTEXT_LIMITS } from '../limits.ts';

/**
 * Names one stop as one frame and one document revision show it, so selecting another frame
 * already makes a different identity.
 */
export interface DebugStopIdentity {
  readonly projectId: string;
  readonly sessionId: string;
  readonly stopRevision: number;
  readonly frameId: number;
  readonly documentRevision: string;
}

const IDENTITY_FIELDS = ['projectId', 'sessionId', 'stopRevision', 'frameId', 'documentRevision'] as const;

/**
 * Two undefined identities are not the same stop: a capture whose stop has vanished must fail and
 * not pass as unchanged.
 */
export function sameDebugStop(left: DebugStopIdentity | undefined, right: DebugStopIdentity | undefined): boolean {
  return left !== undefined && right !== undefined && IDENTITY_FIELDS.every((name) => left[name] === right[name]);
}

export interface StopContextPorts {
  readonly identity: () => DebugStopIdentity | undefined;
  readonly stack: () => readonly DebugStackFrame[];
  readonly scopes: (frameId: number) => Promise<readonly DebugScope[]>;
  readonly variables: (variablesReference: number) => Promise<readonly DebugVariable[]>;
  readonly reason: () => string | undefined;
  readonly exception: () => ExceptionPresentation | undefined;
}

/** All of one stop, bounded and without what looks like a secret. It rejects rather than mix two stops. */
export async function captureStoppedDebugContext(ports: StopContextPorts): Promise<IdeRuntimeSource> {
  const identity = ports.identity();
  if (!identity) throw new Error(t('debug.noStoppedFrame'));
  // Asks for the identity afresh at each call, because the program can go on during any wait. It
  // runs before each read of variables and once after the last.
  const assertSameStop = (): void => {
    if (!sameDebugStop(identity, ports.identity())) throw new Error(t('debug.stopChanged'));
  };
  const { projectId, sessionId, stopRevision, frameId, documentRevision } = identity;
  // Undefined when the frame is not in the stack or has no file; the origin then lists no
  // documents.
  const uri = ports.stack().find(({ id }) => id === frameId)?.filePath;
  // Expensive scopes are dropped before the limit is applied, so they take none of the eight
  // places.
  const scopes = (await ports.scopes(frameId)).filter(({ expensive }) => !expensive);
  const variables: object[] = [];
  for (const scope of scopes.slice(0, STOP_CONTEXT_LIMITS.scopes)) {
    assertSameStop();
    const ofScope = await ports.variables(scope.variablesReference);
    // The limit of 128 holds for all scopes together. After 100 variables from the first scope,
    // the second adds at most 28, and once 128 are reached slice(0, 0) adds none.
    for (const { name, value, type } of ofScope.slice(0, STOP_CONTEXT_LIMITS.variables - variables.length))
      variables.push({ scope: scope.name, name, value, type });
  }
  // Nothing is awaited after this check, so the reason, exception and frames below are read
  // without a gap in which the stop could change.
  assertSameStop();
  const origin = {
    projectId,
    identity: sessionId,
    revision: String(stopRevision),
    frameId: String(frameId),
    documents: uri === undefined ? [] : [{ uri, revision: documentRevision }],
  };
  const source = captureIdeRuntimeSource('debug.stop', origin, {
    reason: ports.reason() ?? '',
    exception: ports.exception() ?? null,
    frames: ports.stack().slice(0, STOP_CONTEXT_LIMITS.frames),
    variables,
  });
  if (!source) throw new Error(t('debug.noStoppedFrame'));
  return source;
}

interface Regression {
  readonly hypothesisId: string;
  readonly testPath: string;
}

/** The members that the rules of a report concern; its reader checks the others. */
export interface IdeDebugReport {
  readonly identity: DebugStopIdentity;
  readonly hypotheses: readonly {
    readonly id: string;
    readonly status: string;
    readonly evidence: readonly unknown[];
  }[];
  readonly regression?: Regression;
  readonly proof?: Regression & {
    readonly beforeRunId: string;
    readonly afterRunId: string;
    readonly before: unknown;
    readonly after: unknown;
    readonly fixArtifactId: string;
  };
  /**
   * Further members are let through as unknown, so a report is not refused for having them.
   */
  readonly [member: string]: unknown;
}

/**
 * Walks the value before it is turned into text. A value that contains itself runs into the depth
 * limit and is refused.
 */
function isBoundedJson(value: unknown): boolean {
  // The byte limit also serves as the budget of nodes: each takes at least one byte as JSON, so
  // more than 131072 could not fit anyway.
  let nodes = DEBUG_REPORT_LIMITS.bytes;
  const isBounded = (node: unknown, depth: number): boolean => {
    if (--nodes < 0) return false;
    // Number.isFinite refuses NaN and the infinities, which JSON would silently write as null.
    if (node === null || typeof node === 'string' || typeof node === 'boolean' || Number.isFinite(node)) return true;
    // Arrays and records may stand at depths 0 to 7; at depth 8 only plain values pass.
    if (depth >= DEBUG_REPORT_LIMITS.depth || !(Array.isArray(node) || isPlainRecord(node))) return false;
    const members: unknown[] = Array.isArray(node) ? node : Object.values(node);
    // The count is checked first, so a huge array is never copied. Array.from turns holes into
    // undefined, which every would otherwise skip.
    return (
      members.length <= DEBUG_REPORT_LIMITS.items && Array.from(members).every((each) => isBounded(each, depth + 1))
    );
  };
  // The walk must come first, as JSON.stringify throws on a circular value. The length is measured
  // in UTF-8 bytes, not characters.
  return isBounded(value, 0) && utf8Length(JSON.stringify(value)) <= DEBUG_REPORT_LIMITS.bytes;
}

/**
 * An empty text counts as missing.
 */
function hasTexts(value: unknown, ...names: readonly string[]): value is Readonly<Record<string, unknown>> {
  return isPlainRecord(value) && names.every((name) => typeof value[name] === 'string' && value[name] !== '');
}

/**
 * Checks only what the rules below read. A status may be any text that is not empty, and the
 * entries of evidence are not looked at.
 */
function hasReportShape(value: unknown): value is IdeDebugReport {
  if (!isPlainRecord(value)) return false;
  const { identity, hypotheses, regression, proof } = value;
  return (
    hasTexts(identity, 'projectId', 'sessionId', 'documentRevision') &&
    [identity['stopRevision'], identity['frameId']].every(Number.isSafeInteger) &&
    Array.isArray(hypotheses) &&
    hypotheses.every((each) => hasTexts(each, 'id', 'status') && Array.isArray(each['evidence'])) &&
    (regression === undefined || hasTexts(regression, 'hypothesisId', 'testPath')) &&
    (proof === undefined || hasTexts(proof, 'hypothesisId', 'testPath', 'beforeRunId', 'afterRunId', 'fixArtifactId'))
  );
}

/** Nothing counts as confirmed without evidence and a proof of two different runs. */
export function validateIdeDebugReport(value: unknown): value is IdeDebugReport {
  // The bounds come first, so the shape check and the rules work on lists of at most 256 entries.
  if (!isBoundedJson(value) || !hasReportShape(value)) return false;
  const { hypotheses, regression, proof } = value;
  // Two hypotheses with the id 'a' give a set of 1 against a list of 2, and the report is refused.
  const ids = new Set(hypotheses.map(({ id }) => id));
  const confirmed = hypotheses.filter(({ status }) => status === 'confirmed');
  // As ids are unique and there is one proof, at most one hypothesis can be confirmed. A proof in
  // turn needs exactly one confirmed hypothesis. A report with neither passes, provided that its
  // regression, if any, names a known id.
  return (
    ids.size === hypotheses.length &&
    (!regression || ids.has(regression.hypothesisId)) &&
    confirmed.every(({ id, evidence }) => evidence.length > 0 && proof?.hypothesisId === id) &&
    (!proof || (proof.beforeRunId !== proof.afterRunId && confirmed.length === 1))
  );
}
