/**
 * The sample's agent. It does what the project's file "agent-script.json" says: for each command of the workbench a
 * `report`, and for those that prepare a change the `files` with their new texts. In a report
 * a text "$request.origin.revision" stands for that member of the request, "$revision" for the subject's revision,
 * "$stop" for the debugger's stop, and "$tools" for what the workbench's tools have answered; an object whose only
 * member is "$json" stands for that member as JSON text.
 */
import type { IdeAssistantRequest } from '#contracts/plugin-api/agents/ide-assistants.ts';
import type { Call } from '../client.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

export interface ScriptedWork {
  readonly report: Loose;
  readonly files?: Readonly<Record<string, string>>;
  /** The steps of the report's plan of refactoring that the workbench's tools carry out in the agent's copy. */
  readonly refactor?: readonly string[];
  /** The workbench's tools that the agent calls first, each with its arguments. */
  readonly tools?: readonly (readonly [tool: string, args: object])[];
  readonly delayMs?: number;
}

export async function scriptedWork(call: Call, root: unknown, command: string): Promise<ScriptedWork> {
  const file = await call('fs.readTextIn', root, 'agent-script.json');
  const work = JSON.parse(typeof file === 'string' ? file : file.text)[command];
  if (!work) throw new Error(`the script has nothing for ${command}`);
  return work;
}

/** With what it refers to in the place of each reference. */
export function filledIn(value: Loose, request: IdeAssistantRequest, revision: string, tools: Loose[] = []): Loose {
  if (value === '$revision') return revision;
  if (value === '$tools') return JSON.stringify(tools);
  if (value === '$stop') return stopOf(request);
  if (typeof value === 'string' && value.startsWith('$request.')) {
    return value
      .slice('$request.'.length)
      .split('.')
      .reduce((found: Loose, name) => found?.[name], request);
  }
  if (Array.isArray(value)) return value.map((each) => filledIn(each, request, revision, tools));
  if (typeof value !== 'object' || value === null) return value;
  if ('$json' in value) return JSON.stringify(filledIn(value.$json, request, revision, tools));
  return Object.fromEntries(
    Object.entries(value).map(([name, each]) => [name, filledIn(each, request, revision, tools)]),
  );
}

function stopOf({ origin }: IdeAssistantRequest): object {
  const { projectId, identity, revision, frameId, documents } = origin;
  const documentRevision = documents[0]?.revision;
  return { projectId, sessionId: identity, stopRevision: Number(revision), frameId: Number(frameId), documentRevision };
}
