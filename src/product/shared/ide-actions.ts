/*
 * Builds the rows for the actions that the workbench asks of agents. Each row joins a command and
 * a title in two languages with one of two routes, which decide whether the agent only reads or
 * also changes an isolated workspace. The function below completes the configuration, derives the
 * definition from it and lists the dependencies. All of this happens while the module loads, so an
 * importer gets finished rows or an error.
 */
import { deriveAgentActionDefinition } from '#contracts/plugin-api/agents/action-definitions.ts';
import type { PluginAgentActionConfig } from '#contracts/plugin-api/agents/configs.ts';
import type { HostAction } from '#contracts/plugin-api/agents/host-action-catalogue.ts';
import {
  HOST_AGENT_CONTRIBUTION_GENERATION as generation,
  RESERVED_AGENT_CONTRIBUTION_OWNER as pluginId,
} from '#contracts/plugin-api/agents/host-contributions.ts';
import {
  IDE_ASSISTANT_REPORT_CHARS,
  IDE_ASSISTANT_SUBJECT,
  type IdeAssistantCommand,
} from '#contracts/plugin-api/agents/ide-assistants.ts';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { IDE_ASSISTANT_REPORT } from '#contracts/shared/ai-tasks/reports.ts';

/**
 * One MiB, 1,048,576 bytes, and the same bound for every action.
 */
const SUBJECT_BYTES = 1024 * 1024;
/** Each unit of the report may take six bytes as JSON. */
const RESULT_BYTES = 6 * IDE_ASSISTANT_REPORT_CHARS + 1024;

/**
 * References carry a version behind the last "@". The dependency list of a row cuts it off, so a
 * reference without that sign would lose its last character instead.
 */
const context = [`${pluginId}/ide-context@1`];
const tools = [`${pluginId}/ide-tools@1`];
/**
 * Only the preparing route names these; a reading action has no verifier, and so one dependency
 * fewer.
 */
const verifiers = [`${pluginId}/ide-checks@1`];

/**
 * The members in which actions may differ by route. Whatever is not picked here is written once in
 * the function below and holds for both routes.
 */
type Route = Pick<PluginAgentActionConfig, 'verifiers' | 'routeCapabilities' | 'workspace' | 'permissions' | 'risk'>;

/**
 * Nothing is changed on this route, so it needs neither an isolated workspace nor verification.
 */
const READS: Route = {
  verifiers: [],
  routeCapabilities: ['structured-result', 'workspace-read'],
  workspace: 'read-only',
  permissions: ['read'],
  risk: 'analysis',
};
/** It changes a copy of the project, and the person decides on the change. */
const PREPARES: Route = {
  verifiers,
  routeCapabilities: ['structured-result', 'workspace-read', 'workspace-isolated', 'verification'],
  workspace: 'isolated',
  permissions: ['read', 'mutate'],
  risk: 'mutating-preparation',
};

/**
 * Makes one complete row. `localId` is the part of the canonical id behind the slash, and
 * `command` is the single command that the row serves.
 */
function action(localId: string, command: IdeAssistantCommand, route: Route, en: string, ru: string): HostAction {
  const title = { en, ru };
  // The route is spread between members that it does not name, so its place decides nothing. The
  // command is not part of this object yet: it is added only in the returned row.
  const config: PluginAgentActionConfig = {
    context,
    guidance: [],
    tools,
    deliveries: [],
    ...route,
    subjectKind: IDE_ASSISTANT_SUBJECT.kind,
    subjectSchema: IDE_ASSISTANT_SUBJECT.schemaId,
    subjectVersion: IDE_ASSISTANT_SUBJECT.schemaVersion,
    subjectBytes: SUBJECT_BYTES,
    resultSchema: IDE_ASSISTANT_REPORT.id,
    resultVersion: IDE_ASSISTANT_REPORT.version,
    resultBytes: RESULT_BYTES,
    resultDataSchema: {
      type: 'object',
      properties: { reportJson: { type: 'string' } },
      required: ['reportJson'],
      additionalProperties: false,
    },
  };
  // The definition is derived from the configuration without `commands`, so the command a row
  // serves does not enter it.
  const actionDefinition = deriveAgentActionDefinition(pluginId, { id: localId, title, config });
  // Thrown while the rows are built, so one action without a definition keeps the whole module
  // from loading.
  if (!actionDefinition) throw new Error(`the action ${localId} gives no definition`);
  // A reading row depends on two contributions, context and tools, and a preparing row on three,
  // with the verifier. The reference "ide-tools@1" behind the owner's slash becomes the canonical
  // id that ends in "ide-tools", and the generation stands beside it as a member of its own.
  return {
    canonicalId: `${pluginId}/${localId}`,
    pluginId,
    localId,
    kind: 'agent.action@1',
    generation,
    title,
    tier: 'product',
    config: { ...config, commands: [command] },
    actionDefinition,
    dependencyGenerations: [...context, ...tools, ...route.verifiers].map((reference) => ({
      canonicalId: reference.slice(0, reference.lastIndexOf('@')),
      pluginId,
      generation,
    })),
  };
}

/** What the workbench itself asks of agents, as rows of the contribution kind "agent.action@1" that belong to "builtin". */
export const PRODUCT_IDE_ACTION_CONTRIBUTIONS: readonly HostAction[] = freezeTree([
  action('ide-inline-chat', 'inline-chat', PREPARES, 'Edit the selection', 'Правка выделения'),
  action('ide-refactoring', 'refactoring', PREPARES, 'Refactoring plan', 'План рефакторинга'),
  action('ide-why', 'code.why', READS, 'Why the code is so', 'Почему код такой'),
  action('ide-explain-problem', 'diagnostics.explain', READS, 'Explain a problem', 'Объяснение проблемы'),
  action('ide-fix-diagnostic', 'diagnostics.fix', PREPARES, 'Fix a problem', 'Исправление проблемы'),
  action('ide-configure-run', 'run.configure', READS, 'Run configurations', 'Конфигурации запуска'),
  action('ide-explain-run', 'run.explain-failure', READS, 'Why a run failed', 'Почему запуск не удался'),
  action('ide-explain-stop', 'debug.explain-stop', READS, 'Explain a stop', 'Объяснение остановки'),
  action('ide-find-cause', 'debug.investigate', PREPARES, 'Find the cause', 'Поиск причины'),
  action('ide-breakpoint', 'debug.breakpoint', READS, 'Breakpoint condition', 'Условие точки останова'),
  action('ide-ask-recording', 'debug.ask-recording', READS, 'Ask a recording', 'Вопрос к записи'),
  action(
    'ide-explain-hot-path',
    'performance.explain-hot-path',
    READS,
    'Explain a hot path',
    'Объяснение горячего пути',
  ),
  action('ide-find-leak', 'performance.find-leak', READS, 'Find a memory leak', 'Поиск утечки памяти'),
  action(
    'ide-explain-regression',
    'performance.explain-regression',
    READS,
    'Why it got slower',
    'Почему стало медленнее',
  ),
  action('ide-optimize', 'performance.optimize', PREPARES, 'Optimize', 'Оптимизация'),
  action('ide-explain-test', 'explain-test-failure', PREPARES, 'Explain a failed test', 'Объяснение упавшего теста'),
  action('ide-cover-tests', 'cover-tests', PREPARES, 'Cover with a test', 'Покрытие тестом'),
]);
