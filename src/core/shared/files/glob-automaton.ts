/*
 * Turns glob nodes into one flat list of steps, then walks that list over a path with a stack of
 * open places. A step either takes one character or forks to two others. Forks hold absolute
 * indexes into the list, so steps are only ever appended, and a target that lies ahead is filled
 * in once its index is known. The index just past the last step stands for a finished glob.
 */
import type { GlobMatcher } from './glob.ts';
import type { GlobNode } from './glob-syntax.ts';

type CharacterTest = (character: string) => boolean;

/** Goes on at either of two steps, the first preferred, without taking a character. */
interface Fork {
  either: number;
  or: number;
}

type Step = Fork | { readonly takes: CharacterTest };

/**
 * Matches globs that a backtracking expression could take for ever on. It never looks twice at the
 * same step at the same place, so its time is at most the path's length times the glob's.
 */
export function compileAutomaton(nodes: readonly GlobNode[], caseSensitive: boolean): GlobMatcher {
  const steps: Step[] = [];
  emitAll(steps, nodes, caseSensitive);
  // Splitting by code point makes an emoji one character, as it is for the "u" expressions.
  return { test: (path) => runs(steps, Array.from(path)) };
}

function runs(steps: readonly Step[], path: readonly string[]): boolean {
  const width = path.length + 1;
  // One cell for each pair of step and position, with a spare row for the finished glob and a
  // spare column for the path's end: 3 steps and 4 characters need 4 * 5 = 20.
  const seen = new Uint8Array((steps.length + 1) * width);
  const open = [0];
  for (let place = open.pop(); place !== undefined; place = open.pop()) {
    if (seen[place] === 1) continue;
    seen[place] = 1;
    const at = place % width;
    const index = (place - at) / width;
    const step = steps[index];
    if (!step) {
      if (at === path.length) return true;
    } else if ('takes' in step) {
      const character = path[at];
      // Moves on by one step and one character: with a width of 5, place 7 (step 1, character 2)
      // leads to 13 (step 2, character 3).
      if (character !== undefined && step.takes(character)) open.push(place + width + 1);
    } else {
      // The stack gives back the last place first, so the preferred branch is pushed second.
      open.push(step.or * width + at, step.either * width + at);
    }
  }
  return false;
}

function emitAll(steps: Step[], nodes: readonly GlobNode[], caseSensitive: boolean): void {
  for (const node of nodes) emit(steps, node, caseSensitive);
}

function emit(steps: Step[], node: GlobNode, caseSensitive: boolean): void {
  switch (node.kind) {
    case 'text':
      for (const character of node.text) {
        steps.push({ takes: characterTest(character, caseSensitive) });
      }
      break;
    case 'character':
      steps.push({ takes: isNotSlash });
      break;
    case 'class': {
      const expression = new RegExp(`^${node.source}$`, caseSensitive ? 'u' : 'iu');
      steps.push({ takes: (character) => expression.test(character) });
      break;
    }
    case 'name-run':
      emitRepeated(steps, isNotSlash);
      break;
    case 'any-run':
      emitRepeated(steps, isAny);
      break;
    case 'directories': {
      // Emitted at index 0, the run fills 1 to 3 and the slash 4, so skipping the directories
      // leads to 5.
      const fork = { either: steps.length + 1, or: 0 };
      steps.push(fork);
      emitRepeated(steps, isAny);
      steps.push({ takes: (character) => character === '/' });
      fork.or = steps.length;
      break;
    }
    case 'choice':
      emitChoice(steps, node.options, caseSensitive);
      break;
  }
}

function emitRepeated(steps: Step[], takes: CharacterTest): void {
  const start = steps.length;
  steps.push({ either: start + 1, or: start + 3 }, { takes }, { either: start, or: start });
}

function emitChoice(steps: Step[], options: readonly (readonly GlobNode[])[], caseSensitive: boolean): void {
  const exits: Fork[] = [];
  for (const [index, option] of options.entries()) {
    const fork = { either: steps.length + 1, or: steps.length + 1 };
    steps.push(fork);
    emitAll(steps, option, caseSensitive);
    const exit = { either: 0, or: 0 };
    steps.push(exit);
    exits.push(exit);
    // The last option has no next one to try, so its fork keeps both ways into its own body.
    if (index < options.length - 1) fork.or = steps.length;
  }
  for (const exit of exits) exit.either = exit.or = steps.length;
}

function characterTest(expected: string, caseSensitive: boolean): CharacterTest {
  if (caseSensitive) return (character) => character === expected;
  const folded = expected.toLowerCase();
  return (character) => character === expected || character.toLowerCase() === folded;
}

function isAny(): boolean {
  return true;
}

function isNotSlash(character: string): boolean {
  return character !== '/';
}
