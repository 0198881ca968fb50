/*
 * Freezes command metadata in place, pausing after each command so that long lists are worked
 * through in slices and can be given up in between.
 */
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { PluginEntry } from '../activation/contract.ts';

const STEPS_PER_SLICE = 128;

/** Freezes the names and commands of these manifests, in slices. False when the caller stopped being current. */
export async function adoptOwnedCommandMetadata(
  entries: readonly PluginEntry[],
  current: () => boolean,
  signal?: AbortSignal,
): Promise<boolean> {
  const isWanted = (): boolean => !signal?.aborted && current();
  return isWanted() && (await runSteps(freezeSteps(entries), new CooperativeTask(STEPS_PER_SLICE), isWanted)) === true;
}

function* freezeSteps(entries: readonly PluginEntry[]): Steps<true> {
  for (const { manifest } of entries) {
    Object.freeze(manifest?.name);
    const commands = manifest?.contributes?.commands;
    // The list itself is frozen last, so a frozen one is finished. A run that stopped halfway
    // leaves it open, and the next run goes through it again.
    if (!commands || Object.isFrozen(commands)) continue;
    for (const command of commands) {
      for (const part of [command.title, command.actionSlots, command]) Object.freeze(part);
      yield;
    }
    Object.freeze(commands);
  }
  return true;
}
