/** What agents see of the IDE's tools: the arguments that each takes, and the form of every answer. */
import { utf8Length } from '../../json/utf8.ts';
import { isBoolean } from '../../records/members.ts';
import { either, having, oneOf, shape, text, type Test, type Tested } from '../../records/shapes.ts';
import { validateAgentActionGraph } from '../graph.ts';
import { AI_TASK_DTO_BUDGETS } from '../limits.ts';
import { IDE_REFACTORING_LIMITS } from '../refactoring/limits.ts';
import { isAgentSourceId } from '../values.ts';

/** Each tool with the permission that an attempt needs for it. */
export const IDE_TOOL_CATALOGUE = Object.freeze({
  'ide.symbols': 'read',
  'ide.diagnostics': 'read',
  'ide.workspaceSymbols': 'read',
  'ide.references': 'read',
  'ide.callHierarchy': 'read',
  'ide.typeHierarchy': 'read',
  'ide.applyRefactoring': 'plan-edit',
  'ide.runTests': 'execute',
  'ide.runTask': 'execute',
  'ide.profile.run': 'execute',
  'ide.debug.start': 'execute',
  'ide.debug.evaluate': 'execute',
  'ide.debug.setBreakpoint': 'execute',
} as const);
export type IdeToolName = keyof typeof IDE_TOOL_CATALOGUE;
export type IdeToolCategory = (typeof IDE_TOOL_CATALOGUE)[IdeToolName];

/** A tool's name at the gateway: some agents take no dots in one. */
export function ideToolWireName(tool: IdeToolName): string {
  return tool.replaceAll('.', '_');
}

/** Sizes are UTF-8 bytes. */
export const IDE_TOOL_LIMITS = Object.freeze({
  /** The most entries that an agent may ask for. */
  items: 500,
  /** The largest document that a tool reads. */
  documentBytes: 4 * 1024 * 1024,
  /** One text of an answer. */
  textBytes: 16 * 1024,
  /** A whole answer. */
  responseBytes: AI_TASK_DTO_BUDGETS.ideResult,
});

export interface IdeToolInputSchema {
  readonly type: 'object';
  readonly properties: Readonly<Record<string, object>>;
  readonly required: readonly string[];
  readonly additionalProperties: false;
}

function objectSchema(properties: Readonly<Record<string, object>>, ...required: string[]): IdeToolInputSchema {
  return { type: 'object', properties, required, additionalProperties: false };
}

/** A new JSON schema, no part of which stands in it twice. A name outside the catalogue gets one too. */
export function ideToolInputSchema(tool: string): IdeToolInputSchema {
  const string = () => ({ type: 'string' });
  const word = (...words: string[]) => ({ type: 'string', enum: words });
  const integer = (minimum: number) => ({ type: 'integer', minimum });
  // The keyword by which plugins' schemas too mark a path inside the project.
  const path = { type: 'string', 'x-vorn-workspace-path': true };
  const limit = { ...integer(1), maximum: IDE_TOOL_LIMITS.items };
  const position = objectSchema({ line: integer(0), character: integer(0) }, 'line', 'character');
  const atPosition = (more: Readonly<Record<string, object>> = {}) =>
    objectSchema({ path, limit, position, ...more }, 'path', 'position');

  switch (tool) {
    case 'ide.workspaceSymbols':
      return objectSchema({ query: string(), limit }, 'query');
    case 'ide.applyRefactoring': {
      const selectedSteps = { type: 'array', items: string(), maxItems: IDE_REFACTORING_LIMITS.steps };
      return objectSchema({ plan: { type: 'object' }, selectedSteps }, 'plan');
    }
    case 'ide.runTests':
      return objectSchema({ planId: word('project-tests') }, 'planId');
    case 'ide.profile.run':
      return objectSchema({ planId: word('active-profile') }, 'planId');
    case 'ide.debug.start':
      return objectSchema({ planId: word('active-debug') }, 'planId');
    case 'ide.runTask': {
      const description = 'build or an exact digest from the canonical task catalogue';
      return objectSchema({ planId: { type: 'string', description } }, 'planId');
    }
    case 'ide.debug.evaluate': {
      const properties = { sessionId: string(), expression: string(), frameId: integer(0) };
      return objectSchema(properties, 'sessionId', 'expression');
    }
    case 'ide.debug.setBreakpoint': {
      const properties = { sessionId: string(), path, line: integer(1), condition: string() };
      return objectSchema(properties, 'sessionId', 'path', 'line');
    }
    case 'ide.symbols':
    case 'ide.diagnostics':
      return objectSchema({ path, limit }, 'path');
    case 'ide.references':
      return atPosition({ includeDeclaration: { type: 'boolean' } });
    case 'ide.callHierarchy':
      return atPosition({ direction: word('incoming', 'outgoing') });
    case 'ide.typeHierarchy':
      return atPosition({ direction: word('supertypes', 'subtypes') });
    default:
      return atPosition();
  }
}

export const IDE_TOOL_RESULT_SCHEMA = 'ide.tool-result@1';

export const isIdeToolName: Test<IdeToolName> = (value): value is IdeToolName =>
  typeof value === 'string' && Object.hasOwn(IDE_TOOL_CATALOGUE, value);

const isOutcome = either(
  shape({ ok: oneOf(true), data: (value: unknown): value is unknown => value !== undefined }),
  shape({
    ok: oneOf(false),
    code: isAgentSourceId,
    message: having(text(0, IDE_TOOL_LIMITS.textBytes), (message) => utf8Length(message) <= IDE_TOOL_LIMITS.textBytes),
  }),
);

const hasResultForm = having(
  shape({
    schema: oneOf(IDE_TOOL_RESULT_SCHEMA),
    tool: isIdeToolName,
    category: oneOf('read', 'plan-edit', 'execute'),
    projectId: isAgentSourceId,
    taskId: isAgentSourceId,
    attemptId: isAgentSourceId,
    /** Of the project that the tool ran against. */
    revision: isAgentSourceId,
    /** The data was cut to its bounds. */
    truncated: isBoolean,
    outcome: isOutcome,
  }),
  ({ tool, category }) => IDE_TOOL_CATALOGUE[tool] === category,
);
export type IdeToolResult = Tested<typeof hasResultForm>;

export function isIdeToolResult(value: unknown): value is IdeToolResult {
  return validateAgentActionGraph(value, IDE_TOOL_LIMITS.responseBytes) && hasResultForm(value);
}
