/*
 * Reads the compounds of a run or launch file from untyped data and keeps those that can be
 * started as written. Each entry is judged on its own, against the configuration names given and
 * the compounds already kept, so one bad entry doesn't cost the others.
 */
import { isPlainRecord } from '../channels/checks.ts';
import { MAX_COMPOUND_CONFIGURATIONS, MAX_COMPOUNDS, MAX_RUN_NAME_CHARS } from './run-limits.ts';
import { MAX_TASK_LABEL_CHARS } from './task-limits.ts';

/** Configurations of one run or launch file that start together. */
export interface CompoundConfiguration {
  readonly name: string;
  readonly configurations: readonly string[];
  /** The end of one member stops the others. */
  readonly stopAll: boolean;
  readonly preLaunchTask?: string;
}

/** The sound compounds of a file whose configurations have these names; the others are left out. */
export function parseCompoundConfigurations(value: unknown, names: Iterable<unknown>): CompoundConfiguration[] {
  // Counts the raw entries, unsound ones included. A list that is too long yields nothing rather
  // than its first part.
  if (!Array.isArray(value) || value.length > MAX_COMPOUNDS) return [];
  const known = new Set(names);
  const compounds = new Map<string, CompoundConfiguration>();
  for (const entry of value.filter(isPlainRecord)) {
    const { name, configurations, stopAll = false, preLaunchTask } = entry;
    // A compound may not take a configuration's name. Of two sound compounds with one name the
    // first stays.
    if (!isText(name, MAX_RUN_NAME_CHARS) || known.has(name) || compounds.has(name)) continue;
    // The default stands in for a missing `stopAll` only; null still drops the entry.
    if (!areMembers(configurations, known) || typeof stopAll !== 'boolean') continue;
    const compound = { name, configurations: [...configurations], stopAll };
    // An unsound task label drops the whole compound, so that it never starts without its task.
    if (preLaunchTask === undefined) compounds.set(name, compound);
    else if (isText(preLaunchTask, MAX_TASK_LABEL_CHARS)) compounds.set(name, { ...compound, preLaunchTask });
  }
  return [...compounds.values()];
}

function isText(value: unknown, maxChars: number): value is string {
  return typeof value === 'string' && value !== '' && value.length <= maxChars;
}

/**
 * A repeated member is refused: ['a', 'a'] has length 2 but a set of size 1.
 */
function areMembers(value: unknown, known: ReadonlySet<unknown>): value is string[] {
  return (
    Array.isArray(value) &&
    value.length > 0 &&
    value.length <= MAX_COMPOUND_CONFIGURATIONS &&
    new Set(value).size === value.length &&
    value.every((member) => typeof member === 'string' && known.has(member))
  );
}
