import { relative } from 'node:path';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/**
 * The files that take about a minute or more, each project's longest first. Vitest knows nothing but sizes on a new
 * clone, and would start some of them last, when all the other workers have nothing left to do.
 */
const LONGEST = [
  'src/core/main/agents/ide/checks.process.test.ts',
  'src/core/main/developer/test/javascript-runners.process.test.ts',
  'src/core/main/terminal/control/real-shells.process.test.ts',
  'src/core/main/developer/debug/js-debug.process.test.ts',
  'src/core/main/agents/containment/apply/crash.test.ts',
  'src/core/main/developer/debug/real-adapters.process.test.ts',
  'src/core/main/developer/test/other-runners.process.test.ts',
  'src/core/main/agents/workspace/kills/kills.process.test.ts',
  'src/core/main/developer/insights/profiling/profiling-host.process.test.ts',
  'src/core/main/agents/ide/workspace.process.test.ts',
  'src/core/main/agents/containment/apply/apply.process.test.ts',
  'src/core/main/agents/workspace/contained.process.test.ts',
  'test/plugins/processes/sidecars.process.test.ts',
  'src/core/main/agents/sessions/transport/sessions.agents.process.test.ts',
  'test/plugins/agent.agents.e2e.test.ts',
  'test/e2e/agents/assistants.e2e.test.ts',
  'test/plugins/conduct.e2e.test.ts',
  'test/e2e/developer/tests.e2e.test.ts',
  'test/e2e/plugins/data/data.e2e.test.ts',
  'test/views/accessibility.e2e.test.ts',
  'test/e2e/plugins/packages/walls.e2e.test.ts',
  'test/e2e/plugins/packages/changes.e2e.test.ts',
  'test/e2e/plugins/processes.e2e.test.ts',
  'test/e2e/everything.e2e.test.ts',
  'src/shell/shell.e2e.test.ts',
  'src/core/renderer/workbench/terminal/commands.e2e.test.ts',
  'test/plugins/agent-plugin.e2e.test.ts',
  'test/e2e/developer/debug.e2e.test.ts',
  'test/e2e/code/languages.e2e.test.ts',
  'test/e2e/plugins/product.e2e.test.ts',
  'test/e2e/plugins/views/panels.e2e.test.ts',
  'test/e2e/plugins/views/content.e2e.test.ts',
  'test/e2e/plugins/views/tabs.e2e.test.ts',
  'test/e2e/first-day.e2e.test.ts',
  'test/e2e/workdays.e2e.test.ts',
  'test/e2e/developer/profiling.e2e.test.ts',
  'test/e2e/plugins/packages/kills.e2e.test.ts',
  'test/e2e/trouble.e2e.test.ts',
  'test/plugins/agent-tasks.e2e.test.ts',
  'test/e2e/plugins/contributions.e2e.test.ts',
  'test/plugins/window.e2e.test.ts',
];

export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const place = ({ moduleId, project }: TestSpecification): number => {
      const index = LONGEST.indexOf(relative(project.config.root, moduleId).replaceAll('\\', '/'));
      return index === -1 ? LONGEST.length : index;
    };
    const byProject = Map.groupBy(await super.sort(files), ({ project }) => project);
    const sorted = [...byProject.values()].flatMap((ofOne) =>
      ofOne
        .toSorted((one, other) => place(one) - place(other))
        .map((file, index) => ({ file, part: index / ofOne.length })),
    );
    // Threads wait for their modules from the one process that runs all tests; the others' programs use that time. One
    // project after the other, a test that loads the host's modules singly would take three times as long, near its limit.
    return sorted.toSorted((one, other) => one.part - other.part).map(({ file }) => file);
  }
}
