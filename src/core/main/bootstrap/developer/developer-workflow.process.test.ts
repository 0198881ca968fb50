/*
 * Checks the developer workflow against a started test host with a temporary project folder. The
 * first test goes through a page's api, to see that foreign roots and paths are refused and that a
 * toolchain choice lands in the project's settings. The second composes the workflow again with
 * silent channels and fake profiling parts, then closes the root while one cleanup step fails, to
 * see that the other steps still take place.
 */
import { symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { ProfileOwnerPorts } from '../../developer/workflow/profiling-ports.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { createDeveloperWorkflowIpcComposition } from './compose-developer-workflow.ts';
import { apiOf, startTestHost } from '../testing.ts';

test('the channels serve only the window’s own roots, and a selection is stored for that project', async () => {
  const { page, folder, host } = await startTestHost();
  const api = apiOf(page);
  const other = temporaryFolder();
  // `link/a.js` lies in the project by its spelling but leads to `other`. The root is therefore
  // accepted and the path refused, which is why the two formatting calls expect different reasons.
  symlinkSync(other, path.join(folder, 'link'));
  await expect(api.devEnvSnapshot(other)).rejects.toThrow('Workspace root is not open');
  expect(await api.devQualityFormat({ workspaceRoot: other, path: 'a.js', content: '' })).toMatchObject({
    reason: 'no-workspace',
  });
  expect(await api.devQualityFormat({ workspaceRoot: folder, path: 'link/a.js', content: '' })).toMatchObject({
    reason: 'unauthorized-path',
  });
  await expect(api.devQualityFacts(folder, '../a.js')).rejects.toBeDefined();

  const { languages } = await api.devEnvSnapshot(folder);
  // Needs a Node candidate on the machine that runs the test; without one this line throws.
  const candidateId = languages.find(({ language }) => language === 'node')!.candidates[0]!.id;
  // Reads the project layer anew at each call, so the checks see what was stored and not what the
  // api answered.
  const stored = () => Object.keys(host.settings.getProjectLayerFor(folder).developerEnvironments ?? {});
  await api.devEnvSelect(folder, { language: 'node', candidateId });
  expect(stored()).toEqual(['node']);
  // A null id removes the entry: the key itself is gone afterwards, not merely set to null.
  await api.devEnvSelect(folder, { language: 'node', candidateId: null });
  expect(stored()).toEqual([]);
});

test('a root that closes loses its attachment and its profiles, whatever else fails', async () => {
  const { page, folder, host } = await startTestHost();
  // The silent registrar keeps this second composition from registering on the host's own
  // channels, while all other services stay real.
  const feature = createDeveloperWorkflowIpcComposition({ ...host, channels: { handle() {}, on() {} } });
  await host.contexts.run(page, async () => {
    const workflow = feature.workflowFor(page);
    // State shared with the fakes below: `stops` counts the owners stopped, and `head` is what the
    // fake git prints, so the test can change git's answer between calls.
    const world = { stops: 0, head: 'HEAD' };
    const profiling = feature.createProfilingPorts(page, {
      createOwner: (ports: ProfileOwnerPorts) => ({ ports, stop: async () => (world.stops += 1) }),
      createSnapshotGit: () => ({ run: async () => new TextEncoder().encode(`${world.head}\n`) }),
      nativeProfilerTools: () => ({
        dotnetTraceExecutable: null,
        perfExecutable: null,
        wprExecutable: null,
        asyncProfilerLibrary: null,
      }),
      openProfileArtifact: async () => undefined,
    });
    const { ports } = profiling.profilesFor(folder);
    // The fake prints `HEAD`, which is no commit hash, and is refused. Forty times `a` has the
    // form of one, and comes back without the line break that the fake adds.
    await expect(ports.gitRevision()).rejects.toThrow('Profile git revision is unavailable');
    world.head = 'a'.repeat(40);
    expect(await ports.gitRevision()).toBe(world.head);
    const facts = await profiling.profilingFacts(folder);
    expect([facts.nodeExecutable, facts.recordingInstance]).toEqual([
      null,
      expect.stringMatching(/^VornProfile[0-9a-f]{24}$/),
    ]);
    // This test never writes the file, so the check rests on where the path lies among the given
    // roots: with the folder listed it answers that root, with an empty list it throws.
    const document = path.join(folder, 'a.py');
    expect(workflow.authorizePythonDocument(document, [folder])).toBe(folder);
    expect(() => workflow.authorizePythonDocument(document, [])).toThrow('requires an authorized workspace document');

    // Attachments are compared by identity. Retaining the same root must keep the object, since a
    // new one would mean that the root had been closed and opened again.
    const attachment = workflow.workspaceAttachment(folder);
    await workflow.retainEnvironmentWorkspaces([folder]);
    expect(workflow.workspaceAttachment(folder)).toBe(attachment);
    // Fails once only: the first call finds one error, takes it out and rejects; a later call
    // finds none and answers false. Later cleanups are thus not disturbed.
    const failures = [new Error('stuck')];
    workflow.retainWith(() => failures.length > 0 && Promise.reject(failures.pop()));
    await expect(workflow.retainEnvironmentWorkspaces([])).rejects.toThrow(
      'Detached developer workflow cleanup failed',
    );
    // Asking again after the close makes a new attachment, and one stop shows that the profile
    // owner was ended although another step had rejected.
    expect(workflow.workspaceAttachment(folder)).not.toBe(attachment);
    expect(world.stops).toBe(1);
  });
});
