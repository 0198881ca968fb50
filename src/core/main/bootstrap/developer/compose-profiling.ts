/*
 * Composes one set of profiling parts for each window on first use and answers the profiling
 * channels from it. The channels and the returned `profilesFor` both go through `windowFor`, so
 * they work with the same runs and owners. Tool paths go to the personal settings and baselines to
 * a store under user data, and all windows share both. When a window's roots change, its workflow
 * tells the runs; when the window ends, `releaseWindow` drops the set and waits for its runs to be
 * disposed. Shutdown does the same for the windows that are left.
 */
import path from 'node:path';
import { Worker } from 'node:worker_threads';
import { validatePerformanceProfileFact } from '#contracts/shared/developer/profiling/evidence.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import { runParserWorker } from '#core/shared/lifecycle/parser-worker.ts';
import { createSnapshotGit } from '../../platform/process/tools/snapshot-git.ts';
import { PROFILE_FACT_HEAP_MEGABYTES, PROFILE_FACT_TIMEOUT_MS } from '../../developer/insights/profiling/limits.ts';
import { PerformanceBaselineStore } from '../../developer/insights/profiling/profile-evidence/baseline-store.ts';
import { ProfileEvidence } from '../../developer/insights/profiling/profile-evidence/profile-evidence.ts';
import { openProfileArtifact } from '../../developer/insights/profiling/runs/artifact-actions.ts';
import { ProfileRuns } from '../../developer/insights/profiling/runs/profile-runs.ts';
import { ProfileRunOwner } from '../../developer/insights/profiling/runs/run-owner.ts';
import { nativeProfilerTools } from '../../developer/insights/profiling/tools/native-tools.ts';
import { discoverPySpyExecutable, verifyPySpyExecutable } from '../../developer/insights/profiling/tools/py-spy.ts';
import type { ProfilerToolKey } from '../../developer/insights/profiling/tools/tool-selection.ts';
import { languageProfileTarget } from '../../developer/run/language-profile-target/language-launch.ts';
import { inspectJar } from '../../developer/run/language-profile-target/runnable-jar.ts';
import { registerDeveloperInsightsIpc, type WindowProfiling } from '../../ipc/developer/register-insights-ipc.ts';
import type { DeveloperWorkflowFeature } from './compose-developer-workflow.ts';
import type { HostFeature, HostServices } from '../feature.ts';

export interface ProfilingFeature extends HostFeature {
  /** For the host's own tools, with a root as `workspaceRoot` answers it. Don't keep it: it ends with that root. */
  readonly profilesFor: (page: Page, root: string) => ProfileRunOwner;
}

/**
 * Adds the owner lookup for the host's own tools to what the channels need of a window.
 */
interface ComposedWindow extends WindowProfiling {
  readonly profilesFor: (root: string) => ProfileRunOwner;
}

