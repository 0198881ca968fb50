/*
 * Builds the rows of the text stream methods, and one row for reading a range of a resource. A
 * stream row joins two halves under one name: who may call it and with how many refs comes from
 * TEXT_STREAM_METHOD_POLICY, while the check of its arguments is given here. The helper adds the
 * same deadline and detachable flag to each of them. The range row goes to `method` directly and
 * sets neither.
 */
import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { bound } from '../argument-bindings/binding.ts';
import { validateTextStreamWaitReady } from '../argument-bindings/host.ts';
import { isOffset } from '../argument-primitives/editor.ts';
import { argumentList, optional, text } from '../argument-primitives/shapes.ts';
import {
  isPluginTextStreamDeclaration,
  isPluginTextStreamMode,
  isTextStreamCursor,
  isTextStreamReadArgs,
  isTextStreamRefValue,
  isTextStreamWait,
  MAX_TEXT_STREAM_WAIT_MS,
} from '../argument-primitives/text-streams.ts';
import { PLUGIN_TEXT_STREAM_LIMITS } from '../limits.ts';
import { DEFAULT_BROKER_DEADLINE_MS, method } from './row.ts';
import { TEXT_STREAM_METHOD_POLICY } from './text-stream-policy.ts';

/**
 * The name must repeat the row's key: the compiler takes any key of the policy table, and
 * waitReady's would admit 16 stream refs instead of 1. Arguments stays generic because
 * PluginMethodArguments infers from a row's check what it proves.
 */
function stream<Arguments extends (args: readonly unknown[]) => boolean>(
  name: keyof typeof TEXT_STREAM_METHOD_POLICY,
  args: Arguments,
) {
  // A wait, and an append that waits for its reader, must end by themselves first.
  const deadlineMs = MAX_TEXT_STREAM_WAIT_MS + DEFAULT_BROKER_DEADLINE_MS;
  return method({ ...TEXT_STREAM_METHOD_POLICY[name], detachable: true, deadlineMs, args });
}

/**
 * Shared by the four methods that take the stream's ref and nothing else.
 */
const streamAlone = argumentList(isTextStreamRefValue);

export const streams = {
  'textStream.create': stream('textStream.create', argumentList(isPluginTextStreamDeclaration)),
  'textStream.append': stream(
    'textStream.append',
    argumentList(isTextStreamRefValue, text(0, PLUGIN_TEXT_STREAM_LIMITS.dataPendingBytes)),
  ),
  'textStream.end': stream('textStream.end', streamAlone),
  'textStream.fail': stream('textStream.fail', streamAlone),
  'textStream.read': stream('textStream.read', isTextStreamReadArgs),
  'textStream.wait': stream(
    'textStream.wait',
    argumentList(isTextStreamRefValue, isTextStreamCursor, isTextStreamWait, optional(isPluginTextStreamMode)),
  ),
  'textStream.waitReady': stream('textStream.waitReady', bound('textStream.waitReady', validateTextStreamWaitReady)),
  'textStream.snapshot': stream('textStream.snapshot', streamAlone),
  'textStream.close': stream('textStream.close', streamAlone),

  /** The source that a Markdown rule was handed, from one offset to another. */
  'resource.readRange': method({ args: argumentList(isPluginOpaqueRef, isOffset, isOffset), refs: ['ResourceRef'] }),
};
