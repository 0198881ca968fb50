/** One start of a task's work, and what came of it: effects on the outside, verifications and deliveries. */
import { isRecord } from '../../records/members.ts';
import {
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
  type Test,
  type Tested,
} from '../../records/shapes.ts';
import { inspectAiTaskGraph } from '../graph.ts';
import { AI_TASK_DTO_BUDGETS } from '../limits.ts';
import { validateModelBindingShape } from '../model-bindings.ts';
import {
  isAgentSourceId,
  isAgentTaskId,
  isAgentToken,
  isAgentWord,
  isAiTimestamp,
  isNullableToken,
  isSha256Digest,
  isShortText,
} from '../values.ts';

/** The agent tool that an attempt was admitted with. Whether it fits a session is that session's question. */
export const isAgentRuntimeBinding = shape({
  /** "external-user-managed" is a tool that the person installed. */
  source: isAgentWord,
  executableId: isAgentToken,
  detectedVersion: isAgentToken,
  profileId: isAgentToken,
  executablePath: text(1, 4096),
  digest: text(1, 128),
  capabilities: listOf(text(1, 128), 0, 64),
});
export type AgentRuntimeBinding = Tested<typeof isAgentRuntimeBinding>;

export const validateRunAttempt = shape({
  id: isAgentToken,
  taskId: isAgentTaskId,
  generation: wholeNumber(1),
  startedAt: isAiTimestamp,
  /** Null while it runs. */
  endedAt: nullable(isAiTimestamp),
  outcome: optional(nullable(oneOf('completed', 'failed', 'cancelled', 'interrupted'))),
  reasonCode: optional(isNullableToken),
  runtimeBinding: nullable(isAgentRuntimeBinding),
  modelBinding: nullable(validateModelBindingShape),
});
export type RunAttempt = Tested<typeof validateRunAttempt>;

export const AGENT_EFFECT_STATUSES = Object.freeze([
  'executing',
  'succeeded',
  'failed',
  'cancelled',
  'outcome-unknown',
] as const);

const MAX_FACTS_BYTES = 64 * 1024;
const areFacts = (value: unknown): value is Readonly<Record<string, unknown>> =>
  isRecord(value) && inspectAiTaskGraph(value, MAX_FACTS_BYTES).ok;

/** Something that an attempt did outside its ledger. It is recorded before it is done. */
export const validateEffectRecord = shape({
  id: isAgentToken,
  taskId: isAgentTaskId,
  attemptId: isAgentToken,
  /** "delivery" is the one kind that does not change what a verification saw. */
  kind: isAgentWord,
  idempotencyKey: isAgentSourceId,
  status: oneOf(...AGENT_EFFECT_STATUSES),
  facts: areFacts,
  recordedAt: isAiTimestamp,
  settledAt: optional(nullable(isAiTimestamp)),
});
export type EffectRecord = Tested<typeof validateEffectRecord>;

export const VERIFICATION_OUTCOMES = Object.freeze([
  'passed',
  'failed',
  'blocked',
  'cancelled',
  'skipped',
  'unavailable',
] as const);

/** A verifier's own proof. The verifier's contract checks it before anybody relies on it. */
const isProof = optional(isRecord);

const hasReportForm = shape({
  schemaVersion: oneOf(2),
  id: isAgentToken,
  taskId: isAgentTaskId,
  attemptId: isAgentToken,
  taskGeneration: wholeNumber(1),
  taskRevision: wholeNumber(),
  /** Who verified. */
  verifier: optional(isAgentToken),
  summary: shape({
    /** The state into which the task goes by this report. */
    decision: isAgentWord,
    outcome: oneOf(...VERIFICATION_OUTCOMES),
    reasonCode: isNullableToken,
  }),
  /** Of the effects that the verification saw. */
  effectDigest: isSha256Digest,
  observedAt: isAiTimestamp,
  refactoring: isProof,
  benchmark: isProof,
  debugRegression: isProof,
});
export type VerificationReport = Tested<typeof hasReportForm>;

export function validateVerificationReport(value: unknown): value is VerificationReport {
  return inspectAiTaskGraph(value, AI_TASK_DTO_BUDGETS.ideResult).ok && hasReportForm(value);
}

const MUST_SAY_WHY: readonly string[] = ['blocked', 'cancelled', 'skipped'];
const isVerdict = shape({ outcome: oneOf(...VERIFICATION_OUTCOMES), reason: nullable(text(0, 4096)) });
const isCheck = shape({ id: isShortText, outcome: oneOf(...VERIFICATION_OUTCOMES), reason: nullable(text(0, 4096)) });
const hasLegacyForm = shape({
  schemaVersion: oneOf(1),
  id: isAgentToken,
  taskId: isAgentTaskId,
  attemptId: isAgentToken,
  observedAt: isAiTimestamp,
  summary: isVerdict,
  checks: listOf(isCheck, 0, 256),
});
export type LegacyVerificationReport = Tested<typeof hasLegacyForm>;

export const legacyVerificationReportShape: Test<LegacyVerificationReport> = (
  value,
): value is LegacyVerificationReport =>
  hasLegacyForm(value) &&
  [value.summary, ...value.checks].every(({ outcome, reason }) => !MUST_SAY_WHY.includes(outcome) || !!reason);

export const validateDeliveryRecord = shape({
  id: isAgentToken,
  taskId: isAgentTaskId,
  attemptId: isAgentToken,
  /** "apply", "commit", "push" and the like. */
  kind: isAgentWord,
  status: oneOf('pending', 'succeeded', 'failed', 'conflict', 'cancelled'),
  reasonCode: isNullableToken,
  recordedAt: isAiTimestamp,
  receipt: optional(nullable(areFacts)),
});