/** Plans and runs the profiles of each window, and keeps what assistants compare them with. */
export function composeProfiling(host: HostServices, developer: DeveloperWorkflowFeature): ProfilingFeature {
  const { settings, person, processes } = host;
  const exec = processes.executeProcess;
  const windows = new Map<Page, ComposedWindow>();
  const baselines = new PerformanceBaselineStore(path.join(host.userDataDirectory, 'profiles', 'baselines'));
  // Shared by the runs and by the tool selection, so both judge a py-spy candidate by the same
  // check.
  const verifyPySpy = (candidate: string, signal?: AbortSignal) => verifyPySpyExecutable(candidate, exec, { signal });
  // Spreads the paths already stored before it adds the new one, so choosing one tool keeps the
  // others. A layer that has none yet spreads to nothing.
  const persistProfilerTool = (key: ProfilerToolKey, realPath: string): void =>
    settings.changePersonal((layer) => ({ developerProfilers: { ...layer.developerProfilers, [key]: realPath } }));
  // Starts a new worker at each call. The heap limit holds for that thread alone, so a fact that
  // needs too much memory ends the worker and not the host.
  const createFactWorker = () =>
    new Worker(host.worker('profile-fact'), {
      resourceLimits: { maxOldGenerationSizeMb: PROFILE_FACT_HEAP_MEGABYTES },
    });

  // Must run once for each life of a window, which `windowFor` sees to. Each call makes new runs
  // and adds another retain step to the workflow, so a second call would leave two sets side by
  // side.
  function composeWindow(page: Page): ComposedWindow {
    const workflow = developer.workflowFor(page);
    const { workspaceRoot, workspaceAttachment, authorizeWithin } = workflow;
    // Belongs to the resources that the page has at this moment. The evidence keeps it, so a
    // composed window must not be used again for a later life of the page.
    const { signal } = host.rooms.resourcesFor(page);
    // The workflow gets the constructors from here and supplies the ports they are called with, so
    // it can make owners and snapshot readers without choosing the classes itself.
    const ports = developer.createProfilingPorts(page, {
      createOwner: (ownerPorts) => new ProfileRunOwner(ownerPorts),
      createSnapshotGit: (options) => createSnapshotGit({ ...options, spawn: processes.spawnSupervisedProcess }),
      nativeProfilerTools,
      openProfileArtifact,
    });
    const { profilesFor, profileGit, pickProfilerTool, pickPySpyExecutable } = ports;
    const runs = new ProfileRuns({
      workspaceRoot,
      workspaceAttachment,
      authorizeWithin,
      profilesFor,
      verifyPySpy,
      profileOwnerIsCurrent: ports.profileOwnerIsCurrent,
      profilingFacts: ports.profilingFacts,
      // Read at each call, so a newly chosen executable counts without composing the window again.
      selectedPySpyExecutable: () => settings.get().developerProfilers['pySpyExecutable'],
      discoverPySpy: ({ pySpyExecutable, pythonExecutable }, cancelled) =>
        discoverPySpyExecutable({
          configuredExecutable: pySpyExecutable,
          pythonExecutable,
          pathValue: person.user.pathWithUserToolDirectories(),
          signal: cancelled,
        }),
      // Inside the body the same name means the imported function and not this method, so this is
      // no recursion. Each path handed to the callback is authorized within the root being
      // profiled.
      languageProfileTarget(root, target, facts) {
        const runtimes = { dotnet: facts.dotnetExecutable, java: facts.javaExecutable };
        return languageProfileTarget(root, target, (each) => authorizeWithin(each, root), runtimes, inspectJar);
      },
    });
    // Without this step the runs would not hear that a root has closed while the window stays
    // open.
    workflow.retainWith((roots) => runs.retain(roots));
    return {
      runs,
      profilesFor,
      artifacts: { workspaceRoot, profilesFor },
      selection: {
        exec,
        verifyPySpy,
        pickProfilerTool,
        pickPySpyExecutable,
        persistProfilerTool,
        persistPySpyExecutable: (realPath) => persistProfilerTool('pySpyExecutable', realPath),
      },
      evidence: new ProfileEvidence({
        workspaceRoot,
        workspaceAttachment,
        profilesFor,
        profileGit,
        baselines,
        signal,
        // The deadline is fixed when the fact is asked for: a task begun at time T has until T +
        // `PROFILE_FACT_TIMEOUT_MS`, the start of its worker included. The page's signal can end
        // it earlier, and the validator decides whether the worker's answer is accepted.
        factOf: (task) =>
          runParserWorker({
            create: createFactWorker,
            task,
            signal,
            deadlineAt: Date.now() + PROFILE_FACT_TIMEOUT_MS,
            accepts: validatePerformanceProfileFact,
          }),
      }),
    };
  }

  // Has no `await` between the lookup and the `set`, so two calls for the same page cannot both
  // compose. For a known page the `set` only stores the same value again.
  function windowFor(page: Page): ComposedWindow {
    const composed = windows.get(page) ?? composeWindow(page);
    windows.set(page, composed);
    return composed;
  }

  // The entry is removed before the wait, so a second release finds nothing to dispose, and a call
  // that arrives meanwhile composes a new window and does not get runs that are ending.
  async function releaseWindow(page: Page): Promise<void> {
    const ended = windows.get(page);
    windows.delete(page);
    await ended?.runs.dispose();
  }

  registerDeveloperInsightsIpc(host.channels, windowFor);
  return {
    profilesFor: (page, root) => windowFor(page).profilesFor(root),
    releaseWindow,
    shutdown: {
      // Copies the keys into an array first, because each release deletes its own entry from the
      // map.
      lifecycle: () =>
        runConcurrentCleanup(
          'Profile cleanup',
          [...windows.keys()].map((page) => () => releaseWindow(page)),
        ),
    },
  };
}
