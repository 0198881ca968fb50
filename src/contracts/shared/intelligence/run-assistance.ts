/** What an agent proposes for running the project, and how it explains a run that failed. */
import { hasOnlyDataMembers, isBoolean, isRecord } from '../records/members.ts';
import { having, listOf, oneOf, text, type Members, type Shaped, type Test, type Tested } from '../records/shapes.ts';
import { isFactSource } from './code-facts.ts';

const MAX_TEXT_LENGTH = 8192;
const isText = text(1, MAX_TEXT_LENGTH);
/** A command's texts end up in arguments of a process. */
const isArgumentText = having(isText, (value) => !value.includes('\0'));

/** A record with these members and any others, none of them computed. */
function including<const M extends Members>(members: M): Test<Shaped<M>> {
  const tests = Object.entries(members);
  return (value): value is Shaped<M> =>
    isRecord(value) && hasOnlyDataMembers(value) && tests.every(([key, test]) => test(value[key]));
}

export const isRunProposal = including({
  /** A launch configuration, a task, or several launches in one. */
  destination: oneOf('launch', 'tasks', 'compound'),
  id: isText,
  /** The saved entry gets it. */
  name: isText,
  explanation: isText,
  /** The entry to save. Its reader checks it. */
  configuration: isRecord,
  requiredFiles: listOf(text(0, 4096), 0, 64),
  errors: listOf((value): value is unknown => value !== undefined, 0, 64),
});
export type RunProposal = Tested<typeof isRunProposal>;

export const isRunFailureExplanation = including({
  cause: oneOf('environment', 'code', 'unknown'),
  explanation: text(0, 32_768),
  sources: listOf(isFactSource, 0, 100),
  /** None runs unless the person says so. */
  commands: listOf(
    including({
      id: isArgumentText,
      command: isArgumentText,
      cwd: isArgumentText,
      shell: isArgumentText,
      explanation: isArgumentText,
      changesEnvironment: isBoolean,
    }),
    0,
    16,
  ),
});
export type RunFailureExplanation = Tested<typeof isRunFailureExplanation>;
