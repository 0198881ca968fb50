import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { PLUGIN_TEXT_STREAM_LIMITS } from '../limits.ts';
import { isRecord, isWholeNumber } from './primitives.ts';
import { argumentList, oneOf, wholeNumber } from './shapes.ts';

export const MAX_TEXT_STREAM_WAIT_MS = 30_000;

/** "data" keeps all text for its readers and fails past its cap; "log" drops its oldest. */
export const isPluginTextStreamMode = oneOf('data', 'log');

export interface PluginTextStreamDeclaration {
  readonly mode: 'data' | 'log';
  readonly capBytes?: number;
}

export const isTextStreamRefValue = isPluginOpaqueRef;
/** A position in the stream's bytes. */
export const isTextStreamCursor = wholeNumber();
export const isTextStreamWait = wholeNumber(0, MAX_TEXT_STREAM_WAIT_MS);
export const isTextStreamReadArgs = argumentList(isTextStreamRefValue, isTextStreamCursor);

/** The first offending field, "object" for no record at all, or null. */
export function pluginTextStreamDeclarationIssue(value: unknown): string | null {
  if (!isRecord(value)) return 'object';
  const unknown = Object.keys(value).find((key) => key !== 'mode' && key !== 'capBytes');
  if (unknown !== undefined) return unknown;
  const { mode, capBytes } = value;
  const { minCapBytes, maxCapBytes } = PLUGIN_TEXT_STREAM_LIMITS;
  if (!isPluginTextStreamMode(mode)) return 'mode';
  return capBytes === undefined || (mode === 'data' && isWholeNumber(capBytes, minCapBytes, maxCapBytes))
    ? null
    : 'capBytes';
}

export function isPluginTextStreamDeclaration(value: unknown): value is PluginTextStreamDeclaration {
  return pluginTextStreamDeclarationIssue(value) === null;
}
