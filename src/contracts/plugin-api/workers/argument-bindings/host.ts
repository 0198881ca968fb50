/** Calls that the window hands on to the host, or that the host serves itself. */
import { isPluginRefHandle, isRootRefValue } from '../../contracts/refs.ts';
import { isSecretDraftHandle } from '../../secrets/drafts.ts';
import { isCreateDirOptions, isRootRelativeLocation } from '../argument-primitives/files.ts';
import { isIdentifier, isPluginViewPath } from '../argument-primitives/primitives.ts';
import { argumentList, distinct, having, listOf, optional, shape } from '../argument-primitives/shapes.ts';
import { isTextStreamCursor, isTextStreamRefValue, isTextStreamWait } from '../argument-primitives/text-streams.ts';
import { PLUGIN_TEXT_STREAM_LIMITS } from '../limits.ts';
import { isPluginWorkerRpcValue } from '../values.ts';
import { binding } from './binding.ts';

/** The service's local id, the operation, its input, options. */
const HOST_SERVICE_CALL = [
  isIdentifier,
  isIdentifier,
  isPluginWorkerRpcValue,
  optional(shape({ idempotencyKey: optional(isPluginRefHandle) })),
] as const;

export const validateHostserviceCall = binding(argumentList(...HOST_SERVICE_CALL));

/** The same behind the handle of the draft that serves as its credential. */
export const validateSecretsDraftHostService = binding(argumentList(isSecretDraftHandle, ...HOST_SERVICE_CALL));

export const validateFsCreateDir = binding(argumentList(isPluginViewPath, isCreateDirOptions));
export const validateFsCreateDirIn = binding(argumentList(isRootRefValue, isRootRelativeLocation, isCreateDirOptions));

const { perInstallation } = PLUGIN_TEXT_STREAM_LIMITS;

/** Streams, a cursor for each, the time-out. */
export const validateTextStreamWaitReady = binding(
  having(
    argumentList(
      distinct(listOf(isTextStreamRefValue, 1, perInstallation), ({ handle, revision }) => handle + revision),
      listOf(isTextStreamCursor, 1, perInstallation),
      isTextStreamWait,
    ),
    ([refs, cursors]) => refs.length === cursors.length,
  ),
);
