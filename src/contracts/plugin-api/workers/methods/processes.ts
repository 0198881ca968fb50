/*
 * Declares the broker rows for running commands, keeping processes and sidecars, moving data to or
 * from a sidecar, running Git and reporting changed paths. The groups differ mainly in what admits
 * them: a capability for commands and services, and the product tier alone for Git. Calls that
 * wait for a run or an answer get a deadline made of that work's own limit plus the broker's
 * default, and the remaining calls keep the default or the watch deadline.
 */
import { isRootRefValue } from '../../contracts/refs.ts';
import { MAX_SIDECAR_TIMEOUT_MS } from '../../sidecars/requests.ts';
import { isGitStatusProjectionPage } from '../argument-primitives/git-status.ts';
import { isNativeRunArgs, isNativeStartArgs } from '../argument-primitives/native-calls.ts';
import { isIdentifier, isPath } from '../argument-primitives/primitives.ts';
import {
  isExecRunArgs,
  isGitRunArgs,
  isPluginSidecarCallArgs,
  isProcessStartArgs,
} from '../argument-primitives/process-calls.ts';
import { isProcessRef } from '../argument-primitives/processes.ts';
import { argumentList, listOf, nullable, optional, shape, textLike } from '../argument-primitives/shapes.ts';
import { TRANSFER_TUNNEL_ARGUMENTS as ARGUMENTS } from '../argument-primitives/transfers.ts';
import { PLUGIN_WORKER_LIMITS, PLUGIN_WORKER_PROCESS_LIMITS } from '../limits.ts';
import { WATCH_DEADLINE_MS } from './network.ts';
import { DEFAULT_BROKER_DEADLINE_MS, method, PRODUCT_ONLY } from './row.ts';

/** The run's own time-out must end it first, with its own outcome. */
const run = { detachable: true, deadlineMs: PLUGIN_WORKER_PROCESS_LIMITS.timeoutMs + DEFAULT_BROKER_DEADLINE_MS };
/**
 * process.sidecarCall adds a deadline of its own after this spread; the other process rows keep
 * the default of 30_000 ms.
 */
const service = { capability: 'service', refs: ['ProcessRef'], detachable: true } as const;
/**
 * The new list replaces ProcessRef and is not added to it, so these rows name SidecarTransferRef
 * alone.
 */
const transfer = { ...service, refs: ['SidecarTransferRef'] } as const;
/** Git runs whatever its arguments and a repository's configuration say, under no declaration. */
const git = { tiers: PRODUCT_ONLY, detachable: true };

/**
 * Either list may be left out or be empty. The limit holds for each list by itself, not for both
 * together.
 */
const changedPaths = optional(listOf(isPath, 0, PLUGIN_WORKER_LIMITS.arrayLength));
/** Git would take a leading "-" for an option. */
const remoteName = textLike(/^[^-\s\0][^\s\0]*$/, 256);

/**
 * native.run waits for the end of a run and so spreads `run`, while native.start keeps the default
 * deadline and is not detachable. git.run spreads `git` and `run`, which share only `detachable`,
 * so their order does not matter. Both arguments of git.remoteUrl may be absent or null; as a
 * remote name "origin" passes, while "-u" and the empty string fail, because the first character
 * must exist and be neither a dash nor white space.
 */
export const processes = {
  'exec.run': method({ ...run, capability: 'exec', args: isExecRunArgs, refs: ['TerminalLocationRef'] }),
  'exec.cancel': method({ capability: 'exec', detachable: true, args: argumentList(isIdentifier) }),
  'native.run': method({
    ...run,
    capability: 'exec',
    args: isNativeRunArgs,
    refs: ['RootRef', 'ResourceRef', 'NativeEntityRef', 'TerminalLocationRef', 'SensitiveTextRef'],
  }),
  'native.start': method({
    capability: 'exec',
    args: isNativeStartArgs,
    refs: ['RootRef', 'ResourceRef', 'NativeEntityRef', 'TerminalLocationRef', 'ProcessRef', 'TextStreamRef'],
  }),

  'process.start': method({ ...service, args: isProcessStartArgs }),
  'process.stop': method({ ...service, args: argumentList(isProcessRef) }),
  'process.sidecarReady': method({ ...service, args: argumentList(isProcessRef) }),
  'process.sidecarCall': method({
    ...service,
    args: isPluginSidecarCallArgs,
    deadlineMs: MAX_SIDECAR_TIMEOUT_MS + DEFAULT_BROKER_DEADLINE_MS,
  }),
  'process.sidecarCancel': method({ ...service, args: argumentList(isProcessRef, isIdentifier) }),

  'sidecar.transfer.create': method({ ...transfer, args: ARGUMENTS['sidecar.transfer.create'] }),
  'sidecar.transfer.start': method({ ...transfer, args: ARGUMENTS['sidecar.transfer.start'] }),
  'sidecar.transfer.watch': method({
    ...transfer,
    args: ARGUMENTS['sidecar.transfer.watch'],
    deadlineMs: WATCH_DEADLINE_MS,
  }),
  'sidecar.transfer.snapshot': method({ ...transfer, args: ARGUMENTS['sidecar.transfer.snapshot'] }),
  'sidecar.transfer.cancel': method({ ...transfer, args: ARGUMENTS['sidecar.transfer.cancel'] }),
  'sidecar.transfer.close': method({ ...transfer, args: ARGUMENTS['sidecar.transfer.close'] }),

  'git.run': method({ ...git, ...run, args: isGitRunArgs }),
  'git.cancel': method({ ...git, args: argumentList(isIdentifier) }),
  'git.remoteUrl': method({ ...git, args: argumentList(optional(nullable(remoteName)), optional(nullable(isPath))) }),
  /** The changed paths of all folders, in the place of whatever the plugin has said before. */
  'ui.setGitStatus': method({
    args: argumentList(shape({ modified: changedPaths, added: changedPaths })),
    capability: 'files-workspace',
    detachable: true,
  }),
  /** The root, its changed paths, and which page of them this is when they come in several. */
  'ui.setGitStatusIn': method({
    args: argumentList(
      isRootRefValue,
      shape({ modified: changedPaths, added: changedPaths }),
      optional(isGitStatusProjectionPage),
    ),
    capability: 'files-workspace',
    refs: ['RootRef'],
    detachable: true,
  }),
};
