/*
 * Composes the features of a window one after another and hands each composed record to `join`,
 * whose result later features take as an argument. The constants therefore fix the order: a line
 * can move up only as far as the last feature it takes. Assistants and plugins are the exception,
 * since the assistants exist first and receive the plugin host afterwards.
 */
import { composeAssistants } from './compose-assistants.ts';
import { composeCode } from './compose-code.ts';
import { composeDebug } from './compose-debug.ts';
import { composeEdits } from './compose-edits.ts';
import { composeEnvironment } from './compose-environment.ts';
import { composeFailedTasks } from './compose-failed-tasks.ts';
import { composeInsights } from './compose-insights.ts';
import { composeIntelligence } from './compose-intelligence.ts';
import { composeNavigation } from './compose-navigation.ts';
import { composePlugins } from './compose-plugins.ts';
import { composePreview } from './compose-preview.ts';
import { composeRecentProjects } from './compose-recent-projects.ts';
import { composeProtectedConfig } from './compose-protected-config.ts';
import { composeRunning } from './compose-running.ts';
import { composeRuns } from './compose-runs.ts';
import { composeSymbols } from './compose-symbols.ts';
import { composeTerminals } from './compose-terminals.ts';
import { composeTests } from './compose-tests.ts';
import { composeUpdates } from './compose-updates.ts';
import { createWebPreviewComposition } from './compose-web-preview.ts';
import type { WorkbenchServices } from './contract.ts';

/**
 * The features of a window, a line for each. One that needs another takes it as a further argument:
 * `const edits = join(composeEdits(services))`, then `join(composeRename(services, edits))`.
 */
export function joinFeatures(services: WorkbenchServices): void {
  const { join, product } = services;
  const edits = join(composeEdits(services));
  const code = join(composeCode(services, edits));
  const environment = join(composeEnvironment(services, code));
  const insights = join(composeInsights(services, code, environment));
  // Stands before the terminals because they take the web previews.
  const webPreviews = join(createWebPreviewComposition(services));
  const terminals = join(composeTerminals(services, webPreviews));
  const runs = join(composeRuns(services, terminals, code, environment));
  const debugging = join(composeDebug(services, code, runs, environment, insights));
  const tests = join(composeTests(services, { code, environment, terminals, debugging, insights }));
  // Takes six earlier features, so it has to follow the tests, the last of them to be composed.
  const assistants = join(composeAssistants(services, { edits, code, runs, debugging, insights, tests }));
  const intelligence = join(composeIntelligence(services, { code, insights, tests, terminals, assistants }));
  // Needs the assistants both directly and through the intelligence, which is itself built from
  // them.
  join(composeFailedTasks(services, { runs, assistants, intelligence }));
  join(composeSymbols(services, code));
  join(composeNavigation(services, code));
  join(composePreview(services));
  // The plugins are joined before their host is passed on, because the argument is evaluated
  // first. A plugin record without ports or without a host hands over undefined.
  assistants.connectPlugins(join(composePlugins(services, { code, terminals })).ports?.pluginHost);
  join(composeProtectedConfig(services));
  join(composeRunning(services));
  join(composeRecentProjects(services));
  join(composeUpdates(services));

  // Features of the product come last and receive the services alone, so they cannot take the
  // features composed above as arguments. A product that lists none adds nothing.
  for (const compose of product.features ?? []) join(compose(services));
}
