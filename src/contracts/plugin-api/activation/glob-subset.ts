import { atomsOf, closure, isPluginActivationGlob, PLUGIN_ACTIVATION_GLOB_LIMITS, step } from './glob.ts';

type Pair = readonly [trigger: ReadonlySet<number>, scope: ReadonlySet<number>];

/**
 * Whether the scope matches every path that the trigger matches. It walks both automata side by side, within limits,
 * so that a hostile pair ends as "unprovable" and not in exponential work.
 */
export function pluginActivationGlobSubset(trigger: unknown, scope: unknown): 'subset' | 'wider' | 'unprovable' {
  if (!isPluginActivationGlob(trigger) || !isPluginActivationGlob(scope)) return 'unprovable';
  const { maxStates, maxTransitions } = PLUGIN_ACTIVATION_GLOB_LIMITS;
  const inner = atomsOf(trigger);
  const outer = atomsOf(scope);
  const alphabet = alphabetOf(trigger, scope);
  const first: Pair = [closure(inner, [0]), closure(outer, [0])];
  const seen = new Set([key(first)]);
  const stack = [first];
  let transitions = 0;
  for (let pair = stack.pop(); pair; pair = stack.pop()) {
    if (pair[0].has(inner.length) && !pair[1].has(outer.length)) return 'wider';
    for (const char of alphabet) {
      if (++transitions > maxTransitions) return 'unprovable';
      const next: Pair = [step(inner, pair[0], char), step(outer, pair[1], char)];
      const name = key(next);
      if (next[0].size === 0 || seen.has(name)) continue;
      if (seen.size >= maxStates) return 'unprovable';
      seen.add(name);
      stack.push(next);
    }
  }
  return 'subset';
}

/** No glob holds "*" literally, so it stands for every character that neither names. */
function alphabetOf(trigger: string, scope: string): ReadonlySet<string> {
  return new Set(`${trigger}/${scope}*`.replaceAll('?', ''));
}

function key(pair: Pair): string {
  return pair.map((states) => [...states].sort((a, b) => a - b).join()).join('|');
}
